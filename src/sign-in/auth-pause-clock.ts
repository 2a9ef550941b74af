import { longestPauseMs } from "./server-pause";

export interface PauseSnapshot {
  /** Null while no pause is known. */
  remainingMs: number | null;
  /** The clocks of the device have become unreliable, so the server has to be asked. */
  requiresServerCheck: boolean;
  /** A pause is known, and the clocks are reliable. */
  confirmed: boolean;
}

export interface PauseClockOptions {
  wall?: () => number;
  monotonic?: () => number;
  toleranceMs?: number;
}

export const isPauseLength = (ms: unknown): ms is number =>
  Number.isInteger(ms) && Number(ms) >= 0 && Number(ms) <= longestPauseMs;

/**
 * Counts down to a deadline, and notices when it can't be trusted any more because the clock was set or the device
 * has slept.
 */
export function createAuthPauseClock({
  wall = Date.now,
  monotonic = () => performance.now(),
  toleranceMs = 2_000,
}: PauseClockOptions = {}) {
  let deadline: number | null = null;
  let trusted = true;
  let anchor = { wall: wall(), monotonic: monotonic() };
  let lastMonotonic = anchor.monotonic;

  /** Compares both clocks; returns the monotonic time. */
  function sample(): number {
    const time = monotonic();
    const drift = wall() - anchor.wall - (time - anchor.monotonic);
    if (!(time >= lastMonotonic && Math.abs(drift) <= toleranceMs)) trusted = false;
    lastMonotonic = time;
    return time;
  }

  function snapshot(): PauseSnapshot {
    const time = sample();
    return {
      remainingMs: deadline === null ? null : Math.max(0, deadline - time),
      requiresServerCheck: !trusted,
      confirmed: deadline !== null && trusted,
    };
  }

  return {
    snapshot,
    invalidate(): void {
      trusted = false;
    },
    /** Restarts with the time that the server has just confirmed. */
    reconcile(remainingMs: number): PauseSnapshot {
      if (!isPauseLength(remainingMs)) throw new Error("Invalid server pause");
      anchor = { wall: wall(), monotonic: monotonic() };
      if (!Number.isFinite(anchor.wall) || !Number.isFinite(anchor.monotonic)) throw new Error("Clock unavailable");
      lastMonotonic = anchor.monotonic;
      deadline = anchor.monotonic + remainingMs;
      trusted = true;
      return snapshot();
    },
  };
}
