const smallest = 64 * 1024;
/** What a page begins with, as it doesn't know the line yet: 5 s at 400 kbit/s. */
const first = 256 * 1024;

/**
 * How many pieces in a row must be quick before the size grows. On a line that often breaks, larger pieces would all be
 * lost.
 */
const quickPieces = 4;

/**
 * Chooses how much of a file is sent at once: a page that is closed, or a line that breaks, throws away no more than one
 * piece. The size halves when pieces fail or take long, and doubles when twice as much would still arrive in time.
 */
export function createPieceSize(timeoutMs: number) {
  let most = first;
  let quick = 0;
  /** Until the line has shown its limit, every quick piece makes the next one larger. */
  let isLimitKnown = false;

  function shrink(bytes: number): void {
    most = Math.max(smallest, Math.ceil(bytes / 2));
    isLimitKnown = true;
  }

  return {
    atMost: (limit: number): number => Math.min(most, limit),

    arrived(bytes: number, tookMs: number): void {
      if (tookMs > timeoutMs / 2) {
        shrink(bytes);
        quick = 0;
      }
      // the last piece of a file may be small, and then says nothing about the line
      if (bytes < most) return;
      const isQuick = tookMs < timeoutMs / 8;
      quick = isQuick ? quick + 1 : 0;
      isLimitKnown ||= !isQuick;
      if (quick < (isLimitKnown ? quickPieces : 1)) return;
      most *= 2;
      quick = 0;
    },

    /**
     * Notes a lost piece. Answers false when a new try is useless: the size can't shrink, and no piece has arrived
     * since the last loss.
     */
    lost(bytes: number, tookMs: number): boolean {
      const isHopeful = quick > 0 || bytes > smallest;
      // a single break after several quick pieces is no reason for a smaller size
      if (quick < 2 || tookMs >= timeoutMs / 2) shrink(bytes);
      quick = 0;
      return isHopeful;
    },
  };
}
