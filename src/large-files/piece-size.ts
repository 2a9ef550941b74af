const smallest = 64 * 1024;

/** So many pieces in a row must be quick before they grow: a line that breaks again and again would lose each larger one. */
const quickPieces = 4;

/**
 * How much of a file goes to the server at once. Each piece has the same time: one that needs longer would be tried for
 * ever. It halves when pieces don't get through, and doubles when twice as much would still arrive in good time.
 */
export function createPieceSize(timeoutMs: number) {
  let most = Number.POSITIVE_INFINITY;
  let quick = 0;

  return {
    atMost: (limit: number): number => Math.min(most, limit),

    arrived(bytes: number, tookMs: number): void {
      // the end of a file may be a small rest, which proves nothing
      if (bytes < most) return;
      quick = tookMs < timeoutMs / 8 ? quick + 1 : 0;
      if (quick < quickPieces) return;
      most *= 2;
      quick = 0;
    },

    /** False: it can't get any smaller, and none has come through since the last loss. */
    lost(bytes: number, tookMs: number): boolean {
      const isHopeful = quick > 0 || bytes > smallest;
      // a line breaks at any moment: no reason to leave a size that comes through between two breaks
      if (quick < 2 || tookMs >= timeoutMs / 2) most = Math.max(smallest, Math.ceil(bytes / 2));
      quick = 0;
      return isHopeful;
    },
  };
}
