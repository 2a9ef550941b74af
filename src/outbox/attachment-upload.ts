import { messageOf, statusOf } from "../kit/records";
import type { FileRecord } from "../store/kept-file";
import { HeldMessageError } from "./held-message";
import { type ExternalFileMetadata, largeFileKey } from "./large-file-binding";
import type { QueuedMessage } from "./queued-message";
import type { DeviceStore } from "./stored-list";

export interface AttachmentUploads {
  /** Resolves to what the server calls the file; a repeat with the same id is the same file. */
  upload: (bytes: Blob, file: FileRecord & { uploadId: string }, signal?: AbortSignal) => Promise<string>;
  /** Absent where large files can't be sent, as in the service worker: such a message waits for the app. */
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
    // the file itself has changed
    throw statusOf(error) === 409 ? new HeldMessageError(messageOf(error), 409) : error;
  }
}

/** A large file is asked for every time: the server may have dropped an unfinished one. */
export const needsUpload = ({ externalFile, blobPath, media }: QueuedMessage): boolean =>
  externalFile !== undefined || (blobPath !== null && media === null);

/** Brings the attachment to the server. Answers what the server calls it; null for a message without one. */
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
