import { isId } from "../kit/ids";
import { isRecord } from "../kit/records";
import { textDigest } from "../kit/text-digest";
import type { ChatAddress, ChatScope } from "../model/chat-address";
import type { FileRecord } from "../store/kept-file";
import { type ExternalFileMetadata, isExternalFile } from "./large-file-binding";

/** What the device keeps of outgoing messages, and where. */

export type QueueStatus = "pending" | "cancel_requested" | "cancelled" | "sent";

export interface QueuedMessage {
  /** Made once, with the entry. Upload, send and cancellation carry it: the server knows a repeat by it. */
  id: string;
  scope: ChatScope;
  target: string;
  /** The conversation as the chat list named it when the message was written. */
  chatName?: string;
  body: string;
  /** The draft that this message was written as: a conversation sends each revision once. */
  revision: string;
  /** What the server calls the attachment, once it has it. */
  media: string | null;
  /** `media` as the message was queued with it. */
  originalMedia: string | null;
  /** `media` as the server accepted the message with it. */
  deliveredMedia: string | null;
  attachmentRevision: string | null;
  replyTo: string | null;
  file: FileRecord | null;
  /** Where the bytes of the attachment are. */
  blobPath: string | null;
  externalFile?: ExternalFileMetadata;
  status: QueueStatus;
  /** When the server's word came that it has the message, in ms. */
  sentAt?: number;
  /** Taken over from the single send per conversation that earlier versions kept. */
  legacy?: true;
  created: number;
}

/** What remains of a message that has left the queue: its revision is never sent again. */
export interface MessageReceiptProof {
  id: string;
  status: "sent" | "cancelled";
  scope: ChatScope;
  target: string;
  revision: string;
  created: number;
  replyTo: string | null;
  /** Tells another text under the same revision; the first proofs had none. */
  bodyDigest?: string;
}

export const queueLimit = 500;

export const queuePath = "pending-send/message-queue";
export const blobPathOf = (id: string): string => `pending-send/message-file/${id}`;

export async function receiptPath(owner: string, { scope, target, revision }: ChatAddress & { revision: string }) {
  return `pending-send/message-receipt/${await textDigest(JSON.stringify([owner, scope, target, revision]))}`;
}

/** The server still has to hear of it. */
export const isWaiting = ({ status }: Pick<QueuedMessage, "status">): boolean =>
  status === "pending" || status === "cancel_requested";

export const isSameChat = (one: ChatAddress, other: ChatAddress): boolean =>
  one.scope === other.scope && one.target === other.target;

const isText = (value: unknown): boolean => typeof value === "string";
const isTextOrNull = (value: unknown): boolean => value === null || isText(value);
const isOneOf =
  (...values: unknown[]) =>
  (value: unknown): boolean =>
    values.includes(value);
const isFileOrNull = (value: unknown): boolean =>
  value === null || (isRecord(value) && isText(value.name) && isText(value.type) && typeof value.size === "number");

const checks: { [Name in keyof QueuedMessage]-?: (value: unknown) => boolean } = {
  id: isId,
  scope: isOneOf("chat", "group"),
  target: isText,
  chatName: (value) => value === undefined || isText(value),
  body: isText,
  revision: isText,
  media: isTextOrNull,
  originalMedia: isTextOrNull,
  deliveredMedia: isTextOrNull,
  attachmentRevision: isTextOrNull,
  replyTo: isTextOrNull,
  file: isFileOrNull,
  blobPath: isTextOrNull,
  externalFile: (value) => value === undefined || isExternalFile(value),
  status: isOneOf("pending", "cancel_requested", "cancelled", "sent"),
  sentAt: (value) => value === undefined || Number.isFinite(value),
  legacy: isOneOf(undefined, true),
  created: Number.isFinite,
};

const fields = Object.entries(checks);

const isEntry = (value: unknown): value is QueuedMessage =>
  isRecord(value) && fields.every(([name, isSound]) => isSound(value[name]));

/** An entry of the stored list. Fields that only another release knows stay with it: page and worker share the list. */
export function readEntry(value: unknown): QueuedMessage | null {
  // the first entries had no reply target
  const entry = isRecord(value) && value.replyTo === undefined ? { ...value, replyTo: null } : value;
  return isEntry(entry) ? entry : null;
}

export function readProof(value: unknown): MessageReceiptProof | null {
  const isProof = isRecord(value) && (value.status === "sent" || value.status === "cancelled");
  return isProof && typeof value.id === "string" ? (value as unknown as MessageReceiptProof) : null;
}
