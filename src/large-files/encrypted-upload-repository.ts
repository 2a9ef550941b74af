import * as offlineStore from "../store/offline-store";
import { fileIndexPath, isFileId, isReference, readFileIndex, withoutReference, withReference } from "./file-slots";
import { createLargeFileParts, largestPart, smallestPart } from "./large-file-parts";
import { createLargeFileRecords, type LargeFileDevice } from "./large-file-records";
import { refusal } from "./large-file-refusal";
import type { Confirmed, EncryptedUploadRepository, LocalCleanup, UploadJob } from "./large-files";
import {
  askCancellation,
  askDiscard,
  type CleanedState,
  claimCleanup,
  endCleanup,
  endDiscard,
  keepDiscarded,
  type LargeFileStep,
  renewPartial,
  renewPublished,
  replaceJob,
  reserve,
} from "./upload-job";

/**
 * The large files of one account on this device. It alone decides when one may be read, sent, cancelled or deleted, so
 * that no window and no crash loses a file that something needs, or keeps one that was given up.
 */

export interface UploadRepositoryOptions {
  store?: LargeFileDevice;
  owner: string;
  epoch: number;
  /** For one file, and for all together. */
  maxBytes?: number;
  partBytes?: number;
  now?: () => number;
  locks?: Pick<LockManager, "request">;
}

const largestFile = 512 * 1024 * 1024;

const isWithin = (value: number, least: number, most: number) =>
  Number.isSafeInteger(value) && value >= least && value <= most;

export function createEncryptedUploadRepository({
  store = offlineStore,
  owner,
  epoch,
  maxBytes = largestFile,
  partBytes = largestPart,
  now = Date.now,
  locks = navigator.locks,
}: UploadRepositoryOptions): EncryptedUploadRepository {
  const isBound = owner !== "" && !owner.startsWith("$") && Number.isSafeInteger(epoch);
  if (!isBound || !isWithin(maxBytes, 1, Number.MAX_SAFE_INTEGER) || !isWithin(partBytes, smallestPart, largestPart))
    throw new Error("Invalid upload repository");
  const records = createLargeFileRecords(store, { owner, epoch });
  const parts = createLargeFileParts(store, records, partBytes);

  function checkId(id: string, text: string): void {
    if (!isFileId(id)) throw refusal(400, text);
  }

  function checkReference(id: string, reference: string): void {
    if (!isFileId(id) || !isReference(reference)) throw refusal(400, "Неверная ссылка на вложение");
  }

  function checkOwn(account: string, id: string, ...requests: string[]): void {
    if (account !== owner || ![id, ...requests].every(isFileId)) throw refusal(403, "Чужая запись загрузки");
  }

  /** One step of the upload of an own file. */
  async function move(account: string, id: string, step: LargeFileStep): Promise<UploadJob> {
    checkOwn(account, id);
    const { job } = await records.changeFile(id, step);
    if (!job) throw refusal(409, "Не удалось сохранить состояние вложения");
    return job;
  }

  async function cleanUp(id: string, state: CleanedState, { confirm }: Confirmed): Promise<LocalCleanup> {
    if (confirm !== true) throw refusal(400, "Подтвердите очистку локального вложения");
    checkId(id, "Неверная запись файла");
    const { slot } = await records.changeFile(id, claimCleanup(state));
    if (!slot) return { releasedReservedBytes: 0, alreadyRemoved: true };
    await parts.remove(id, slot);
    await records.changeFile(id, endCleanup(state, slot.generation));
    return { releasedReservedBytes: slot.size };
  }

  return {
    async saveFile(id, file, options = {}) {
      const isFitting =
        file instanceof File && file.name !== "" && isWithin(file.size, 1, Math.min(maxBytes, largestFile));
      if (!isFileId(id) || !isFitting) throw refusal(413, "Файл не помещается в локальный черновик");
      // two windows would mix the parts of two files
      await locks.request(`quilba-large-file-${id}`, async () => {
        const { slot } = await records.changeFile(id, reserve(file.size, maxBytes, now()));
        if (slot) await parts.write(id, slot.generation, file, options);
      });
      return parts.open(id);
    },

    async file(id) {
      checkId(id, "Неверная запись файла");
      return parts.open(id);
    },

    async digest(id) {
      checkId(id, "Неверная запись файла");
      return (await parts.ready(id)).sha256;
    },

    slots: async () => (await records.index()).files,

    async queueCommitGuards(id, reference = `queue:${id}`) {
      checkId(id, "Неверная запись файла");
      const { generation } = await parts.ready(id, "Файл ещё не сохранён");
      const { slot, guards } = await records.fence(id, generation, "writing");
      if (!slot.references.includes(reference)) throw refusal(409, "Сначала сохраните ссылку очереди");
      return guards;
    },

    async retainFile(id, reference) {
      checkReference(id, reference);
      return records.changeIndex((index) => withReference(index, id, reference, now()));
    },

    async releaseFile(id, reference) {
      checkReference(id, reference);
      return records.changeIndex((index) => withoutReference(index, id, reference));
    },

    async releaseFileGuarded(id, reference, guards) {
      checkReference(id, reference);
      const release = (old: unknown) => {
        const index = readFileIndex(old);
        return withoutReference(index, id, reference) ?? index;
      };
      const stored = await store.updateSnapshotGuarded(owner, fileIndexPath, release, guards, epoch);
      await records.check();
      if (stored === null) throw refusal(409, "Архив изменился. Повторите удаление");
      return readFileIndex(stored);
    },

    cleanupCancelled: async (id, options) => cleanUp(id, "cancelled", options),
    cleanupPublishedCache: async (id, options) => cleanUp(id, "complete", options),

    async renewExpiredPartial(account, id, expected, requestId) {
      checkOwn(account, id, expected, requestId);
      return move(account, id, renewPartial(expected, requestId));
    },

    async renewExpiredPublished(account, id, fileId, requestId) {
      checkOwn(account, id, requestId);
      return move(account, id, renewPublished(fileId, requestId));
    },

    requestDiscard: async (account, id) => move(account, id, askDiscard),
    confirmRetainedDiscard: async (account, id, fileId) => move(account, id, keepDiscarded(fileId)),
    confirmDiscard: async (account, id, fileId) => move(account, id, endDiscard(fileId)),
    requestCancellation: async (account, id) => move(account, id, askCancellation(owner)),

    async load(account, id) {
      checkOwn(account, id);
      return records.job(id);
    },

    async save(account, id, job) {
      checkOwn(account, id);
      if (job.owner !== owner) throw refusal(403, "Чужая запись загрузки");
      return records.changeJob(id, (stored) => replaceJob(stored, job));
    },
  };
}
