/**
 * Whoever has changed something must not be shown the copy from before: on a slow line such a read waits for the server.
 * Once the server has answered it, the copy may overtake the next one again.
 */

/** The app sends these by itself, or draws their outcome at once: no list waits for them. */
const ofOpenConversation =
  /^\/api\/(thread|chat-options|chat-live-locations|demo-receipts|message-(action|cancel)|upload(-staging.*)?)$/;

export function createWrittenSince() {
  /** The reads that were begun and answered since the last write; null before the first one. */
  let answered: Set<string> | null = null;

  return {
    written(path: string): void {
      if (path.startsWith("/api/") && !ofOpenConversation.test(path)) answered = new Set();
    },

    /** Begins a read. Its copy `isOld` when something was written since the server gave it. */
    begin(key: string): { isOld: boolean; answered(): void } {
      const reads = answered;
      return { isOld: reads !== null && !reads.has(key), answered: () => void reads?.add(key) };
    },
  };
}
