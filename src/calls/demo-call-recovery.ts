/*
 * Each tick advertises support until that has worked once, reads the shared restart state and
 * passes it to the side chosen by role. The side reaches the connection through `operate`, which
 * runs a step of the restart peer by way of the lifecycle. Requests to the service go through
 * `bounded`, which applies the end of the call, the limit for one request and the limit for the
 * whole repair. The moment of loss in `lost.since` is shared with the side and starts that overall
 * limit. Errors of a check end in `judge`, which turns them into a status; once failed, the object
 * stays failed.
 */
import { untilAborted, withDeadline } from "../kit/deadline";
import { isAbort, statusOf } from "../kit/records";
import type { CallDescription, RestartState } from "../model/call-records";
import { createAnsweringSide, createOfferingSide, isDown, type RecoveryTools } from "./call-recovery-sides";
import { createRestartLifecycle, type RestartOperation } from "./demo-restart-lifecycle";
import { createDemoRestartPeer, RestartExpiredError, type RestartPeerOptions } from "./demo-restart-peer";

export type RecoveryStatus =
  | "ready"
  | "waiting-peer"
  | "waiting-media"
  | "waiting-offer"
  | "recovering"
  | "retrying"
  | "failed"
  | "cancelled"
  | "unsupported";

export interface RecoveryResult {
  status: RecoveryStatus;
  /** Both sides support the repair. */
  negotiated: boolean;
}

interface Request {
  signal: AbortSignal;
}

/** The requests to the service that a repair needs. */
export interface RecoveryTransport {
  advertise: (request: Request) => Promise<unknown>;
  read: (request: Request) => Promise<RestartState>;
  request: (request: Request) => Promise<unknown>;
  offer: (revision: number, description: CallDescription, request: Request) => Promise<unknown>;
  answer: (revision: number, description: CallDescription, request: Request) => Promise<unknown>;
  settled: (revision: number, request: Request) => Promise<{ ok: boolean; revision: number }>;
}

export interface CallRecoveryOptions
  extends Pick<RestartPeerOptions, "pc" | "role" | "isCurrent" | "refreshIceServers" | "gather" | "canRenegotiate"> {
  protocol: number;
  transport: RecoveryTransport;
  clock?: () => number;
  /** The longest time that a repair may take. */
  maxMs?: number;
  requestTimeoutMs?: number;
}

export interface CallRecovery {
  readonly enabled: boolean;
  /** While this is true, nothing else may change the connection. */
  readonly busy: boolean;
  /** Checks the connection and does the next step. */
  tick(): Promise<RecoveryResult>;
  close(): void;
}

/**
 * Checked when the recovery is created, so an incomplete transport shows up at once and not in the
 * middle of a repair.
 */
const operations = ["advertise", "read", "request", "offer", "answer", "settled"] as const;
/**
 * A refusal with one of these ends the repair for good. Others, such as 429 or 503, lead to
 * another try while time is left.
 */
const finalStatuses = [400, 401, 403, 404, 409, 410];

const cancelled = () => Object.assign(new Error("Recovery cancelled"), { name: "AbortError" });
const unavailable = (text: string) => Object.assign(new Error(text), { status: 503 });

/**
 * A class of its own lets `operate` tell a missed deadline from other errors. For a plain read,
 * its 503 only leads to a retry.
 */
class RecoveryTimeout extends Error {
  readonly status = 503;
}

const isWithin = (value: number, least: number, most: number) =>
  Number.isInteger(value) && value >= least && value <= most;

/**
 * Repairs the lost connection of a call, one step for each `tick`. The caller makes offers. The callee answers them,
 * or asks for one when only the callee has noticed the loss.
 */
export function createCallRecovery({
  protocol,
  role,
  pc,
  isCurrent,
  transport,
  refreshIceServers,
  gather,
  canRenegotiate = () => true,
  clock = () => performance.now(),
  maxMs = 30_000,
  requestTimeoutMs = 8000,
}: CallRecoveryOptions): CallRecovery {
  // With another protocol number, a tick makes no request and leaves the connection alone.
  if (protocol !== 2) {
    const tick = async (): Promise<RecoveryResult> => ({ status: "unsupported", negotiated: false });
    return { enabled: false, busy: false, tick, close: () => {} };
  }
  const isSound = (role === "caller" || role === "callee") && isWithin(maxMs, 1000, 30_000);
  if (!isSound || !isWithin(requestTimeoutMs, 1, 10_000)) throw new Error("Invalid recovery configuration");
  if (!operations.every((name) => typeof transport?.[name] === "function"))
    throw new Error("Incomplete recovery transport");

  const life = new AbortController();
  const { signal } = life;
  let running: Promise<RecoveryResult> | null = null;
  let isOperating = false;
  let hasFailed = false;
  let advertised = false;
  let negotiated = false;
  // An object and not a plain variable, so that the side sees the same value; null means that no
  // loss is being timed.
  const lost: RecoveryTools["lost"] = { since: null };

  const isOver = () => signal.aborted || !isCurrent();
  // A loss at 5000 with a `maxMs` of 30000 is spent from 35000 on.
  const isSpent = () => lost.since !== null && clock() - lost.since >= maxMs;

  /** Limits a request to its own time and to what is left of the time for the whole repair. */
  async function bounded<Result>(work: (request: Request) => Promise<Result>): Promise<Result> {
    if (isOver()) throw cancelled();
    // With a loss at 5000, `maxMs` 30000 and the clock at 31000, 4000 ms are left, which then
    // beats the usual 8000. The rest can be negative, hence the lower bound of 1 below.
    const leftMs = lost.since === null ? requestTimeoutMs : lost.since + maxMs - clock();
    const result = await withDeadline(
      Math.max(1, Math.min(requestTimeoutMs, leftMs)),
      () => untilAborted(signal, () => work({ signal }), cancelled),
      () => new RecoveryTimeout("Recovery request timed out"),
    );
    // The call may have ended during the wait, and its result must not be used then.
    if (isOver()) throw cancelled();
    // The 503 isn't final in itself, but `judge` also asks `isSpent` and fails the repair.
    if (isSpent()) throw unavailable("Recovery deadline exceeded");
    return result;
  }

  const peer = createDemoRestartPeer({
    pc,
    role,
    isCurrent: () => !isOver(),
    canRenegotiate,
    refreshIceServers: async (options) => bounded(() => refreshIceServers(options)),
    gather: async (connection, options) => bounded(() => gather(connection, options)),
    transport: {
      read: async () => bounded(transport.read),
      offer: async (revision, description) => bounded((request) => transport.offer(revision, description, request)),
      answer: async (revision, description) => bounded((request) => transport.answer(revision, description, request)),
      settled: async (revision) => bounded((request) => transport.settled(revision, request)),
    },
  });
  const lifecycle = createRestartLifecycle(peer);

  function fail(): RecoveryStatus {
    hasFailed = true;
    return "failed";
  }

  /**
   * Runs one step on the connection. If it takes too long, the state of the connection is unknown, so the repair has
   * failed.
   */
  async function operate(name: RestartOperation): Promise<boolean> {
    isOperating = true;
    try {
      // The requests inside a step have their own limits, but this one covers the whole step, so
      // together they must fit into one `requestTimeoutMs`.
      return Boolean(await bounded(() => lifecycle.run(name)));
    } catch (error) {
      // Failing comes before rethrowing, since `judge` would otherwise take the 503 for a reason
      // to retry. Closing the lifecycle aborts the signal that the step was given, so a late step
      // stops at its next check.
      if (error instanceof RecoveryTimeout) {
        fail();
        lifecycle.close();
      }
      throw error;
    } finally {
      isOperating = false;
    }
  }

  const request = async () => bounded(transport.request);
  const tools: RecoveryTools = { pc, peer, clock, lost, canRenegotiate, operate, request };
  const side = role === "caller" ? createOfferingSide(tools) : createAnsweringSide(tools);

  function judge(error: unknown): RecoveryStatus {
    if (hasFailed) return "failed";
    if (isAbort(error)) return "cancelled";
    const isExpired = error instanceof RestartExpiredError;
    // Comes before the time check: an answer to a lapsed offer is worthless, but the caller can
    // still send a new offer. The next tick checks the time again.
    if (role === "callee" && isExpired && error.retryable) return "waiting-offer";
    const isRefused = finalStatuses.includes(statusOf(error));
    if ((isExpired && error.requiresNewCall) || isRefused || isSpent()) return fail();
    side.retry();
    return "retrying";
  }

  async function checkConnection(): Promise<RecoveryStatus> {
    if (hasFailed) return "failed";
    const wasDown = isDown(pc);
    // Keeps the first moment of the loss, so later ticks don't extend the time for the repair.
    if (wasDown) lost.since ??= clock();
    if (isSpent()) return fail();
    try {
      if (!advertised) await bounded(transport.advertise);
      // Set only after success, so a failed request is repeated by the next tick.
      advertised = true;
      const state = await bounded(transport.read);
      negotiated = state.supported;
      if (!negotiated) return "waiting-peer";
      return await side.look(wasDown, state);
    } catch (error) {
      return judge(error);
    }
  }

  return {
    enabled: true,

    get busy(): boolean {
      // a mere check changes nothing, and on a slow line one is nearly always running
      const isRepairing = isOperating || (running !== null && lost.since !== null);
      // After closing or a failure the connection is released, even if the side still has
      // something pending.
      return !signal.aborted && !hasFailed && (isRepairing || side.isPending);
    },

    async tick(): Promise<RecoveryResult> {
      if (isOver()) return { status: "cancelled", negotiated };
      // Ticks that overlap share one check and get the same result.
      running ??= checkConnection()
        .then((status) => ({ status, negotiated }))
        .finally(() => {
          running = null;
        });
      return running;
    },

    close(): void {
      life.abort();
      lifecycle.close();
    },
  };
}
