/*
 * Takes finished messages out of the device's queue. A run reads the queue of one account, leaves
 * out what still waits, and works through the rest conversation by conversation. Sent messages may
 * leave when the queue finds their history ready, cancelled ones when a deletion mark is stored;
 * both then lose their drafts and are forgotten. Owner and epoch go along with these steps, and a
 * run ends at once when they are no longer current.
 */
import type { ChatAddress } from "../model/chat-address";
import { attachmentDraftPath, readAttachmentDraft } from "../store/attachment-records";
import { isCurrentIdentity } from "../store/device-record";
import type * as draftStore from "../store/draft-store";
import { clearFile } from "../store/file-departure";
import { rememberMessageAction } from "../worker/offline-message-marks";
import type { MessageOutbox } from "./message-outbox";
import type { MessageQueue } from "./message-queue";
import { conversationsOf } from "./queue-departure";
import { isWaiting, type QueuedMessage } from "./queued-message";
import type { DeviceStore } from "./stored-list";

export interface MessageSettlingOptions {
  store: DeviceStore;
  queue: MessageQueue;
  legacy: MessageOutbox;
  drafts: Pick<typeof draftStore, "inspectDraftVersions" | "sentDraft">;
  onCancelled: (entry: QueuedMessage, owner: string, epoch: number) => Promise<void>;
}

/** The revision of the composer's attachment when the server knows it under this name. */
export async function uploadedDraft(
  store: Pick<DeviceStore, "loadSnapshot">,
  owner: string,
  address: ChatAddress,
  media: string | null,
): Promise<string | null> {
  if (!media) return null;
  const draft = readAttachmentDraft((await store.loadSnapshot(owner, attachmentDraftPath(address)))?.value);
  // When another file has been uploaded for the draft since, the names differ and null comes back,
  // so the new attachment isn't taken for the sent one.
  return draft?.uploaded === media ? draft.revision : null;
}

/**
 * Removes messages from the queue whose outcome the device can show: first their drafts are cleared, then proofs
 * replace them. A failure in one conversation doesn't stop the others.
 */
export function createMessageSettling(options: MessageSettlingOptions) {
  const { store, queue, legacy, drafts, onCancelled } = options;

  /** Clears the drafts and attachments of these messages from the composer of their conversation. */
  async function clearDrafts(owner: string, epoch: number, entries: readonly QueuedMessage[]): Promise<void> {
    // The scope and target of the first entry stand for all, so a caller must pass entries of one
    // conversation only.
    const [first] = entries;
    if (!first) return;
    const { scope, target } = first;
    const draft = await drafts.inspectDraftVersions(owner, scope, target);
    const revisions = [draft, ...(draft?.conflicts ?? [])].map((version) => version?.revision);
    for (const entry of entries) {
      // With draft-3 in the composer, draft-1 as its conflict, and an entry of revision draft-3
      // with earlier [draft-1], both are cleared. If the composer holds only draft-4 by now, that
      // text stays.
      const own = [entry.revision, ...(entry.earlier ?? [])].filter((revision) => revisions.includes(revision));
      const isDraft = own.length > 0;
      const adopted = entry.legacy && isDraft ? await uploadedDraft(store, owner, first, entry.deliveredMedia) : null;
      // Files go before the text: a legacy entry looks for its uploaded attachment only while its
      // draft exists, so a failure here must leave that draft for the next try. The Set keeps one
      // revision from being cleared twice.
      for (const revision of new Set([adopted, entry.attachmentRevision]))
        if (revision) await clearFile(store, { owner, epoch }, first, revision);
      for (const revision of own) await drafts.sentDraft(owner, scope, target, revision, epoch);
    }
  }

  async function settleConversation(
    owner: string,
    epoch: number,
    entries: readonly QueuedMessage[],
    historyPath?: string,
  ): Promise<void> {
    for (const { legacy: isLegacy, scope, target, id } of entries)
      if (isLegacy) await legacy.acknowledge(owner, scope, target, id, epoch);
    const sent = entries.filter(({ status }) => status === "sent");
    const leaving = await queue.historyReady(owner, epoch, sent, historyPath);
    for (const entry of entries) {
      if (entry.status !== "cancelled") continue;
      const { scope, target, id } = entry;
      // a history saved earlier must not bring the message back
      const mark = { owner, epoch, scope, target, message: id, action: "delete" };
      if (await rememberMessageAction(store, mark)) leaving.push(entry);
    }
    // If this throws, nothing has been forgotten yet, and the next run finds the same entries
    // again.
    await clearDrafts(owner, epoch, leaving);
    const gone = await queue.forget(owner, epoch, leaving);
    for (const entry of gone) if (entry.status === "cancelled") await onCancelled(entry, owner, epoch);
  }

  async function settle(owner: string, epoch: number, historyPath?: string): Promise<void> {
    if (!(await isCurrentIdentity(store, { owner, epoch }))) return;
    const settled = (await queue.read(owner)).filter((entry) => !isWaiting(entry));
    const failures: unknown[] = [];
    for (const entries of conversationsOf(settled))
      await settleConversation(owner, epoch, entries, historyPath).catch((error) => failures.push(error));
    // The caller hears of the first failure only after every conversation has had its turn.
    if (failures.length > 0) throw failures[0];
  }

  return { settle, clearDrafts };
}
