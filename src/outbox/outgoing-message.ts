import { cutText } from "../kit/cut-text";
import { isId, uuid } from "../kit/ids";
import { sameData } from "../kit/same-data";
import type { ChatScope } from "../model/chat-address";
import { longestMessage } from "../model/longest-texts";
import { fileRecord, SMALL_ATTACHMENT_BYTES } from "../store/kept-file";
import type { SnapshotGuard } from "../store/offline-store";
import { type ExternalFileMetadata, externalFileMetadata } from "./large-file-binding";
import { blobPathOf, isSameChat, type QueuedMessage } from "./queued-message";

/** Checks a message before it enters the queue, and finds an entry that already has it. */

export interface OutgoingMessage {
  owner: string;
  /** The epoch of the device store that the sender saw; the current one when absent. */
  epoch?: number;
  scope: ChatScope;
  target: string;
  /** The name of the conversation. The chat list may lose the conversation while the message waits. */
  chatName?: string;
  body: string;
  revision: string;
  /** Earlier revisions of this text, of which the device may still have one as the draft. */
  earlier?: readonly string[];
  /** The id of the message, unless the queue knows the revision already; by default `messageId` of the revision. */
  id?: string;
  media?: string | null;
  file?: Blob | null;
  attachmentRevision?: string | null;
  replyTo?: string | null;
  /** A large file, which is uploaded in parts. It excludes `file` and `media`. */
  externalFile?: ExternalFileMetadata | null;
  /** Gives the records of the large file that must be unchanged when the message is written. Called for each try. */
  commitGuards?: () => Promise<readonly SnapshotGuard[]>;
}

export type CheckedMessage = Pick<
  QueuedMessage,
  | "scope"
  | "target"
  | "chatName"
  | "revision"
  | "earlier"
  | "body"
  | "media"
  | "attachmentRevision"
  | "replyTo"
  | "file"
  | "externalFile"
>;

const isText = (value: unknown, most: number): value is string =>
  typeof value === "string" && value.length > 0 && value.length <= most;
const isTextOrNull = (value: unknown, most: number) => value === null || isText(value, most);

/** Checks the message, and fails with a sentence for the user. */
export function checkOutgoing(message: OutgoingMessage): CheckedMessage {
  const {
    scope,
    target,
    chatName,
    revision,
    earlier,
    media = null,
    attachmentRevision = null,
    replyTo = null,
    file = null,
  } = message;
  const isSound =
    (scope === "chat" || scope === "group") &&
    isText(target, 200) &&
    (message.body === "" || isText(message.body, longestMessage)) &&
    isText(revision, 100) &&
    isTextOrNull(media, 100);
  if (!isSound) throw new Error("Не удалось подготовить сообщение");
  if (file && (!(file instanceof Blob) || file.size > SMALL_ATTACHMENT_BYTES))
    throw new Error("Вложение должно быть не больше 15 МБ");
  if (!isTextOrNull(attachmentRevision, 100)) throw new Error("Не удалось подготовить вложение");
  if (replyTo !== null && !isId(replyTo)) throw new Error("Некорректное исходное сообщение ответа");
  const externalFile = message.externalFile && externalFileMetadata(message.externalFile);
  if (externalFile && (file || media)) throw new Error("Выберите один источник вложения");
  // the server replaces half an emoji by another character, and then its message would never count as this one
  const body = cutText(message.body, longestMessage).trim();
  if (!body && !file && !media && !externalFile) throw new Error("Добавьте текст или вложение");
  const checked = { scope, target, chatName, revision, earlier, body, media, attachmentRevision, replyTo };
  if (!externalFile) return { ...checked, file: file && fileRecord(file) };
  const { name, type, size } = externalFile;
  return { ...checked, file: { name, type, size }, externalFile };
}

/** The ids of texts that have none from their draft, by revision. */
const ids = new Map<string, string>();

/**
 * The id under which the text of this revision goes out: the same at every press, also where nothing could be stored of
 * the one before. It is random, because an id that others can foresee may be theirs before the message arrives.
 */
export function messageId(revision: string): string {
  const id = ids.get(revision) ?? uuid();
  ids.set(revision, id);
  return id;
}

export function newEntry({ id, revision, file }: OutgoingMessage, checked: CheckedMessage): QueuedMessage {
  const known = id ?? messageId(revision);
  if (!isId(known)) throw new Error("Не удалось создать номер отправки");
  return {
    id: known,
    ...checked,
    originalMedia: checked.media,
    deliveredMedia: null,
    blobPath: file ? blobPathOf(known) : null,
    status: "pending",
    created: Date.now(),
  };
}

export const messageChanged = () => new Error("Сообщение изменилось. Подготовьте новую отправку.");
export const sourceChanged = () => new Error("Исходное сообщение изменилось. Подготовьте новую отправку.");

/**
 * The entry that already has this revision. It answers every later try, too. A later try with another text or file
 * fails, because that text or file would be lost.
 */
export function existingEntry(entries: readonly QueuedMessage[], message: CheckedMessage): QueuedMessage | undefined {
  const entry = entries.find((other) => isSameChat(other, message) && other.revision === message.revision);
  if (!entry) return undefined;
  if (entry.replyTo !== message.replyTo) throw sourceChanged();
  const isSame =
    entry.body === message.body &&
    entry.originalMedia === message.media &&
    sameData(entry.file, message.file) &&
    sameData(entry.externalFile, message.externalFile);
  const hasOtherFile = message.file !== null && entry.attachmentRevision !== message.attachmentRevision;
  const hasOtherText = entry.status === "sent" && entry.body !== message.body;
  if (hasOtherFile || hasOtherText || (entry.status === "pending" && !isSame)) throw messageChanged();
  return entry;
}
