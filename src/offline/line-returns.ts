/**
 * Tells those who wait for the line that it is back. A request that always breaks beside reads that succeed looks like a
 * line that goes with each try and comes with each read: whoever waits would try again at once, without end. So after
 * such short losses the pauses grow. A line that was really away is told of at once.
 */

const shortestPauseMs = 5000;
const longestPauseMs = 60_000;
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
      const isCalm = now() - toldAt >= 2 * longestPauseMs;
      if (isSure || isCalm || now() - lostAt >= realLossMs) pauseMs = 0;
      const leftMs = toldAt + pauseMs - now();
      if (leftMs > 0) timer = setTimeout(tellNow, leftMs);
      else tellNow();
    },
  };
}
