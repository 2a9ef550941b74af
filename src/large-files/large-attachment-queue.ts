import { unheard } from "../kit/faults";
import {
  type ExternalFileMetadata,
  externalFileMetadata,
  largeFileKey,
  queueReference,
} from "../outbox/large-file-binding";
import type { MessageQueueController } from "../outbox/message-queue-controller";
import type { OutgoingMessage } from "../outbox/outgoing-message";
import type { QueuedMessage } from "../outbox/queued-message";
import type { OfflineIdentity } from "../store/offline-store";
import { openDescribed } from "./kept-large-files";
import { isStillReferenced } from "./large-file-refusal";
import type { Confirmed, EncryptedUploadRepository, MessageCancelled, ResumableUploader } from "./large-files";

export interface LargeAttachmentQueueOptions extends OfflineIdentity {
  repository: EncryptedUploadRepository;
  controller: Pick<MessageQueueController, "queue" | "enqueue" | "cancel" | "flushCancellation">;
  uploader: ResumableUploader;
}

const confirmed: Confirmed = { confirm: true };

/**
 * Connects the message queue with the sealed large files. A message enters the queue only after it holds a reference to
 * its file, and releases the reference when it is cancelled.
 */
export function createLargeAttachmentQueue(options: LargeAttachmentQueueOptions) {
  const { repository, controller, uploader, owner, epoch } = options;
  const uploads = new Map<string, { stopping: AbortController; arrival: Promise<string> }>();
  const releases = new Map<string, Promise<MessageCancelled>>();

  async function upload(file: ExternalFileMetadata, signal: AbortSignal): Promise<string> {
    const described = externalFileMetadata(file);
    const source = await openDescribed(repository, described, "Большое вложение изменилось. Черновик сохранён.");
    return uploader.upload(described.id, source, { signal, verifyPublished: true });
  }

  async function release(entry: QueuedMessage, { id }: ExternalFileMetadata): Promise<MessageCancelled> {
    const { scope, target, attachmentRevision, revision } = entry;
    if (id !== (await largeFileKey(owner, scope, target, attachmentRevision ?? revision)))
      throw new Error("Вложение относится к другой отправке");
    const retained = { cancelled: true, cacheRemoved: false, retainedForReferences: true } as const;
    const { files } = await repository.releaseFile(id, await queueReference(owner, entry));
    // another message with the same file may be just being sent
    if (files[id]?.references.length) return retained;
    const upload = uploads.get(id);
    upload?.stopping.abort(new DOMException("Отмена отправки", "AbortError"));
    await upload?.arrival.catch(unheard);
    try {
      const answer = await uploader.cancel(id, confirmed);
      if ("alreadyPublished" in answer)
        return { cancelled: true, cacheRemoved: false, publishedFileRetained: true, fileId: answer.fileId };
      await repository.cleanupCancelled(id, confirmed);
      return { cancelled: true, cacheRemoved: true };
    } catch (error) {
      if (isStillReferenced(error)) return retained;
      throw error;
    }
  }

  /** Releases the file of a cancelled message. After a failure the next sweep finds the file. */
  async function letGo(entry: QueuedMessage): Promise<MessageCancelled> {
    if (!entry.externalFile) throw new Error("Отправка не найдена. Вложение сохранено.");
    const going = releases.get(entry.id) ?? release(entry, entry.externalFile);
    releases.set(entry.id, going);
    return going.finally(() => releases.delete(entry.id));
  }

  return {
    letGo,

    /** Queues a message whose file is on the device already. `attachmentRevision` names the file. */
    async enqueueCached(message: OutgoingMessage) {
      const { scope, target, attachmentRevision } = message;
      if (message.owner !== owner || (message.epoch ?? epoch) !== epoch) throw new Error("Аккаунт изменился");
      if (message.file || !attachmentRevision) throw new Error("Укажите сохранённое вложение");
      const id = await largeFileKey(owner, scope, target, attachmentRevision);
      const { name, type, size } = await repository.file(id);
      const reference = await queueReference(owner, message);
      await repository.retainFile(id, reference);
      const sha256 = await repository.digest(id);
      return controller.enqueue({
        ...message,
        epoch,
        externalFile: { kind: "resumable-v1", id, name, type, size, sha256 },
        commitGuards: () => repository.queueCommitGuards(id, reference),
      });
    },

    /**
     * Uploads a file and answers the server's name for it. If the server has the file already, this is only checked.
     */
    async uploadExternal(file: ExternalFileMetadata, signal?: AbortSignal): Promise<string> {
      const running = uploads.get(file.id);
      if (running) return running.arrival;
      const stopping = new AbortController();
      const arrival = upload(file, signal ? AbortSignal.any([signal, stopping.signal]) : stopping.signal);
      uploads.set(file.id, { stopping, arrival });
      return arrival.finally(() => uploads.delete(file.id));
    },

    async cancelMessage(entry: QueuedMessage, { confirm }: Confirmed): Promise<MessageCancelled> {
      if (confirm !== true) throw new Error("Подтвердите отмену сообщения и очистку вложения");
      // only an unconfirmed cancellation is sent: a repeated call goes on where the last one was interrupted
      if (!(await controller.queue.cancellationConfirmed(owner, entry, epoch))) {
        await controller.cancel(owner, entry.id, entry);
        await controller.flushCancellation(owner, entry.id);
      }
      return letGo(entry);
    },
  };
}
