import type { App } from "../app/app";
import { isReadOnly } from "../chats/channel-compose-policy";
import type { OpenThread } from "../chats/open-thread";
import { createChain } from "../kit/chain";
import { unheard } from "../kit/faults";
import { uuid } from "../kit/ids";
import type { QueuedMessageRow } from "../outbox/message-queue-view";
import type { OutgoingMessage } from "../outbox/outgoing-message";
import { type ClaimedDevice, claimDeviceOfPage } from "../store/device-claim";
import type { ComposerAttachment, ComposerAttachments } from "./composer-attachment";
import type { GetLargeFiles } from "./composer-files";
import type { ThreadDrafts } from "./thread-drafts";

export interface MessageSendingOptions {
  app: App;
  device: ClaimedDevice;
  /** Resolves when the message is safe on the device; refuses with a sentence. */
  enqueue: (message: OutgoingMessage) => Promise<unknown>;
  getLargeFiles: GetLargeFiles;
  drafts: ThreadDrafts;
  attachments: Pick<ComposerAttachments, "parts" | "returning" | "coming">;
  /** Puts a message into the conversation while the queue takes it. Answers how to take it out again. */
  showLeaving: (thread: OpenThread, row: QueuedMessageRow, queued: Promise<unknown>) => () => void;
  showPendingSend: (thread: OpenThread) => Promise<void>;
  refreshQueued: (thread: OpenThread) => Promise<void>;
  showNewest: (thread: OpenThread) => Promise<void>;
  syncQueue: () => void;
  renderChatList: () => void;
}

/** The message as it waits, before the queue has even stored it. */
function waitingRow(
  sender: string,
  text: string,
  replyTo: string | null,
  attachment: ComposerAttachment | null,
): QueuedMessageRow {
  const id = uuid();
  // of a large one the bubble tells how far it is
  const localUrl = (!attachment?.isLarge && attachment?.url) || null;
  return {
    id,
    sender,
    body: text.trim(),
    replyTo,
    created: Date.now(),
    media: localUrl && `local:${id}`,
    media_mime: attachment?.file.type ?? "",
    media_name: attachment?.file.name ?? "",
    queued: true,
    queueStatus: "storing",
    localUrl,
    ...(attachment?.isLarge && { largeAttachment: true, fileBytes: attachment.file.size }),
  };
}

export function createMessageSending(options: MessageSendingOptions) {
  const { app, device, enqueue, getLargeFiles, drafts, attachments, showLeaving, refreshQueued, renderChatList } =
    options;
  const inTurn = createChain();

  /** A press is heard at once: the text goes from the composer into the conversation, and comes back if it is refused. */
  return async (thread: OpenThread, body: string): Promise<void> => {
    const { owner, address, chatName } = thread;
    if (isReadOnly(thread.atOpening, owner))
      throw new Error("Публикует владелец канала. Используйте действия под публикацией.");
    const isStill = () => thread.isOpen() && thread.part<HTMLTextAreaElement>("messageInput").value === body;
    const returning = attachments.returning(thread);
    if (returning) {
      await returning;
      if (!isStill()) return;
    }
    const coming = attachments.coming(thread);
    if (coming && !((await coming) && isStill())) return;
    const attachment = attachments.parts?.selected(thread) ?? null;
    if (!body.trim() && !attachment) throw new Error("Напишите сообщение или выберите файл");
    if (attachment?.isLarge && attachment.storage.state === "saving") {
      app.notice("Отправим, как только файл сохранится на устройстве.");
      // that may take a minute, in which the text is safest where it is
      await attachment.saved;
      if (!isStill() || attachments.parts?.selected(thread) !== attachment) return;
    }
    const { revision, reply } = drafts.toSend(thread, body);
    const row = waitingRow(owner, body, reply?.id ?? null, attachment);
    const { id, replyTo } = row;
    // whoever writes faster than the device stores keeps the order of his lines
    const queued = inTurn(async () => {
      const epoch = await claimDeviceOfPage(device, app, owner);
      const file = attachment && (await attachments.parts?.outgoing(thread, attachment));
      const message = { owner, epoch, ...address, chatName, id, body, revision, replyTo, ...file };
      return attachment?.isLarge ? (await getLargeFiles(owner)).enqueueCached(message) : enqueue(message);
    });
    const sent = drafts.clear(thread, queued);
    attachments.parts?.leave(thread, queued);
    const hideLeaving = showLeaving(thread, row, queued);
    // who reads further up or searches would miss what he has just written, and write it again
    options.showNewest(thread).catch(unheard);
    renderChatList();
    try {
      await queued;
    } catch (error) {
      drafts.putBack(thread, sent);
      hideLeaving();
      if (thread.isOpen()) await options.showPendingSend(thread);
      throw error;
    }
    thread.life.own(() => URL.revokeObjectURL(attachment?.url ?? ""));
    if (app.getOwner() !== owner) return;
    await refreshQueued(thread);
    hideLeaving();
    if (thread.isOpen()) thread.part("syncStatus").textContent = "Сохранено на устройстве · ожидает отправки";
    options.syncQueue();
  };
}
