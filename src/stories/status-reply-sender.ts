import { serverNow } from "../kit/server-time";
import { textDigest } from "../kit/text-digest";
import type { MessageQueue } from "../outbox/message-queue";
import { accountChanged, type IdentityDevice, isCurrentIdentity } from "../store/device-record";
import * as offlineStore from "../store/offline-store";
import type { FeedPost } from "./feed-post";
import type { StatusReplyAttachments, StatusReplyPhotoView } from "./status-reply-attachment";
import type { StatusReplyDrafts, StatusReplyDraftView } from "./status-reply-draft";

export interface StatusReplySenderOptions {
  owner: string;
  drafts: Pick<StatusReplyDrafts, "read" | "clearRevision">;
  attachments: Pick<StatusReplyAttachments, "read" | "clear">;
  queue: Pick<MessageQueue, "enqueue">;
  /** The personal conversation with this account. */
  resolveChat: (peer: string) => Promise<string>;
  store?: IdentityDevice;
  isCurrent?: () => boolean;
  clock?: () => number;
}

/** A reply as its form shows it. */
export interface StatusReply {
  post: FeedPost;
  record: StatusReplyDraftView;
  attachmentRecord: StatusReplyPhotoView;
}

export interface StatusReplyReceipt {
  queued: true;
  /** The id of the message. */
  id: string;
  /** The server has it already. */
  isSent: boolean;
  /** The draft could not be cleared. Sending it again leads to this same message. */
  cleanupPending: boolean;
}

/** Sends a reply to a status as a message to the author, through the queue of all messages. */
export function createStatusReplySender({
  owner,
  drafts,
  attachments,
  queue,
  resolveChat,
  store = offlineStore,
  isCurrent = () => true,
  clock = serverNow,
}: StatusReplySenderOptions) {
  const running = new Map<string, Promise<StatusReplyReceipt>>();

  /** The same text and photo always give the same revision, by which the queue recognises a repeat. */
  async function revisionOf({ post, record, attachmentRecord }: StatusReply): Promise<string> {
    const text = record.value?.revision ?? null;
    if (!attachmentRecord.revision) return `status-${text}`;
    return `status-${await textDigest(JSON.stringify([post.id, text, attachmentRecord.revision]))}`;
  }

  async function queueReply(reply: StatusReply): Promise<StatusReplyReceipt> {
    const { post, record, attachmentRecord: photo } = reply;
    const { epoch, value } = record;
    const text = value?.body.trim() ?? "";
    const hasEnded = !Number.isSafeInteger(post.expires) || Number(post.expires) <= clock();
    if ((!text && !photo.file) || !post.author || post.author === owner || hasEnded)
      throw new Error("Не удалось подготовить ответ на статус");
    const needCurrent = async () => {
      if (!isCurrent() || !(await isCurrentIdentity(store, { owner, epoch }))) throw accountChanged();
    };

    await needCurrent();
    const stored = await drafts.read(owner, post.id);
    if (stored.token !== record.token || (!record.isLoose && stored.value?.body !== value?.body))
      throw new Error("Черновик ответа изменился. Проверьте текст");
    const storedPhoto = await attachments.read(owner, post.id);
    if (storedPhoto.token !== photo.token || storedPhoto.revision !== photo.revision)
      throw new Error("Фото изменилось. Проверьте ответ");
    const target = await resolveChat(post.author);
    const revision = await revisionOf(reply);
    await needCurrent();
    const { id, status } = await queue.enqueue({
      owner,
      epoch,
      scope: "chat",
      target,
      chatName: post.name,
      revision,
      // as long as the draft is there, also a page that was loaded anew sends this same message. Nobody else knows it
      id: revision,
      body: `Ответ на статус\n${text}`,
      file: photo.file,
    });
    if (status === "cancelled" || status === "cancel_requested")
      throw new Error("Этот ответ отменён. Измените текст или фото, чтобы отправить новый ответ.");

    const cleanUps = [
      stored.value && drafts.clearRevision(owner, post.id, stored.value.revision, epoch),
      photo.revision && attachments.clear(owner, post.id, photo.revision, epoch),
    ];
    const ends = await Promise.allSettled(cleanUps);
    return {
      queued: true,
      id,
      isSent: status === "sent",
      cleanupPending: ends.some((end) => end.status === "rejected"),
    };
  }

  return {
    /** Resolves when the message is in the queue. A second call for the same reply joins the first one. */
    async send(reply: StatusReply): Promise<StatusReplyReceipt> {
      const { post, record, attachmentRecord } = reply;
      const key = JSON.stringify([post.id, record.value?.revision, attachmentRecord.revision]);
      const sending = running.get(key) ?? queueReply(reply).finally(() => running.delete(key));
      running.set(key, sending);
      return sending;
    },
  };
}

export type StatusReplySender = ReturnType<typeof createStatusReplySender>;
