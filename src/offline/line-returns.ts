/**
 * Tells those who wait for the line that it is back. A request that always breaks beside reads that succeed looks like a
 * line that goes with each try and comes with each read: whoever waits would try again at once, without end. So when the
 * line goes soon after it was told of, and only for a moment, the pauses grow. Any other return is told of at once.
 */

const shortestPauseMs = 5000;
const longestPauseMs = 60_000;
/** A loss that comes later has another cause than what was sent at the last return. */
const causedMs = 20_000;
/** The page asks every 5 s whether the server is there: without an answer for so long, the line was really away. */
const realLossMs = 15_000;

export interface LineReturnsOptions {
  tell: () => void;
  /** The time in ms. */
  now: () => number;
}

export function createLineReturns({ tell, now }: LineReturnsOptions) {
  let lostAt = Number.NEGATIVE_INFINITY;
  let toldAt = Number.NEGATIVE_INFINITY;
  let pauseMs = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function tellNow(): void {
    toldAt = now();
    pauseMs = Math.min(Math.max(2 * pauseMs, shortestPauseMs), longestPauseMs);
    tell();
  }

  return {
    lost(): void {
      clearTimeout(timer);
      lostAt = now();
    },

    /** `isSure` when the device itself has lost the network or found it again. */
    back(isSure: boolean): void {
      clearTimeout(timer);
      const isCaused = lostAt - toldAt < causedMs && now() - lostAt < realLossMs;
      if (isSure || !isCaused) pauseMs = 0;
      const leftMs = toldAt + pauseMs - now();
      if (leftMs > 0) timer = setTimeout(tellNow, leftMs);
      else tellNow();
    },
  };
}
