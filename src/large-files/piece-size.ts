const smallest = 64 * 1024;

/**
 * How much of a file goes to the server at once. Each piece has the same time: one that needs longer would be tried for
 * ever. It halves after a piece that came too late, and doubles when twice as much would still arrive in good time.
 */
export function createPieceSize(timeoutMs: number) {
  let most = Number.POSITIVE_INFINITY;

  return {
    atMost: (limit: number): number => Math.min(most, limit),

    arrived(bytes: number, tookMs: number): void {
      // the end of a file may be a small rest, which proves nothing
      if (bytes >= most && tookMs < timeoutMs / 8) most *= 2;
    },

    /** False: it can't get any smaller. */
    late(bytes: number): boolean {
      most = Math.max(smallest, Math.ceil(bytes / 2));
      return bytes > smallest;
    },
  };
}
