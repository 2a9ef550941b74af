import { reportFault } from "../kit/faults";
import { isRecord } from "../kit/records";
import { createAuthPauseClock, isPauseLength, type PauseSnapshot } from "./auth-pause-clock";

export interface PauseState extends PauseSnapshot {
  hasChallenge: boolean;
}

export interface AuthPauseControllerOptions {
  /** Asks the server how much of the pause is left. */
  readStatus: (body: { challenge: string }) => Promise<unknown>;
  wall?: () => number;
  monotonic?: () => number;
  onState?: (state: PauseState) => void;
}

const driftMs = 2_000;

/**
 * The pause that belongs to one challenge, kept in step with the server. The result of an outdated request is
 * ignored.
 */
export function createAuthPauseController({
  readStatus,
  wall = Date.now,
  monotonic = () => performance.now(),
  onState = () => {},
}: AuthPauseControllerOptions) {
  let clock = createAuthPauseClock({ wall, monotonic });
  let selected: { challenge: string } | null = null;
  let generation = 0;
  let running: Promise<boolean> | null = null;
  let disposed = false;

  const snapshot = (): PauseState => ({ ...clock.snapshot(), hasChallenge: selected !== null });
  const emit = () => {
    if (!disposed) onState(snapshot());
  };

  function startGeneration(): void {
    generation += 1;
    running = null;
  }

  async function checkPause(challenge: string): Promise<boolean> {
    const started = generation;
    const start = { wall: wall(), monotonic: monotonic() };
    clock.invalidate();
    emit();
    try {
      const reply = await readStatus({ challenge });
      if (disposed || started !== generation) return false;
      const elapsed = monotonic() - start.monotonic;
      if (!(elapsed >= 0 && Math.abs(wall() - start.wall - elapsed) <= driftMs))
        throw new Error("Время изменилось во время проверки");
      const remainingMs = isRecord(reply) ? reply.remainingMs : undefined;
      if (!isPauseLength(remainingMs)) throw new Error("Неверный ответ проверки паузы");
      clock.reconcile(Math.max(0, remainingMs - Math.ceil(elapsed)));
      emit();
      return true;
    } catch (error) {
      reportFault(error);
      // the pause stays unconfirmed, and the page offers another check
      if (started === generation) {
        clock.invalidate();
        emit();
      }
      return false;
    }
  }

  return {
    snapshot,
    select(key: string | null, challenge: string | null): void {
      startGeneration();
      selected = key && challenge ? { challenge } : null;
      clock = createAuthPauseClock({ wall, monotonic });
      clock.invalidate();
      emit();
    },
    /** Asks the server, with one request at a time. Answers whether the reply was used. Never fails. */
    async reconcile(): Promise<boolean> {
      if (disposed || !selected) return false;
      if (running) return running;
      const run = checkPause(selected.challenge).finally(() => {
        if (running === run) running = null;
      });
      running = run;
      return run;
    },
    /** Takes over a pause that the server has just named. */
    acceptRemaining(ms: number): boolean {
      if (disposed || !selected) return false;
      startGeneration();
      clock.reconcile(ms);
      emit();
      return true;
    },
    invalidate(): void {
      startGeneration();
      clock.invalidate();
      emit();
    },
    tick: emit,
    dispose(): void {
      disposed = true;
      selected = null;
      startGeneration();
    },
  };
}
