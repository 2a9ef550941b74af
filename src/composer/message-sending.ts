import type { App } from "../app/app";
import { isReadOnly } from "../chats/channel-compose-policy";
import { byOpening, type OpenThread } from "../chats/open-thread";
import { createChain } from "../kit/chain";
import { unheard } from "../kit/faults";
import { entrust } from "../outbox/entrusted-texts";
import type { QueuedMessageRow } from "../outbox/message-queue-view";
import type { OutgoingMessage } from "../outbox/outgoing-message";
import { type ClaimedDevice, claimDeviceOfPage } from "../store/device-claim";
import { type ComposerAttachment, type ComposerAttachments, fieldsOf } from "./composer-attachment";
import type { GetLargeFiles } from "./composer-files";
import type { ThreadDrafts } from "./thread-drafts";

/** "sent": it has arrived before it could wait in the queue. */
type Taken = { entry?: { status?: string } } | undefined;

export interface MessageSendingOptions {
  app: App;
  device: ClaimedDevice;
  /**
   * Resolves when the message is saved on the device, or sent where that has no room; fails with a text for the user.
   */
  enqueue: (message: OutgoingMessage) => Promise<unknown>;
  getLargeFiles: GetLargeFiles;
  drafts: ThreadDrafts;
  attachments: Pick<ComposerAttachments, "parts" | "returning" | "coming">;
  /** Shows a message while the queue is storing it. Returns a function that hides it again. */
  showLeaving: (thread: OpenThread, row: QueuedMessageRow, queued: Promise<unknown>) => () => void;
  /** Draws the message that is being answered, above the composer. */
  drawReply: (thread: OpenThread) => void;
  showPendingSend: (thread: OpenThread) => Promise<void>;
  refreshQueued: (thread: OpenThread) => Promise<void>;
  showNewest: (thread: OpenThread) => Promise<void>;
  /** Reads the page of the conversation that has a message which was sent without the queue. */
  readSent: (thread: OpenThread) => Promise<void>;
  syncQueue: () => void;
  renderChatList: () => void;
}

/** The row of a message that the queue hasn't stored yet. */
function waitingRow(
  id: string,
  sender: string,
  text: string,
  replyTo: string | null,
  attachment: ComposerAttachment | null,
): QueuedMessageRow {
  // for a large file the bubble shows the progress instead of a preview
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
  const claimOf = byOpening((): { epoch?: Promise<number> } => ({}));

  /** Claims the device for the account of this conversation, once for all its messages. */
  async function claim(thread: OpenThread): Promise<number> {
    const known = claimOf(thread);
    known.epoch ??= claimDeviceOfPage(device, app, thread.owner);
    try {
      return await known.epoch;
    } catch (error) {
      known.epoch = undefined;
      throw error;
    }
  }

  /** Stores a message, also when the account has been signed in anew since the conversation was opened. */
  async function store(thread: OpenThread, put: (epoch: number) => Promise<unknown>): Promise<unknown> {
    const epoch = await claim(thread);
    try {
      return await put(epoch);
    } catch (error) {
      claimOf(thread).epoch = undefined;
      const renewed = await claim(thread);
      if (renewed === epoch) throw error;
      return put(renewed);
    }
  }

  /**
   * Sends the composer's text and file. Both are shown in the conversation at once, and return if the queue refuses
   * them.
   */
  async function send(thread: OpenThread, body: string): Promise<void> {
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
      // this may take a minute, and until then the text is safest in the composer
      await attachment.saved;
      if (!isStill() || attachments.parts?.selected(thread) !== attachment) return;
    }
    const { revision, id, earlier, reply } = drafts.toSend(thread, body);
    const replyTo = reply?.id ?? null;
    const row = waitingRow(id, owner, body, replyTo, attachment);
    // one after another, so that several quick messages keep their order
    const message = { owner, ...address, chatName, id, body, revision, earlier, replyTo };
    const queued = inTurn(async () => {
      const file = attachment && (await attachments.parts?.outgoing(thread, attachment));
      return store(thread, async (epoch) => {
        const whole = { ...message, epoch, ...file };
        return attachment?.isLarge ? (await getLargeFiles(owner)).enqueueCached(whole) : enqueue(whole);
      });
    });
    const sent = drafts.clear(thread, queued);
    // the parts of a large file are more than the worker can take
    if (!attachment?.isLarge) entrust({ ...message, ...(attachment && fieldsOf(attachment)) }, queued);
    attachments.parts?.leave(thread, queued);
    const hideLeaving = showLeaving(thread, row, queued);
    // the user may be reading older messages or searching, and must see the new message
    options.showNewest(thread).catch(unheard);
    renderChatList();
    let taken: Taken;
    try {
      taken = (await queued) as Taken;
    } catch (error) {
      const shown = drafts.putBack(thread, sent);
      // with a file that was chosen since, it is another message
      if ((attachments.parts?.selected(thread) ?? null) !== attachment) drafts.change(shown);
      hideLeaving();
      if (shown.isOpen()) {
        options.drawReply(shown);
        await options.showPendingSend(shown);
      }
      throw error;
    }
    thread.life.own(() => URL.revokeObjectURL(attachment?.url ?? ""));
    if (app.getOwner() !== owner) return;
    if (taken?.entry?.status === "sent") {
      await options.readSent(thread).catch(unheard);
      return hideLeaving();
    }
    await refreshQueued(thread);
    hideLeaving();
    if (thread.isOpen()) thread.part("syncStatus").textContent = "Сохранено на устройстве · ожидает отправки";
    options.syncQueue();
  }

  return {
    send,
    /** Called when the conversation opens, so that its first message needn't wait for the device. */
    prepare: (thread: OpenThread): void => void claim(thread).catch(unheard),
  };
}
