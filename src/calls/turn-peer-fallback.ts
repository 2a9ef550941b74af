/*
 * Prepares one connection at a time, each through a single relay, until one gets through both of
 * the caller's steps. The route plan supplies the relay, `runSteps` races the steps against a
 * timer and the caller's cancellation, and `retire` closes a connection that lost. Only then is
 * the plan told to move on, since it refuses a connection that is still open. A failure outside
 * gathering, a cancellation or a final status ends the loop instead. The total time is shared
 * among the relays not yet tried.
 */
import { reportFault } from "../kit/faults";
import { isAbort, statusOf } from "../kit/records";
import type { CallConfig } from "../model/call-records";
import { createTurnRoutePlan, type TurnRoutePlan } from "./turn-route-plan";

/**
 * Handed to both steps. The signal aborts as soon as the attempt ends, even in success, so work
 * that must outlive the step can't hang on it. The budget covers the two steps together, not each
 * of them.
 */
interface Attempt {
  signal: AbortSignal;
  budgetMs: number;
}

export interface TurnPeerOptions {
  configuration: CallConfig;
  createPeer: (configuration: RTCConfiguration) => RTCPeerConnection;
  /** Creates the local description. */
  prepare: (pc: RTCPeerConnection, attempt: Attempt) => Promise<void>;
  /** Waits for a usable network address. Only a failure of this step counts against the relay. */
  gather: (pc: RTCPeerConnection, attempt: Attempt) => Promise<void>;
  /**
   * Called before a losing connection is closed, and not for the one that is returned: from then
   * on the caller owns that one and must close it.
   */
  onRetire?: (pc: RTCPeerConnection) => void;
  isCurrent?: () => boolean;
  signal?: AbortSignal;
  clock?: () => number;
  routeTimeoutMs?: number;
  totalTimeoutMs?: number;
}

export interface PreparedPeer {
  pc: RTCPeerConnection;
  plan: TurnRoutePlan;
  attempts: number;
  configuration: RTCConfiguration;
}

const cancelled = () => Object.assign(new Error("Подготовка звонка отменена"), { name: "AbortError" });
const outOfTime = () => new Error("Истекло время подготовки связи");
/**
 * With these statuses an error ends the preparation even during gathering, and no further relay is
 * tried.
 */
const finalStatuses = [400, 401, 403, 409, 410];

/** Makes a connection with a complete description. It tries one relay after another until one answers. */
export async function prepareTurnPeer({
  configuration,
  createPeer,
  prepare,
  gather,
  onRetire = () => {},
  isCurrent = () => true,
  signal,
  clock = Date.now,
  routeTimeoutMs = 5000,
  totalTimeoutMs = 20_000,
}: TurnPeerOptions): Promise<PreparedPeer> {
  const isWithin = (value: number, least: number, most: number) =>
    Number.isInteger(value) && value >= least && value <= most;
  const areFunctions = [createPeer, prepare, gather, onRetire, isCurrent, clock].every((f) => typeof f === "function");
  // The total must be at least the route limit: 8000 for a route with 5000 in total is rejected.
  if (!areFunctions || !isWithin(routeTimeoutMs, 1, 8000) || !isWithin(totalTimeoutMs, routeTimeoutMs, 30_000))
    throw new Error("Invalid bounded TURN preparation");

  const plan = createTurnRoutePlan();
  const started = clock();
  const leftMs = () => totalTimeoutMs - (clock() - started);
  const needCurrent = () => {
    if (signal?.aborted || !isCurrent()) throw cancelled();
  };

  /** Runs both steps; also fails when the caller cancels or the time is up. */
  async function runSteps(
    pc: RTCPeerConnection,
    budgetMs: number,
    onStage: (isGathering: boolean) => void,
  ): Promise<void> {
    const attempt = new AbortController();
    let timer: ReturnType<typeof setTimeout> | undefined;
    const stopped = new Promise<never>((_, reject) => {
      const stop = (error: Error) => {
        reject(error);
        attempt.abort();
      };
      timer = setTimeout(() => stop(new Error("Маршрут TURN не ответил вовремя")), budgetMs);
      // Listening ends with the attempt, so a long-lived caller's signal doesn't gather listeners
      // from relay to relay. A signal that aborted earlier fires nothing here; the check at the
      // start of the loop catches that.
      signal?.addEventListener("abort", () => stop(cancelled()), { signal: attempt.signal });
    });
    const steps = async () => {
      for (const step of [prepare, gather]) {
        // Set before the step starts, so that a step which throws straight away is still counted
        // under its own stage.
        onStage(step === gather);
        await step(pc, { signal: attempt.signal, budgetMs });
        // Losing the race doesn't stop these steps. Without the checks, a late `prepare` would go
        // on to `gather` with a connection that is already closed.
        needCurrent();
        if (attempt.signal.aborted) throw cancelled();
      }
    };
    try {
      await Promise.race([steps(), stopped]);
    } finally {
      clearTimeout(timer);
      attempt.abort();
    }
    needCurrent();
    if (leftMs() <= 0) throw outOfTime();
    if (pc.connectionState === "closed") throw cancelled();
    if (pc.connectionState === "failed") throw new Error("Маршрут TURN не установил соединение");
  }

  function retire(pc: RTCPeerConnection): void {
    try {
      try {
        onRetire(pc);
      } finally {
        // The connection is closed even when the callback throws, but the error still ends the
        // whole preparation, since the old connection wasn't wound up properly.
        pc.close();
      }
    } catch (error) {
      reportFault(error);
      throw new Error("Не удалось завершить предыдущее соединение");
    }
  }

  for (let attempts = 1; ; attempts++) {
    needCurrent();
    if (leftMs() <= 0) throw outOfTime();
    const options = plan.configuration(configuration);
    const { routes, failed } = plan.diagnostics();
    // An equal share of the time left, capped by the route limit. With 20000 ms and three untried
    // relays the share is 6666, so 5000 applies; with 6000 ms and two it is 3000. The lower bounds
    // avoid a division by zero and a budget of zero.
    const budgetMs = Math.min(routeTimeoutMs, Math.max(1, Math.floor(leftMs() / Math.max(1, routes - failed))));
    const pc = createPeer(options);
    if (typeof pc?.close !== "function") throw new Error("Invalid peer factory");
    let isGathering = false;
    try {
      await runSteps(pc, budgetMs, (value) => {
        isGathering = value;
      });
      return { pc, plan, attempts, configuration: options };
    } catch (error) {
      // Comes before the checks that may throw, so a cancelled attempt leaves no open connection
      // behind.
      retire(pc);
      // A cancellation takes precedence over whatever error the interrupted step gave.
      needCurrent();
      if (isAbort(error) || finalStatuses.includes(statusOf(error)) || !isGathering) throw error;
      plan.advanceAfterClosedPeer(pc);
      // Out of time, the relay's own error is more telling than the general one that the next pass
      // would throw.
      if (leftMs() <= 0) throw error;
    }
  }
}
