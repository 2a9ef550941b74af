import type * as offlineStore from "../store/offline-store";
import type { MessageQueue } from "./message-queue";
import type { QueuedMessage } from "./queued-message";

export interface TakenBackOptions {
  queue: Pick<MessageQueue, "cancellationConfirmed">;
  store: Pick<typeof offlineStore, "offlineEpoch">;
  notice: (text: string) => void;
}

/** Tells the user once that a message is cancelled, even when the worker or another window has told the server. */
export function createTakenBack({ queue, store, notice }: TakenBackOptions) {
  const asked = new Map<string, QueuedMessage>();
  const told = new Set<string>();

  function tell({ id }: QueuedMessage): void {
    asked.delete(id);
    if (told.has(id)) return;
    told.add(id);
    notice("Отправка отменена");
  }

  return {
    tell,
    /** Notes that the user has cancelled this message in this page, and has to be told of the outcome. */
    remember(entry: QueuedMessage): void {
      asked.set(entry.id, entry);
    },
    /** Tells of the messages whose cancellation the worker or another window has finished. */
    async check(owner: string): Promise<void> {
      if (asked.size === 0) return;
      const epoch = await store.offlineEpoch();
      for (const entry of asked.values()) if (await queue.cancellationConfirmed(owner, entry, epoch)) tell(entry);
    },
  };
}
