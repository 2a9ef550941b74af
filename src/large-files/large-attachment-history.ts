import { unheard } from "../kit/faults";
import { isRecord } from "../kit/records";
import {
  type ExternalFileMetadata,
  externalFileMetadata,
  largeFileKey,
  queueReference,
} from "../outbox/large-file-binding";
import { isSameChat, type QueuedMessage, readProof } from "../outbox/queued-message";
import { ChunkedUploadSource } from "../outbox/upload-source";
import type { OfflineIdentity } from "../store/offline-store";
import { marksPath } from "../worker/offline-message-marks";
import { type KeptLargeFiles, openDescribed } from "./kept-large-files";
import { isStillReferenced, refusal } from "./large-file-refusal";
import { largeFileReply } from "./large-file-reply";
import type { LargeAttachmentHistory, LocalCleanup, LocalEviction } from "./large-files";
import {
  createLargeHistoryRecords,
  historyReference,
  isMessageFile,
  type LargeHistoryMapping,
  type LargeHistoryRecords,
  type LargeHistoryStore,
  type MessageAddress,
  mappingPath,
  messageAt,
} from "./large-history-records";

export interface LargeAttachmentHistoryOptions extends OfflineIdentity {
  store: LargeHistoryStore;
  repository: KeptLargeFiles;
}

const addressOf = ({ scope, target, id }: QueuedMessage): MessageAddress => ({ scope, target, message: id });

type EvictionOptions = LargeAttachmentHistoryOptions & { records: LargeHistoryRecords };

/**
 * Deletes the copy of a sent file from the device. The removal is noted first: from then on the copy isn't read any
 * more, and after a crash the next call goes on. `etag` is that of the note as the caller has seen it.
 */
async function evict(
  { store, repository, records, owner, epoch }: EvictionOptions,
  address: MessageAddress,
  etag: string | null,
): Promise<LocalEviction> {
  const path = mappingPath(address);
  const seen = await records.load(address);
  if (!seen) return { removed: 0, releasedReservedBytes: 0, alreadyRemoved: true };
  if (!seen.mapping.evicting && seen.etag !== etag) throw refusal(409, "Список кэша изменился");
  const claim = (old: unknown) => (isRecord(old) && !old.evicting ? { ...old, evicting: true } : undefined);
  await store.updateSnapshot(owner, path, claim, epoch);

  const { id } = seen.mapping.file;
  const claimed = await records.load(address);
  await repository.releaseFileGuarded(id, historyReference(address.message), [{ path, etag: claimed?.etag ?? null }]);
  const cleanup = await repository
    .cleanupPublishedCache(id, { confirm: true })
    .catch((error: unknown): LocalCleanup & Pick<LocalEviction, "retainedForReferences"> => {
      if (isStillReferenced(error)) return { releasedReservedBytes: 0, retainedForReferences: true };
      throw error;
    });
  await store.removeSnapshot(owner, path, epoch);
  return { removed: 1, ...cleanup, serverFileUnchanged: true };
}

/** Deletes the copy under a lock, because the page and the worker may notice the same deletion. */
const evictLargeCopy: typeof evict = (...call) =>
  navigator.locks.request("quilba-large-eviction", () => evict(...call));

/**
 * Keeps the parts of a sent large file as its copy for reading without a network. The copy is shown under the same
 * rules as every other copy of an attachment.
 */
export function createLargeAttachmentHistory(options: LargeAttachmentHistoryOptions): LargeAttachmentHistory {
  const { store, repository, owner, epoch } = options;
  const records = createLargeHistoryRecords(store, { owner, epoch });

  async function ownFile(entry: QueuedMessage): Promise<ExternalFileMetadata> {
    const { scope, target, revision, attachmentRevision, status } = entry;
    if (status !== "sent") throw refusal(409, "Отправка не подтверждена");
    const file = externalFileMetadata(entry.externalFile);
    if (file.id !== (await largeFileKey(owner, scope, target, attachmentRevision ?? revision)))
      throw refusal(409, "Файл относится к другой отправке");
    return file;
  }

  const openStored = (file: ExternalFileMetadata) => openDescribed(repository, file, "Сохранённый файл изменился");

  async function open(address: MessageAddress): Promise<ChunkedUploadSource | null> {
    const record = await records.load(address);
    if (!record || record.mapping.evicting || (await records.isGone(address))) return null;
    const source = await openStored(record.mapping.file);
    const { size, name, type } = source;
    return new ChunkedUploadSource({
      size,
      name,
      type,
      async readRange(start, end) {
        await records.check();
        if (await records.isGone(address)) throw refusal(409, "Вложение больше недоступно");
        return source.readRange(start, end);
      },
    });
  }

  /** Releases a file that no message shows any more. Its space becomes free, unless something else needs it. */
  async function letGo(id: string, entry: QueuedMessage): Promise<void> {
    await repository.releaseFile(id, historyReference(entry.id));
    // after a failure the next sweep finds the file, since nothing refers to it
    await repository.cleanupPublishedCache(id, { confirm: true }).catch(unheard);
  }

  return {
    async remember(entry) {
      const file = await ownFile(entry);
      const address = addressOf(entry);
      // the note exists already, and the copy may even be in removal
      if (await records.load(address)) return true;
      const job = await repository.load(owner, file.id);
      if (job?.state !== "complete" || job.fileId !== entry.deliveredMedia) return false;
      if (job.localFileRemoved) return true;
      // the marks are a guard: a deletion of the message either comes later and finds this note, or prevents it
      const path = marksPath({ owner, epoch, ...address });
      const marks = { path, etag: (await store.loadSnapshot(owner, path))?.etag ?? null };
      if (await records.isGone(address)) return false;
      await openStored(file);
      await repository.retainFile(file.id, historyReference(entry.id));
      const guards = await repository.queueCommitGuards(file.id, historyReference(entry.id));
      const mapping: LargeHistoryMapping = { version: 1, owner, ...address, media: job.fileId, file };
      const write = (old: unknown) => (old ? undefined : mapping);
      const note = await store.updateSnapshotGuarded(owner, mappingPath(address), write, [...guards, marks], epoch);
      return note !== null;
    },

    source: async (scope, target, message) => open({ scope, target, message }),

    async response(url, { range } = {}) {
      const fields = url.searchParams;
      if (!isMessageFile(url)) return null;
      const source = await open(messageAt(fields));
      return source && largeFileReply(source, { range, download: fields.get("download") === "1" });
    },

    evictLocal: async (scope, target, message, etag, { confirm }) => {
      if (confirm !== true) throw refusal(409, "Подтвердите очистку локальной копии");
      return evictLargeCopy({ store, repository, records, owner, epoch }, { scope, target, message }, etag);
    },

    async removeUnseen() {
      for (const address of await records.list()) {
        const note = await records.load(address);
        if (note && (note.mapping.evicting || (await records.isGone(address))))
          await evictLargeCopy({ store, repository, records, owner, epoch }, address, note.etag);
      }
    },

    async releaseQueueReference(entry, proofPath) {
      const file = await ownFile(entry);
      const record = await store.loadSnapshot(owner, proofPath);
      const proof = readProof(record?.value);
      const isProven = proof?.status === "sent" && proof.id === entry.id && proof.revision === entry.revision;
      if (!record || !isProven || !isSameChat(proof, entry)) return false;
      const reference = await queueReference(owner, entry);
      await repository.releaseFileGuarded(file.id, reference, [{ path: proofPath, etag: record.etag }]);
      if (!(await records.load(addressOf(entry)))) await letGo(file.id, entry);
      return true;
    },
  };
}
