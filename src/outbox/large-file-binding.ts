import { isRecord } from "../kit/records";
import { textDigest } from "../kit/text-digest";
import type { ChatAddress, ChatScope } from "../model/chat-address";
import { largestFile } from "../model/largest-files";

/**
 * The key of a large file, made from its account, conversation and draft, and the record that stands for it in a
 * message.
 */

export interface ExternalFileMetadata {
  kind: "resumable-v1";
  id: string;
  name: string;
  type: string;
  size: number;
  sha256: string;
}

const isText = (value: unknown, least: number, most: number): value is string =>
  typeof value === "string" && value.length >= least && value.length <= most;

/** The id of a large file. Every window computes the same one. */
export async function largeFileKey(owner: string, scope: ChatScope, target: string, revision: string): Promise<string> {
  const isBound = isText(owner, 1, 200) && isText(target, 1, 200) && isText(revision, 1, 100);
  if (!isBound || (scope !== "chat" && scope !== "group")) throw new Error("Неверная привязка вложения");
  return `large-${await textDigest(JSON.stringify([owner, scope, target, revision]))}`;
}

/** Where the device notes who needs which large file, and how far the upload of one is. */
export const fileIndexPath = "resumable-files/index-v1";
export const jobPath = (id: string): string => `resumable-files/${id}/job`;

/** The reference by which the queue holds the file of a message. Each message has its own, even with the same file. */
export const queueReference = async (
  owner: string,
  { scope, target, revision }: ChatAddress & { revision: string },
): Promise<string> => `queue:${await largeFileKey(owner, scope, target, revision)}`;

export const isExternalFile = (value: unknown): value is ExternalFileMetadata =>
  isRecord(value) &&
  value.kind === "resumable-v1" &&
  isText(value.id, 70, 70) &&
  /^large-[a-f0-9]{64}$/.test(value.id) &&
  isText(value.name, 1, 300) &&
  isText(value.type, 0, 150) &&
  Number.isSafeInteger(value.size) &&
  Number(value.size) >= 1 &&
  Number(value.size) <= largestFile &&
  isText(value.sha256, 64, 64) &&
  /^[a-f0-9]{64}$/.test(value.sha256);

/** A copy with these six fields in this order: it is compared as text. */
export function externalFileMetadata(value: unknown): ExternalFileMetadata {
  if (!isExternalFile(value)) throw new Error("Не удалось проверить большое вложение");
  const { kind, id, name, type, size, sha256 } = value;
  return { kind, id, name, type, size, sha256 };
}
