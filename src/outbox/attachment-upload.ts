import { messageOf, statusOf } from "../kit/records";
import type { FileRecord } from "../store/kept-file";
import { HeldMessageError } from "./held-message";
import { type ExternalFileMetadata, largeFileKey } from "./large-file-binding";
import type { QueuedMessage } from "./queued-message";
import type { DeviceStore } from "./stored-list";

export interface AttachmentUploads {
  /** Answers the server's name for the file. A repeat with the same `uploadId` doesn't make a second file. */
  upload: (bytes: Blob, file: FileRecord & { uploadId: string }, signal?: AbortSignal) => Promise<string>;
  /** Sends a large file. It is absent in the service worker: a message with such a file waits for the app. */
  uploadExternal?: (file: ExternalFileMetadata, signal?: AbortSignal) => Promise<string>;
}

async function uploadLargeFile(
  owner: string,
  { scope, target, attachmentRevision, revision, blobPath }: QueuedMessage,
  file: ExternalFileMetadata,
  uploadExternal: AttachmentUploads["uploadExternal"],
  signal?: AbortSignal,
): Promise<string> {
  if (blobPath || file.id !== (await largeFileKey(owner, scope, target, attachmentRevision ?? revision)))
    throw new HeldMessageError("Привязка вложения повреждена", 409);
  if (!uploadExternal) throw new HeldMessageError("Большое вложение сохранено. Обновите приложение для отправки.", 415);
  try {
    return await uploadExternal(file, signal);
  } catch (error) {
    // 409: the file itself has changed, so only this message has to wait
    throw statusOf(error) === 409 ? new HeldMessageError(messageOf(error), 409) : error;
  }
}

/**
 * Whether the file has to be uploaded before the message. A large one is always checked, as the server may have dropped
 * it.
 */
export const needsUpload = ({ externalFile, blobPath, media }: QueuedMessage): boolean =>
  externalFile !== undefined || (blobPath !== null && media === null);

/** Uploads the attachment and answers the server's name for it; null for a message without one. */
export async function uploadAttachment(
  store: Pick<DeviceStore, "loadSnapshot">,
  owner: string,
  entry: QueuedMessage,
  { upload, uploadExternal }: AttachmentUploads,
  signal?: AbortSignal,
): Promise<string | null> {
  if (entry.externalFile) return uploadLargeFile(owner, entry, entry.externalFile, uploadExternal, signal);
  if (!needsUpload(entry) || !entry.blobPath || !entry.file) return entry.media;
  const bytes = (await store.loadSnapshot(owner, entry.blobPath))?.value;
  if (!(bytes instanceof Blob) || bytes.size !== entry.file.size)
    throw new HeldMessageError("Вложение очереди недоступно. Отправка сохранена.");
  return upload(bytes, { ...entry.file, uploadId: entry.id }, signal);
}
