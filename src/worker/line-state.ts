/** The server answers each piece of a file in this time. A line that is silent for longer counts as lost. */
const longestPieceMs = 30_000;
/** How long a file that is sent whole may fill the line. */
const longestFileMs = 20 * 60_000;

export interface LineStateOptions {
  clock: () => number;
  isOnline: () => boolean;
}

/** What the requests have shown of the line: whether they reach the server, how fast, and what else is on its way. */
export function createLineState({ clock, isOnline }: LineStateOptions) {
  /** Whether the last request has reached the server; null before the first one. */
  let isReached: boolean | null = null;
  let reachedAt = Number.NEGATIVE_INFINITY;
  let outcomes = 0;
  /** How many files are on their way, and until when others may be whose end is not seen here. */
  let uploads = 0;
  let fullUntil = Number.NEGATIVE_INFINITY;
  let call = new AbortController();

  function noteOutcome(hasReached: boolean): void {
    outcomes += 1;
    isReached = hasReached;
    if (hasReached) reachedAt = clock();
  }

  /** When the server has answered since the last failure, it doesn't matter that the browser reports no network. */
  const isCutOff = (): boolean => !isOnline() && !isReached;

  return {
    /**
     * True after a read has waited in vain. The next reads then wait only a moment, until the server answers one in
     * time.
     */
    isSlow: false,

    /** Notes whether a request has reached the server. */
    noteOutcome,

    /** For a request that begins: whether another one has ended since. Then its own failure says nothing any more. */
    watchOutcomes(): () => boolean {
      const before = outcomes;
      return () => outcomes !== before;
    },

    isCutOff,

    /** For a read that is not even tried, because the line is cut off. */
    giveUp(): void {
      isReached = false;
    },

    hasFailed: (): boolean => isReached === false,

    /** An upload can fill a slow line, so that reads beside it wait in vain. */
    isFull: (): boolean => (uploads > 0 || clock() < fullUntil) && clock() - reachedAt < longestPieceMs,

    /** For a file whose sender waits for its end, and then calls what this returns. */
    beginUpload(): () => void {
      uploads += 1;
      return () => {
        uploads -= 1;
      };
    },

    /** For a piece of a large file that nobody here waits for. Each follows an answer of the server. */
    pieceLeaves(): void {
      fullUntil = Math.max(fullUntil, clock() + longestPieceMs);
      noteOutcome(true);
    },

    /** For a file that is sent whole, and that nobody here waits for either; false when the line is cut off. */
    fileLeaves(): boolean {
      if (isCutOff()) return false;
      fullUntil = clock() + longestFileMs;
      return true;
    },

    /** Aborted by the next write of a call: reads ahead give up the line for it. */
    get callBegins(): AbortSignal {
      return call.signal;
    },

    beginCall(): void {
      call.abort();
      call = new AbortController();
    },
  };
}
