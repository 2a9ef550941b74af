import { unheard } from "../kit/faults";
import { isRecord, statusOf } from "../kit/records";
import { queueReference } from "../outbox/large-file-binding";
import type { MessageQueueController } from "../outbox/message-queue-controller";
import { type QueuedMessage, queuePath } from "../outbox/queued-message";
import { loadAll, needIdentity } from "../store/device-record";
import type { OfflineIdentity, OfflineStore } from "../store/offline-store";
import { createEncryptedUploadRepository } from "./encrypted-upload-repository";
import { createLargeAttachmentDraft } from "./large-attachment-draft";
import { createLargeAttachmentHistory } from "./large-attachment-history";
import { createLargeAttachmentQueue } from "./large-attachment-queue";
import { draftReference, readLargeDrafts } from "./large-draft-record";
import { type LargeFileHolders, sweepLargeFiles } from "./large-file-sweep";
import type { EncryptedUploadRepository, LargeAttachmentService } from "./large-files";
import { createLargeHistoryRecords, historyReference } from "./large-history-records";
import { createResumableUploader, type ResumableUploaderOptions } from "./resumable-upload";

export interface LargeAttachmentServiceOptions
  extends OfflineIdentity,
    Pick<ResumableUploaderOptions, "currentOwner" | "fetcher" | "onProgress"> {
  store: OfflineStore;
  controller: MessageQueueController;
}

/** Lists the references that are still needed: those of queued messages, of drafts and of sent messages. */
function createHolders(store: OfflineStore, { owner, epoch }: OfflineIdentity): LargeFileHolders {
  /** Fails when the account has changed: its lists then read as empty, and all files would seem unneeded. */
  const certain = (read: () => Promise<string[]>) => async () => {
    const references = await read();
    await needIdentity(store, { owner, epoch });
    return references;
  };
  return {
    "queue:": certain(async () => {
      const [record] = await loadAll(store, owner, queuePath);
      // the raw entries count, since another release may have written some that this one can't read
      const entries: unknown[] = isRecord(record) && Array.isArray(record.entries) ? record.entries : [];
      const large = entries.filter(isRecord).filter(({ externalFile }) => externalFile);
      return Promise.all(large.map((entry) => queueReference(owner, entry as unknown as QueuedMessage)));
    }),
    "draft:": certain(async () => {
      const records = await loadAll(store, owner, "large-attachment-draft/");
      return records.flatMap((record) => readLargeDrafts(record).items.map(({ file }) => draftReference(file.id)));
    }),
    "history:": certain(async () => {
      const messages = await createLargeHistoryRecords(store, { owner, epoch }).list();
      return messages.map(({ message }) => historyReference(message));
    }),
  };
}

/** Puts the modules of large files together for one account. */
export function createLargeAttachmentService(options: LargeAttachmentServiceOptions): LargeAttachmentService {
  const { store, owner, epoch, controller } = options;
  const identity = { owner, epoch };
  const confirmed = { confirm: true } as const;
  const repository = createEncryptedUploadRepository({ store, ...identity });
  const uploader = createResumableUploader({ ...options, ...repository });
  const history = createLargeAttachmentHistory({ store, repository, ...identity });
  const sweep = async () => {
    await history.removeUnseen().catch(unheard);
    const holders = createHolders(store, identity);
    await sweepLargeFiles({ owner, repository, uploader, holders }).catch(unheard);
  };

  let swept = sweep();

  /** Stores a file. When there is no space, it first deletes files that a killed page has left behind. */
  const saveFile: EncryptedUploadRepository["saveFile"] = async (...call) => {
    try {
      return await repository.saveFile(...call);
    } catch (error) {
      if (statusOf(error) !== 507) throw error;
      // a running sweep frees its space only at its end, so this one waits for it
      swept = swept.then(sweep);
      await swept;
      return repository.saveFile(...call);
    }
  };
  const draft = createLargeAttachmentDraft({
    store,
    repository: { ...repository, saveFile },
    ...identity,
    cancelUpload: (id) => uploader.cancel(id, confirmed),
    discardUpload: (id) => uploader.discard(id, confirmed),
  });
  const queue = createLargeAttachmentQueue({ repository, controller, uploader, ...identity });
  return {
    ...identity,
    repository,
    uploader,
    draft,
    history,
    ...queue,
  };
}
