/*
 * Opens, retains, releases and cleans up the large files that one account has on the device.
 * Records hold the index and the jobs, parts hold the contents, and both work under the same owner
 * and epoch. A reference in the index keeps a file from being given up, so it has to be retained
 * before guards for a queue commit are requested. A clean-up goes through a fixed order: claim the
 * slot, remove the parts, drop the slot.
 */
import { type ExternalFileMetadata, fileIndexPath } from "../outbox/large-file-binding";
import type { ChunkedUploadSource } from "../outbox/upload-source";
import type { OfflineIdentity } from "../store/offline-store";
import { isFileId, isReference, readFileIndex, withoutReference, withReference } from "./file-slots";
import { createLargeFileParts } from "./large-file-parts";
import { createLargeFileRecords, type LargeFileDevice } from "./large-file-records";
import { refusal } from "./large-file-refusal";
import type { Confirmed, EncryptedUploadRepository, LocalCleanup } from "./large-files";
import { type CleanedState, claimCleanup, endCleanup } from "./upload-job";

export interface KeptLargeFilesOptions extends OfflineIdentity {
  store: LargeFileDevice;
  /**
   * Gives the time that a slot gets when a reference is added to it.
   */
  now?: () => number;
}

/** The operations for files that are complete on the device. */
export type KeptLargeFiles = Pick<
  EncryptedUploadRepository,
  | "file"
  | "digest"
  | "slots"
  | "queueCommitGuards"
  | "retainFile"
  | "releaseFile"
  | "releaseFileGuarded"
  | "cleanupCancelled"
  | "cleanupPublishedCache"
  | "load"
>;

function checkId(id: string, text = "Неверная запись файла"): void {
  if (!isFileId(id)) throw refusal(400, text);
}

function checkReference(id: string, reference: string): void {
  if (!isFileId(id) || !isReference(reference)) throw refusal(400, "Неверная ссылка на вложение");
}

/**
 * Ids of requests are checked here as well as those of files. Without ids only the account is
 * compared.
 */
export function checkOwn(owner: string, account: string, ...ids: string[]): void {
  if (account !== owner || !ids.every(isFileId)) throw refusal(403, "Чужая запись загрузки");
}

/** Opens the file with this description. Fails with the given sentence when the device has another file there. */
export async function openDescribed(
  repository: Pick<KeptLargeFiles, "file" | "digest">,
  { id, size, name, type, sha256 }: ExternalFileMetadata,
  text: string,
): Promise<ChunkedUploadSource> {
  const source = await repository.file(id);
  const isSame = source.size === size && source.name === name && source.type === type;
  // The digest is looked up only when size, name and type agree. It is the one recorded with the
  // file, so no contents are read for it.
  if (!isSame || (await repository.digest(id)) !== sha256) throw refusal(409, text);
  return source;
}

/**
 * The part of the repository that the service worker uses, too. It stores no new files, so it needs no hash library.
 */
export function createKeptLargeFiles({ store, owner, epoch, now = Date.now }: KeptLargeFilesOptions): KeptLargeFiles {
  const records = createLargeFileRecords(store, { owner, epoch });
  const parts = createLargeFileParts(store, records);

  async function cleanUp(id: string, state: CleanedState, { confirm }: Confirmed): Promise<LocalCleanup> {
    if (confirm !== true) throw refusal(400, "Подтвердите очистку локального вложения");
    checkId(id);
    const { slot } = await records.changeFile(id, claimCleanup(state));
    // No slot means that an earlier clean-up came to its end, so repeating it is no error and
    // frees nothing.
    if (!slot) return { releasedReservedBytes: 0, alreadyRemoved: true };
    // The claim comes first, so that no new reference can be added while parts disappear. The slot
    // goes last, so that a clean-up that breaks off here can be repeated and still knows the size.
    await parts.remove(id, slot);
    await records.changeFile(id, endCleanup(state, slot.generation));
    return { releasedReservedBytes: slot.size };
  }

  return {
    async file(id) {
      checkId(id);
      return parts.open(id);
    },

    async digest(id) {
      checkId(id);
      return (await parts.ready(id)).sha256;
    },

    slots: async () => (await records.index()).files,

    async queueCommitGuards(id, reference = `queue:${id}`) {
      checkId(id);
      const { generation } = await parts.ready(id, "Файл ещё не сохранён");
      // The fence is asked for the generation that was just found ready, not for whatever the id
      // may hold by now.
      const { slot, guards } = await records.fence(id, generation, "writing");
      // Without this reference nothing would keep the file for the queued message, so no guards
      // are given out.
      if (!slot.references.includes(reference)) throw refusal(409, "Сначала сохраните ссылку очереди");
      return guards;
    },

    async retainFile(id, reference) {
      checkReference(id, reference);
      // A reference that is already there changes nothing. A file that is missing or being given
      // up is refused with 410.
      return records.changeIndex((index) => withReference(index, id, reference, now()));
    },

    async releaseFile(id, reference) {
      checkReference(id, reference);
      // Releasing a reference that isn't there changes nothing, so a release can be repeated.
      return records.changeIndex((index) => withoutReference(index, id, reference));
    },

    async releaseFileGuarded(id, reference, guards) {
      checkReference(id, reference);
      const release = (old: unknown) => {
        const index = readFileIndex(old);
        // With nothing to release, the index is written back as it is. The guards are then still
        // checked, and null keeps its one meaning below.
        return withoutReference(index, id, reference) ?? index;
      };
      const stored = await store.updateSnapshotGuarded(owner, fileIndexPath, release, guards, epoch);
      // Runs before null is taken for a changed archive, so that a failure found here is reported
      // first.
      await records.check();
      if (stored === null) throw refusal(409, "Архив изменился. Повторите удаление");
      return readFileIndex(stored);
    },

    cleanupCancelled: async (id, options) => cleanUp(id, "cancelled", options),
    cleanupPublishedCache: async (id, options) => cleanUp(id, "complete", options),

    async load(account, id) {
      checkOwn(owner, account, id);
      return records.job(id);
    },
  };
}
