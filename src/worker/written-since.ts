/**
 * Knows which saved copies are older than the user's last change. On a slow line a read with such a copy waits for the
 * server; after the server's answer the copy may be shown again when the next read is slow.
 */

/** Writes that the app sends by itself, or whose outcome it draws at once: they make no copy outdated. */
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
