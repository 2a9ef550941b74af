const smallest = 64 * 1024;

/**
 * How many pieces in a row must be quick before the size grows. On a line that often breaks, larger pieces would all be
 * lost.
 */
const quickPieces = 4;

/**
 * Chooses how much of a file is sent at once. All pieces have the same time limit, so a piece that is too large would
 * fail for ever. The size halves when pieces fail, and doubles when twice as much would still arrive in time.
 */
export function createPieceSize(timeoutMs: number) {
  let most = Number.POSITIVE_INFINITY;
  let quick = 0;

  return {
    atMost: (limit: number): number => Math.min(most, limit),

    arrived(bytes: number, tookMs: number): void {
      // the last piece of a file may be small, and then says nothing about the line
      if (bytes < most) return;
      quick = tookMs < timeoutMs / 8 ? quick + 1 : 0;
      if (quick < quickPieces) return;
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
      if (quick < 2 || tookMs >= timeoutMs / 2) most = Math.max(smallest, Math.ceil(bytes / 2));
      quick = 0;
      return isHopeful;
    },
  };
}
