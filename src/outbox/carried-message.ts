import type { QueuedMessage } from "./queued-message";

/** The one message whose file is on its way to the server. That may take minutes, in which others are sent. */
export function createCarriedMessage(deliver: (entry: QueuedMessage, signal: AbortSignal) => Promise<void>) {
  let carried: { entry: QueuedMessage; arrival: Promise<void>; stopping: AbortController } | null = null;

  return {
    /** Null when it has arrived. One that failed stays: `wait` tells why. */
    get entry(): QueuedMessage | null {
      return carried?.entry ?? null;
    },

    start(entry: QueuedMessage): void {
      const stopping = new AbortController();
      const arrival = deliver(entry, stopping.signal).then(() => {
        carried = null;
      });
      arrival.catch(() => undefined);
      carried = { entry, arrival, stopping };
    },

    /** For its arrival, but no longer than `ms`. */
    async wait(ms: number): Promise<void> {
      await Promise.race([carried?.arrival, new Promise((resolve) => setTimeout(resolve, ms))]);
    },

    /** Resolves when nothing is on its way any more. */
    async stop(): Promise<void> {
      carried?.stopping.abort();
      await carried?.arrival.catch(() => undefined);
    },
  };
}
