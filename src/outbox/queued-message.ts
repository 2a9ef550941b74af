import { isId } from "../kit/ids";
import { isRecord } from "../kit/records";
import { textDigest } from "../kit/text-digest";
import type { ChatAddress, ChatScope } from "../model/chat-address";
import type { FileRecord } from "../store/kept-file";
import { type ExternalFileMetadata, isExternalFile } from "./large-file-binding";

/** The stored form of outgoing messages, and the paths of their records. */

export type QueueStatus = "pending" | "cancel_requested" | "cancelled" | "sent";

export interface QueuedMessage {
  /** The id, made once. Upload, send and cancellation carry it, so that the server recognises a repeat. */
  id: string;
  scope: ChatScope;
  target: string;
  /** The name of the conversation when the message was written. */
  chatName?: string;
  body: string;
  /** The revision of the draft that became this message. A conversation sends each revision once. */
  revision: string;
  /** Revisions that came before it: a killed page may have left one of them as the draft. */
  earlier?: readonly string[];
  /** The server's name for the attachment, once it is uploaded. */
  media: string | null;
  /** The value of `media` when the message was queued. */
  originalMedia: string | null;
  /** The value of `media` when the server accepted the message. */
  deliveredMedia: string | null;
  attachmentRevision: string | null;
  replyTo: string | null;
  file: FileRecord | null;
  /** The path of the attachment's bytes on the device. */
  blobPath: string | null;
  externalFile?: ExternalFileMetadata;
  status: QueueStatus;
  /** When the server confirmed the message, in ms. */
  sentAt?: number;
  /** Set for a send that was taken over from an earlier version. */
  legacy?: true;
  created: number;
}

/** The proof that remains when a message has left the queue, so that its revision is never sent again. */
export interface MessageReceiptProof {
  id: string;
  status: "sent" | "cancelled";
  scope: ChatScope;
  target: string;
  revision: string;
  created: number;
  replyTo: string | null;
  /** The digest of the text, to notice another text under the same revision. The first proofs had none. */
  bodyDigest?: string;
}

export const queueLimit = 500;

export const queuePath = "pending-send/message-queue";
export const blobPathOf = (id: string): string => `pending-send/message-file/${id}`;

export async function receiptPath(owner: string, { scope, target, revision }: ChatAddress & { revision: string }) {
  return `pending-send/message-receipt/${await textDigest(JSON.stringify([owner, scope, target, revision]))}`;
}

/** Whether the server still has to get this message or its cancellation. */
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
  earlier: (value) => value === undefined || Array.isArray(value),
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

/**
 * Reads an entry of the stored list. Fields of other releases are kept, since page and worker may be of different ones.
 */
export function readEntry(value: unknown): QueuedMessage | null {
  // the first entries had no reply target
  const entry = isRecord(value) && value.replyTo === undefined ? { ...value, replyTo: null } : value;
  return isEntry(entry) ? entry : null;
}

export function readProof(value: unknown): MessageReceiptProof | null {
  const isProof = isRecord(value) && (value.status === "sent" || value.status === "cancelled");
  return isProof && typeof value.id === "string" ? (value as unknown as MessageReceiptProof) : null;
}
