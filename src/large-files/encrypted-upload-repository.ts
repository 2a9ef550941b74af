import { largestFile } from "../model/largest-files";
import * as offlineStore from "../store/offline-store";
import { isFileId } from "./file-slots";
import { checkOwn, createKeptLargeFiles } from "./kept-large-files";
import { isCount, largestPart, smallestPart } from "./large-file-parts";
import { createLargeFileRecords, type LargeFileDevice } from "./large-file-records";
import { refusal } from "./large-file-refusal";
import { createLargeFileWriting } from "./large-file-writing";
import type { EncryptedUploadRepository, UploadJob } from "./large-files";
import {
  askCancellation,
  askDiscard,
  endDiscard,
  keepDiscarded,
  type LargeFileStep,
  renewPartial,
  renewPublished,
  replaceJob,
  reserve,
} from "./upload-job";

/**
 * Keeps the large files of one account on this device. Only this module decides when a file may be read, sent,
 * cancelled or deleted, so that neither a second window nor a crash can lose a file that is needed, or leave one that
 * was given up.
 */

export interface UploadRepositoryOptions {
  store?: LargeFileDevice;
  owner: string;
  epoch: number;
  /** The limit for one file, and for all files together. */
  maxBytes?: number;
  partBytes?: number;
  now?: () => number;
  locks?: Pick<LockManager, "request">;
}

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
  if (!isBound || !isCount(maxBytes, 1, Number.MAX_SAFE_INTEGER) || !isCount(partBytes, smallestPart, largestPart))
    throw new Error("Invalid upload repository");
  const records = createLargeFileRecords(store, { owner, epoch });
  const { write } = createLargeFileWriting(store, records, partBytes);
  const kept = createKeptLargeFiles({ store, owner, epoch, now });

  /** Changes the upload job of a file of this account. */
  async function move(account: string, id: string, step: LargeFileStep): Promise<UploadJob> {
    checkOwn(owner, account, id);
    const { job } = await records.changeFile(id, step);
    if (!job) throw refusal(409, "Не удалось сохранить состояние вложения");
    return job;
  }

  return {
    ...kept,

    async saveFile(id, file, options = {}) {
      const isFitting =
        file instanceof File && file.name !== "" && isCount(file.size, 1, Math.min(maxBytes, largestFile));
      if (!isFileId(id) || !isFitting) throw refusal(413, "Файл не помещается в локальный черновик");
      // two windows would mix the parts of two files
      await locks.request(`quilba-large-file-${id}`, async () => {
        const { slot } = await records.changeFile(id, reserve(file.size, maxBytes, now()));
        if (slot) await write(id, slot.generation, file, options);
      });
      return kept.file(id);
    },

    async renewExpiredPartial(account, id, expected, requestId) {
      checkOwn(owner, account, id, expected, requestId);
      return move(account, id, renewPartial(expected, requestId));
    },

    async renewExpiredPublished(account, id, fileId, requestId) {
      checkOwn(owner, account, id, requestId);
      return move(account, id, renewPublished(fileId, requestId));
    },

    requestDiscard: async (account, id) => move(account, id, askDiscard),
    confirmRetainedDiscard: async (account, id, fileId) => move(account, id, keepDiscarded(fileId)),
    confirmDiscard: async (account, id, fileId) => move(account, id, endDiscard(fileId)),
    requestCancellation: async (account, id) => move(account, id, askCancellation(owner)),

    async save(account, id, job) {
      checkOwn(owner, account, id);
      if (job.owner !== owner) throw refusal(403, "Чужая запись загрузки");
      return records.changeJob(id, (stored) => replaceJob(stored, job));
    },
  };
}
