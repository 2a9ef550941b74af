import type { ChatAddress } from "../model/chat-address";
import { isCurrentIdentity } from "../store/device-record";
import { createAcceptedMessages } from "./accepted-messages";
import type { AttachmentUploads } from "./attachment-upload";
import { holdsConversation } from "./held-message";
import { isSameChat, type QueuedMessage } from "./queued-message";
import { changeEach, type DeviceStore, type StoredList } from "./stored-list";
import type { WaitingFiles } from "./waiting-files";

/** What reaches the server. Each of them resolves only when the server itself has confirmed. */
export interface Delivery extends AttachmentUploads {
  send: (entry: QueuedMessage) => Promise<{ cancelled: boolean }>;
  cancel: (entry: QueuedMessage) => Promise<unknown>;
}

export interface DrainResult {
  sent: number;
  /** Messages that still wait. */
  pending: number;
}

/**
 * The list is read again before a message when it is older than this. On a fast line many messages share one reading;
 * a cancellation in another window that is younger crosses its message on the way, and the server takes it back.
 */
const freshMs = 100;

export interface QueueDrainOptions {
  store: DeviceStore;
  list: StoredList<QueuedMessage>;
  locks?: Pick<LockManager, "request">;
  files: Pick<WaitingFiles, "isReady" | "doubt">;
}

/**
 * Sends what can go, in order, cancellations first. A message that waits for its file keeps its conversation waiting, and
 * no other. What is wrong with one message holds up its conversation alone; what is wrong with the network, the server or
 * the account ends the run. Nothing is lost either way: the next run goes on.
 */
export function createQueueDrain({ store, list, locks, files }: QueueDrainOptions) {
  /** `held`: conversations that wait. */
  function choose(entries: readonly QueuedMessage[], held: readonly ChatAddress[] = []): QueuedMessage | undefined {
    const closed = [...held];
    const isFree = (entry: QueuedMessage) => !closed.some((other) => isSameChat(other, entry));
    const unwanted = entries.find((entry) => entry.status === "cancel_requested" && isFree(entry));
    if (unwanted) return unwanted;
    for (const entry of entries) {
      if (entry.status !== "pending" || !isFree(entry)) continue;
      if (files.isReady(entry)) return entry;
      closed.push(entry);
    }
    return undefined;
  }

  async function run(owner: string, delivery: Pick<Delivery, "send" | "cancel">): Promise<DrainResult> {
    const epoch = await store.offlineEpoch();
    const held: { entry: QueuedMessage; error: unknown }[] = [];
    const accepted = createAcceptedMessages((ids) =>
      list.update(
        owner,
        epoch,
        changeEach(
          ({ id, status }) => status === "pending" && ids.has(id),
          (entry) => ({ ...entry, status: "sent", deliveredMedia: entry.media, sentAt: Date.now() }),
        ),
      ),
    );

    const readNow = (maxAgeMs = 0) => list.readRecent(owner, epoch, maxAgeMs);

    const markCancelled = (entry: QueuedMessage) =>
      list.update(
        owner,
        epoch,
        changeEach(
          ({ id }) => id === entry.id,
          (now) => ({ ...now, status: "cancelled" }),
        ),
      );

    async function deliver(entry: QueuedMessage): Promise<void> {
      const isUnwanted = entry.status === "cancel_requested";
      if (isUnwanted) await delivery.cancel(entry);
      if (isUnwanted || (await delivery.send(entry)).cancelled) await markCancelled(entry);
      else accepted.add(entry.id);
    }

    /** Fails when the run can't go on. */
    async function attempt(entry: QueuedMessage): Promise<void> {
      try {
        await deliver(entry);
      } catch (error) {
        files.doubt(entry);
        const entries = await readNow();
        // a message that was taken back meanwhile can't fail any more
        if (entries && entries.find(({ id }) => id === entry.id)?.status !== entry.status) return;
        if (!entries || !holdsConversation(error)) throw error;
        held.push({ entry, error });
      }
    }

    if (!(await isCurrentIdentity(store, { owner, epoch }))) return { sent: 0, pending: 0 };
    try {
      // the first reading is new: another window may have sent while this run waited for its turn
      for (let entries = await readNow(); entries; entries = await readNow(freshMs)) {
        const waiting = entries.filter(({ id, status }) => status !== "pending" || !accepted.has(id));
        const entry = choose(
          waiting,
          held.map((one) => one.entry),
        );
        if (!entry) break;
        await attempt(entry);
      }
    } finally {
      await accepted.finish();
    }
    if (held[0]) throw held[0].error;
    const left = (await readNow()) ?? [];
    return { sent: accepted.size, pending: left.filter(({ status }) => status === "pending").length };
  }

  return {
    /** One run for an account at a time, over all windows and the service worker. */
    async drain(owner: string, delivery: Pick<Delivery, "send" | "cancel">): Promise<DrainResult> {
      const work = () => run(owner, delivery);
      return locks ? locks.request(`quilba-message-drain-${owner}`, work) : work();
    },

    /** False when all that waits needs its file first. */
    canSend: (entries: readonly QueuedMessage[]): boolean => choose(entries) !== undefined,
  };
}
