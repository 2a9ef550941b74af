import { fileIndexPath, jobPath } from "../outbox/large-file-binding";
import { changeRecord, isCurrentIdentity } from "../store/device-record";
import { insistGuarded } from "../store/guarded-write";
import type { OfflineIdentity, OfflineStore, SnapshotGuard } from "../store/offline-store";
import { isLeaving, readFileIndex, withSlot } from "./file-slots";
import { refusal } from "./large-file-refusal";
import type { FileSlot, ResumableFileIndex, UploadJob } from "./large-files";
import { checkWanted, type LargeFileState, type LargeFileStep, readUploadJob } from "./upload-job";

/**
 * Reads and changes the records that all windows share: the index, and the upload job of each file. Other records of a
 * file are written only while these two are unchanged, so that nothing is written after the file was given up.
 */

export type LargeFileDevice = Pick<
  OfflineStore,
  | "offlineIdentity"
  | "loadSnapshots"
  | "updateSnapshot"
  | "updateSnapshotPair"
  | "updateSnapshotGuarded"
  | "saveBlobSnapshotGuarded"
  | "removeSnapshotGuarded"
>;

/** The purpose for which a file is needed. */
export type Purpose = "reading" | "writing" | "deleting";

export interface Fence {
  slot: FileSlot;
  guards: [SnapshotGuard, SnapshotGuard];
  /** The values of the other requested records, read in the same transaction. */
  beside: unknown[];
}

function checkDeleting(slot: FileSlot, job: UploadJob | null): void {
  const isClaimed = job?.state === "cancelled" || (job?.state === "complete" && job.cacheCleanup === "deleting");
  if (!isClaimed || slot.references.length) throw refusal(409, "Состояние очистки изменилось");
}

export type LargeFileRecords = ReturnType<typeof createLargeFileRecords>;

export function createLargeFileRecords(store: LargeFileDevice, identity: OfflineIdentity) {
  const { owner, epoch } = identity;

  const accountChanged = () => refusal(409, "Аккаунт изменился. Черновик сохранён.");

  async function check(): Promise<void> {
    if (!(await isCurrentIdentity(store, identity))) throw accountChanged();
  }

  /** Reads the records in one transaction. */
  async function load(...paths: string[]) {
    const { epoch: now, records } = await store.loadSnapshots(owner, paths);
    if (!records || now !== epoch) throw accountChanged();
    return records;
  }

  function readOwnJob(value: unknown): UploadJob | null {
    const job = readUploadJob(value);
    if (job && job.owner !== owner) throw refusal(403, "Чужая запись загрузки");
    return job;
  }

  /** Fails when the file may no longer be used for this purpose. The returned guards hold as long as it may. */
  async function fence(id: string, generation: string, purpose: Purpose, ...others: string[]): Promise<Fence> {
    const paths = [fileIndexPath, jobPath(id)] as const;
    const [index, stored, ...beside] = await load(...paths, ...others);
    const slot = readFileIndex(index?.value).files[id];
    const job = readOwnJob(stored?.value);
    const isThere = purpose === "deleting" ? slot?.state === "deleting" : !isLeaving(slot);
    if (slot?.generation !== generation || !isThere) throw refusal(410, "Локальное вложение удаляется или удалено");
    if (purpose === "deleting") checkDeleting(slot, job);
    if (purpose === "writing") checkWanted(job, "Загрузка отменяется");
    const guards: Fence["guards"] = [
      { path: paths[0], etag: index?.etag ?? null },
      { path: paths[1], etag: stored?.etag ?? null },
    ];
    return { slot, guards, beside: beside.map((record) => record?.value) };
  }

  return {
    owner,
    epoch,
    check,
    load,
    fence,

    async index(): Promise<ResumableFileIndex> {
      return readFileIndex((await load(fileIndexPath))[0]?.value);
    },

    async job(id: string): Promise<UploadJob | null> {
      return readOwnJob((await load(jobPath(id)))[0]?.value);
    },

    async changeIndex(
      step: (index: ResumableFileIndex) => ResumableFileIndex | undefined,
    ): Promise<ResumableFileIndex> {
      const changed = await changeRecord(store, identity, fileIndexPath, readFileIndex, (old) =>
        step(readFileIndex(old)),
      );
      await check();
      if (!changed) throw refusal(409, "Не удалось сохранить запись загрузки");
      return readFileIndex(changed.value);
    },

    async changeJob(id: string, step: (job: UploadJob | null) => UploadJob): Promise<UploadJob> {
      const stored = await store.updateSnapshot(owner, jobPath(id), (old) => step(readOwnJob(old)), epoch);
      await check();
      const job = readOwnJob(stored);
      if (!job) throw refusal(409, "Не удалось сохранить запись загрузки");
      return job;
    },

    /** Changes the slot and the job of a file in one write. */
    async changeFile(id: string, step: LargeFileStep): Promise<LargeFileState> {
      const values = await store.updateSnapshotPair(
        owner,
        [fileIndexPath, jobPath(id)],
        ([first, second]) => {
          const index = readFileIndex(first);
          const state = step({ slot: index.files[id] ?? null, job: readOwnJob(second) }, index);
          return state && [withSlot(index, id, state.slot), state.job];
        },
        epoch,
      );
      await check();
      if (!values) throw refusal(409, "Не удалось сохранить состояние вложения");
      return { slot: readFileIndex(values[0]).files[id] ?? null, job: readOwnJob(values[1]) };
    },

    /**
     * Gives a function that writes records of a file as long as the file may be used for this purpose. The guards of
     * the first write are used for the next ones, too, until one of them is refused.
     */
    guarded(id: string, generation: string, purpose: Purpose) {
      let found: Fence | null = null;
      return async (write: (guards: readonly SnapshotGuard[]) => Promise<boolean>): Promise<void> => {
        const isWritten = await insistGuarded(async () => {
          found ??= await fence(id, generation, purpose);
          if (await write(found.guards)) return true;
          found = null;
          return null;
        });
        if (!isWritten) throw refusal(409, "Вложение изменилось в другом окне");
      };
    },
  };
}
