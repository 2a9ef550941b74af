import { orElse, reportFault } from "../kit/faults";
import { onDemand } from "../kit/on-demand";
import { isOutOfRoom } from "../kit/records";
import type { ChatAddress, ChatScope } from "../model/chat-address";
import { accountChanged, isCurrentIdentity } from "../store/device-record";
import * as draftStore from "../store/draft-store";
import { clearFile } from "../store/file-departure";
import * as offlineStore from "../store/offline-store";
import { createMessageOutbox, type LegacyOutboxSend } from "./message-outbox";
import { createMessageQueue } from "./message-queue";
import { createMessageRuns, type MessageTransport, type RunOutcome } from "./message-runs";
import { createMessageSettling, type MessageSettlingOptions, uploadedDraft } from "./message-settling";
import type { OutgoingMessage } from "./outgoing-message";
import type { DrainResult } from "./queue-drain";
import { isSameChat, type MessageReceiptProof, type QueuedMessage } from "./queued-message";
import { createQueuedMessageTransport } from "./queued-message-transport";

/**
 * Sends, cancels and settles messages in an order in which none can be lost: a message is stored before its draft is
 * cleared, and leaves the queue only when its outcome can be seen without a network.
 */

/** How a run of an account has ended. */
export interface SyncChange extends RunOutcome {
  type: "sync";
  cleanupPending: boolean;
}

export type MessageQueueChange = { owner: string } & (
  | { type: "queued"; entry: QueuedMessage | MessageReceiptProof; cleanupPending: boolean }
  | { type: "cancel-requested" | "cancelled"; entry: QueuedMessage }
  | SyncChange
);

export interface MessageQueueControllerOptions extends Partial<Omit<MessageSettlingOptions, "onCancelled">> {
  transportFactory?: (options: { owner: string }) => MessageTransport;
  onChange?: (change: MessageQueueChange) => unknown;
}

export type MessageQueueController = ReturnType<typeof createMessageQueueController>;

export function createMessageQueueController({
  store = offlineStore,
  queue = createMessageQueue({ store }),
  legacy = createMessageOutbox(store),
  drafts = draftStore,
  transportFactory = createQueuedMessageTransport,
  onChange,
}: MessageQueueControllerOptions = {}) {
  const { settle, clearDrafts } = createMessageSettling({
    store,
    queue,
    legacy,
    drafts,
    onCancelled: (entry, owner, epoch) => report(epoch, { type: "cancelled", owner, entry }),
  });
  const allRuns = new Map<string, ReturnType<typeof createMessageRuns>>();

  const isCurrent = (owner: string, epoch: number) => isCurrentIdentity(store, { owner, epoch });

  async function captureEpoch(owner: string, expected?: number): Promise<number> {
    const epoch = expected ?? (await store.offlineEpoch());
    if (!(await isCurrent(owner, epoch))) throw accountChanged();
    return epoch;
  }

  async function report(epoch: number, change: MessageQueueChange): Promise<void> {
    if (!(await isCurrent(change.owner, epoch))) return;
    try {
      await onChange?.(change);
    } catch (error) {
      reportFault(error);
      // an error in the page's listener doesn't concern the queue
    }
  }

  async function adopt(owner: string, address: ChatAddress, older: LegacyOutboxSend, epoch: number, revision?: string) {
    const attachmentRevision = revision ?? (await uploadedDraft(store, owner, address, older.media));
    const { scope, target } = address;
    const entry = await queue.adoptLegacy({ owner, scope, target, legacy: older, attachmentRevision, epoch });
    if (entry?.status === "cancelled") await legacy.acknowledge(owner, scope, target, entry.id, epoch);
    return entry;
  }

  /** Stores a message of which an earlier try may be known. */
  async function enqueueAgain(message: OutgoingMessage, epoch: number) {
    const { owner, scope, target } = message;
    const older = await legacy.read(owner, scope, target);
    const isUnsettled = older?.status === "pending";
    if (isUnsettled) (await onDemand(import("./older-send"))).checkSameSend(message, older);
    return (
      (isUnsettled && (await adopt(owner, message, older, epoch, message.attachmentRevision ?? undefined))) ||
      (await queue.enqueue({ ...message, epoch }))
    );
  }

  function runsOf(owner: string) {
    const known = allRuns.get(owner);
    if (known) return known;
    const runs = createMessageRuns({
      owner,
      queue,
      createTransport: () => transportFactory({ owner }),
      // messages that have arrived are settled even when the run failed
      async onEnd(outcome) {
        const epoch = await store.offlineEpoch();
        const cleanupPending = await settle(owner, epoch).then(() => false, orElse(true));
        await report(epoch, { type: "sync", owner, ...outcome, cleanupPending });
      },
    });
    allRuns.set(owner, runs);
    return runs;
  }

  /** A message that the device has no room for goes out at once, after those that were stored before. */
  async function sendInstead(message: OutgoingMessage, failure: unknown): Promise<QueuedMessage> {
    const { owner } = message;
    // the parts of a large file are on the device already
    if (!isOutOfRoom(failure) || message.externalFile) throw failure;
    const epoch = await captureEpoch(owner, message.epoch);
    const { sendUnstored } = await onDemand(import("./unstored-message"));
    await runsOf(owner).send();
    return sendUnstored(message, transportFactory({ owner }), (sent) => clearDrafts(owner, epoch, [sent]));
  }

  async function storeOrSend(message: OutgoingMessage, epoch: number) {
    try {
      const stored = await queue.enqueueNew(message);
      return stored ?? (await enqueueAgain(message, await captureEpoch(message.owner, epoch)));
    } catch (error) {
      return sendInstead(message, error);
    }
  }

  return {
    queue,

    /**
     * Resolves when the message is safe: on the device, or on the server, where the entry is then "sent" already.
     * `cleanupPending`: its draft still has to be cleared.
     */
    async enqueue(message: OutgoingMessage) {
      const { owner, scope, target } = message;
      const epoch = message.epoch ?? (await store.offlineEpoch());
      const entry = await storeOrSend(message, epoch);
      if (!(await isCurrent(owner, epoch))) return { entry, cleanupPending: true };
      if (entry.status === "cancelled" || entry.status === "cancel_requested")
        throw new Error("Эта отправка отменена. Измените сообщение, чтобы создать новую отправку.");

      const isAdopted = "legacy" in entry;
      const attachment = ("attachmentRevision" in entry && entry.attachmentRevision) || message.attachmentRevision;
      let cleanupPending = false;
      try {
        await drafts.sentDraft(owner, scope, target, message.revision, epoch);
        // the file of an adopted send may exist only on the server
        if (attachment && !isAdopted) await clearFile(store, { owner, epoch }, message, attachment);
      } catch (error) {
        reportFault(error);
        cleanupPending = true;
      }
      await report(epoch, { type: "queued", owner, entry, cleanupPending });
      return { entry, cleanupPending };
    },

    /** The same for a message that was written elsewhere than in its conversation: its draft is the caller's business. */
    take: async (message: OutgoingMessage): Promise<QueuedMessage | MessageReceiptProof> =>
      queue.enqueue(message).catch((error: unknown) => sendInstead(message, error)),

    /** Clears the drafts of queued messages. A page may have ended between storing a message and clearing its draft. */
    async clearQueuedDrafts(owner: string, address: ChatAddress): Promise<void> {
      const epoch = await store.offlineEpoch();
      const queued = (await queue.read(owner)).filter((entry) => isSameChat(entry, address) && !entry.legacy);
      await clearDrafts(owner, epoch, queued);
    },

    /** Stores the wish to cancel. The next run tells the server before it sends any new message. */
    async cancel(owner: string, id: string, seen?: QueuedMessage): Promise<QueuedMessage> {
      const epoch = await captureEpoch(owner);
      const entry = await queue.requestCancel(owner, id, epoch, seen);
      await report(epoch, { type: "cancel-requested", owner, entry });
      return entry;
    },

    /** Tells the server at once that this message is cancelled, before everything else that waits. */
    async flushCancellation(owner: string, id: string): Promise<void> {
      const epoch = await captureEpoch(owner);
      const entry = (await queue.read(owner)).find((other) => other.id === id);
      if (entry?.status !== "cancel_requested" && entry?.status !== "cancelled")
        throw new Error("Запрос отмены не найден");
      if (entry.status === "cancel_requested") {
        await transportFactory({ owner }).cancel(entry);
        if (!(await isCurrent(owner, epoch))) throw accountChanged();
        await queue.confirmCancellation(owner, id, epoch);
      }
      await settle(owner, epoch);
    },

    /** Takes over the older send of a conversation, to be sent again under its old id. */
    async reviewLegacy(owner: string, scope: ChatScope, target: string) {
      const epoch = await captureEpoch(owner);
      const older = await legacy.read(owner, scope, target);
      const entry = older && (await adopt(owner, { scope, target }, older, epoch));
      if (entry) await report(epoch, { type: "queued", owner, entry, cleanupPending: false });
      return entry;
    },

    /**
     * Settles the messages that the saved history shows. `historyPath` names the page of history that has just been
     * saved.
     */
    async reconcile(owner: string, historyPath?: string): Promise<void> {
      await settle(owner, await store.offlineEpoch(), historyPath);
    },

    /** Sends the messages that can go at once, and starts the uploads of files. The outcome is reported as a change. */
    async send(owner: string): Promise<void> {
      await runsOf(owner).send();
    },

    /** Whether messages of this account are just being sent, by this controller or another one. */
    isSending: (owner: string): boolean => allRuns.get(owner)?.isSending() ?? false,

    /** Resolves when everything has been tried, files, too. Messages that are queued meanwhile are included. */
    async sync(owner: string): Promise<DrainResult & { stopped?: true }> {
      const result = await runsOf(owner).sync();
      const isStopped = (await store.offlineIdentity()).owner !== owner;
      // stopped: the device belongs to another account now
      return isStopped ? { ...result, stopped: true } : result;
    },
  };
}
