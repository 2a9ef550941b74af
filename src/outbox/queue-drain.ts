import { uuid } from "../kit/ids";
import { isRecord } from "../kit/records";
import type { ChatAddress } from "../model/chat-address";
import { isCurrentIdentity } from "../store/device-record";
import { createAcceptedMessages } from "./accepted-messages";
import type { AttachmentUploads } from "./attachment-upload";
import { holdsConversation } from "./held-message";
import { isFileLost } from "./lost-file";
import { isSameChat, type QueuedMessage } from "./queued-message";
import { changeEach, type DeviceStore, type StoredList } from "./stored-list";
import type { WaitingFiles } from "./waiting-files";

/** The requests of a run. Each resolves only when the server itself has confirmed it. */
export interface Delivery extends AttachmentUploads {
  send: (entry: QueuedMessage) => Promise<{ cancelled: boolean }>;
  cancel: (entry: QueuedMessage) => Promise<unknown>;
}

export interface DrainResult {
  sent: number;
  /** How many messages still wait. */
  pending: number;
}

/**
 * The list is read again before a message when the last reading is older than this. So many messages share one reading
 * on a fast line. A message that another window has cancelled since is still sent, and the server deletes it again.
 */
const freshMs = 100;

/**
 * Whether the id of the message is that of somebody else's. Earlier releases had ids that others could foresee, and
 * messages may still wait under them.
 */
const isIdTaken = (error: unknown): boolean => isRecord(error) && error.code === "id-taken";

export interface QueueDrainOptions {
  store: DeviceStore;
  list: StoredList<QueuedMessage>;
  locks?: Pick<LockManager, "request">;
  files: Pick<WaitingFiles, "isReady" | "doubt">;
}

/**
 * Sends messages in their order, cancellations first. A message that waits for its file, or that the server refuses,
 * holds up only its own conversation. A failure of the network, the server or the account ends the run, and the next
 * run goes on from there.
 */
export function createQueueDrain({ store, list, locks, files }: QueueDrainOptions) {
  /** The messages that were renewed, by id. Each is renewed once, so that this can't go on for ever. */
  const renewed = new Set<string>();

  /** The next message to send. `held` are the conversations that have to wait. */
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

    /** Changes a message that the server couldn't take as it was. Answers false when that has been done before. */
    async function renew({ id }: QueuedMessage, change: { id: string } | { media: null }): Promise<boolean> {
      if (renewed.has(id)) return false;
      renewed.add("id" in change ? change.id : id);
      const isMeant = (now: QueuedMessage) => now.id === id && now.status === "pending";
      await list.update(
        owner,
        epoch,
        changeEach(isMeant, (now) => ({ ...now, ...change })),
      );
      return true;
    }

    async function deliver(entry: QueuedMessage): Promise<void> {
      const isUnwanted = entry.status === "cancel_requested";
      if (isUnwanted) await delivery.cancel(entry);
      if (isUnwanted || (await delivery.send(entry)).cancelled) await markCancelled(entry);
      else accepted.add(entry.id);
    }

    /** Sends or cancels one message. Fails only when the whole run can't go on. */
    async function attempt(entry: QueuedMessage): Promise<void> {
      try {
        await deliver(entry);
      } catch (error) {
        files.doubt(entry);
        const entries = await readNow();
        // the failure doesn't count when the message was cancelled meanwhile
        if (entries && entries.find(({ id }) => id === entry.id)?.status !== entry.status) return;
        if (!entries || !holdsConversation(error)) throw error;
        if (isIdTaken(error) && (await renew(entry, { id: uuid() }))) return;
        // the file is then uploaded again
        if (isFileLost(error) && entry.blobPath && (await renew(entry, { media: null }))) return;
        held.push({ entry, error });
      }
    }

    if (!(await isCurrentIdentity(store, { owner, epoch }))) return { sent: 0, pending: 0 };
    try {
      // the first reading is always new: another window may have sent messages while this run waited for the lock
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
    /** Runs once for an account. The lock lets only one window, or the service worker, send at a time. */
    async drain(owner: string, delivery: Pick<Delivery, "send" | "cancel">): Promise<DrainResult> {
      const work = () => run(owner, delivery);
      return locks ? locks.request(`quilba-message-drain-${owner}`, work) : work();
    },

    /** Whether a message can be sent now; false when all of them wait for their files. */
    canSend: (entries: readonly QueuedMessage[]): boolean => choose(entries) !== undefined,
  };
}
