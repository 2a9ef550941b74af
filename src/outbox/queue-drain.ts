import { isCurrentIdentity } from "../store/device-record";
import { createAcceptedMessages } from "./accepted-messages";
import { type AttachmentUploads, needsUpload, uploadAttachment } from "./attachment-upload";
import { createCarriedMessage } from "./carried-message";
import { HeldMessageError, holdsConversation } from "./held-message";
import { isSameChat, type QueuedMessage } from "./queued-message";
import { changeEach, type DeviceStore, type StoredList } from "./stored-list";
import type { UploadPauses } from "./upload-pauses";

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

/** How soon a run that waits for a file sees what has been written or taken back meanwhile. */
const watchMs = 1000;
/** A file may fill a slow line for minutes: a text that did not get through beside it tries again after this. */
const retryMs = 10_000;

export interface QueueDrainOptions {
  store: DeviceStore;
  list: StoredList<QueuedMessage>;
  locks?: Pick<LockManager, "request">;
  pauses: UploadPauses;
}

/**
 * Sends what waits, in order, cancellations first. While a file is on its way, only its conversation waits for it. What
 * is wrong with one message holds up its conversation alone; what is wrong with the network, the server or the account
 * ends the run. Nothing is lost either way: the next run goes on.
 */
export function createQueueDrain({ store, list, locks, pauses }: QueueDrainOptions) {
  async function run(owner: string, delivery: Delivery): Promise<DrainResult> {
    const epoch = await store.offlineEpoch();
    const uploads = { upload: pauses.guard(delivery.upload), uploadExternal: delivery.uploadExternal };
    const held: { entry: QueuedMessage; error: unknown }[] = [];
    const accepted = createAcceptedMessages((ids) =>
      list.update(
        owner,
        epoch,
        changeEach(
          ({ id, status }) => status === "pending" && ids.has(id),
          (entry) => ({ ...entry, status: "sent", deliveredMedia: entry.media }),
        ),
      ),
    );

    const readNow = (maxAgeMs = 0) => list.readRecent(owner, epoch, maxAgeMs);

    const carried = createCarriedMessage(attempt);

    function choose(entries: readonly QueuedMessage[]): QueuedMessage | undefined {
      const closed = held.map(({ entry }) => entry);
      const isFree = (entry: QueuedMessage) => !closed.some((other) => isSameChat(other, entry));
      const unwanted = entries.find((entry) => entry.status === "cancel_requested" && isFree(entry));
      if (unwanted) return unwanted;
      if (carried.entry) closed.push(carried.entry);
      for (const entry of entries) {
        if (entry.status !== "pending" || accepted.has(entry.id) || !isFree(entry)) continue;
        if (!carried.entry || !needsUpload(entry)) return entry;
        closed.push(entry);
      }
      return undefined;
    }

    const change = (entry: QueuedMessage, isMeant: (now: QueuedMessage) => boolean, fields: Partial<QueuedMessage>) =>
      list.update(
        owner,
        epoch,
        changeEach(
          (now) => now.id === entry.id && isMeant(now),
          (now) => ({ ...now, ...fields }),
        ),
      );
    const markCancelled = (entry: QueuedMessage) => change(entry, () => true, { status: "cancelled" });

    /** The message with its attachment on the server; none when it was cancelled meanwhile. */
    async function withAttachment(entry: QueuedMessage, signal?: AbortSignal): Promise<QueuedMessage | undefined> {
      const media = await uploadAttachment(store, owner, entry, uploads, signal);
      if (media === entry.media) return entry;
      const isAsSeen = (now: QueuedMessage) => now.status === "pending" && now.media === entry.media;
      const entries = await change(entry, isAsSeen, { media });
      const now = entries?.find(({ id, status }) => id === entry.id && status === "pending");
      if (now && now.media !== media) throw new HeldMessageError("Привязка файла изменилась", 409);
      return now;
    }

    async function deliver(entry: QueuedMessage, signal?: AbortSignal): Promise<void> {
      if (entry.status === "cancel_requested") {
        await delivery.cancel(entry);
        await markCancelled(entry);
        return;
      }
      const ready = await withAttachment(entry, signal);
      if (!ready) return;
      const { cancelled } = await delivery.send(ready);
      if (cancelled) await markCancelled(entry);
      else accepted.add(entry.id);
    }

    /** Fails when the run can't go on. */
    async function attempt(entry: QueuedMessage, signal?: AbortSignal): Promise<void> {
      try {
        await deliver(entry, signal);
      } catch (error) {
        const entries = await readNow();
        // a message that was taken back meanwhile can't fail any more
        if (entries && entries.find(({ id }) => id === entry.id)?.status !== entry.status) return;
        if (!entries || !holdsConversation(error)) throw error;
        held.push({ entry, error });
      }
    }

    async function deliverAll(): Promise<void> {
      // the first reading is new: another window may have sent while this run waited for its turn
      for (let entries = await readNow(); entries; entries = await readNow(freshMs)) {
        const isPending = entries.some(({ id, status }) => id === carried.entry?.id && status === "pending");
        // taken back meanwhile: nobody wants its file any more
        if (!isPending) await carried.stop();
        const entry = choose(entries);
        if (!entry && !carried.entry) return;
        if (!entry) await carried.wait(watchMs);
        else if (needsUpload(entry)) carried.start(entry);
        else
          await attempt(entry).catch(async (error: unknown) => {
            if (!carried.entry) throw error;
            await carried.wait(retryMs);
          });
      }
    }

    if (!(await isCurrentIdentity(store, { owner, epoch }))) return { sent: 0, pending: 0 };
    try {
      await deliverAll();
    } finally {
      await carried.stop();
      await accepted.finish();
    }
    if (held[0]) throw held[0].error;
    const left = (await readNow()) ?? [];
    return { sent: accepted.size, pending: left.filter(({ status }) => status === "pending").length };
  }

  /** One run for an account at a time, over all windows and the service worker. */
  return async (owner: string, delivery: Delivery): Promise<DrainResult> => {
    const work = () => run(owner, delivery);
    return locks ? locks.request(`quilba-message-drain-${owner}`, work) : work();
  };
}
