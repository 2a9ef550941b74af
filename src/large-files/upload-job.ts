import { uuid } from "../kit/ids";
import { isRecord } from "../kit/records";
import { isLeaving, isLongId } from "./file-slots";
import { otherFile, refusal, stillReferenced } from "./large-file-refusal";
import type { FileSlot, JobState, ResumableFileIndex, UploadJob } from "./large-files";

/**
 * The states of a large file's upload, and the steps between them. Several windows may change it, so each step is a
 * pure function of the stored state, and refuses when another window was first.
 */

export interface LargeFileState {
  slot: FileSlot | null;
  job: UploadJob | null;
}

/** Gives the new state; `undefined` when there is nothing to change. */
export type LargeFileStep = (state: LargeFileState, index: ResumableFileIndex) => LargeFileState | undefined;

/** The states that may follow each state. */
const next: Record<JobState, readonly JobState[]> = {
  prepared: ["prepared", "uploading", "complete"],
  uploading: ["prepared", "uploading", "complete"],
  complete: ["complete"],
  cancel_requested: ["cancel_requested", "cancelled"],
  cancelled: ["cancelled"],
  discard_requested: [],
};

const isJobState = (state: unknown): state is JobState => typeof state === "string" && Object.hasOwn(next, state);

const isJob = (value: unknown): value is UploadJob =>
  isRecord(value) && typeof value.owner === "string" && isJobState(value.state);

export function readUploadJob(value: unknown): UploadJob | null {
  if (value === null || value === undefined) return null;
  if (!isJob(value)) throw refusal(409, "Запись загрузки повреждена");
  return value;
}

const isGivenUp = (job: UploadJob | null): boolean =>
  job?.state === "cancel_requested" || job?.state === "cancelled" || job?.state === "discard_requested";

/** Fails when the file was given up. To be called before its parts or references are written. */
export function checkWanted(job: UploadJob | null, text: string): void {
  if (isGivenUp(job)) throw refusal(409, text);
}

export function replaceJob(stored: UploadJob | null, job: UploadJob): UploadJob {
  if (!stored) return job;
  if (stored.requestId !== job.requestId) throw refusal(409, "Загрузка уже создана в другом окне");
  const isFoundPublished = stored.state === "cancel_requested" && job.serverConfirmedPublished === true;
  if (!next[stored.state].includes(job.state) && !(isFoundPublished && job.state === "complete"))
    throw refusal(409, "Состояние загрузки уже изменилось");
  return stored.localFileRemoved ? stored : job;
}

/** Reserves space for a file that is about to be stored, or takes over the space of an interrupted save. */
export const reserve =
  (size: number, mostBytes: number, now: number): LargeFileStep =>
  ({ slot, job }, { files }) => {
    checkWanted(job, "Загрузка отменена");
    if (slot) {
      if (isLeaving(slot) || slot.size !== size) throw otherFile();
      return { slot: { ...slot, changed: now }, job };
    }
    if (job?.state === "complete") throw refusal(409, "Создайте новую загрузку");
    const taken = Object.values(files).reduce((sum, file) => sum + file.size, 0);
    if (taken + size > mostBytes) throw refusal(507, "Лимит локальных вложений исчерпан");
    return { slot: { generation: uuid(), size, references: [], changed: now }, job };
  };

/** Starts the upload anew after the server has deleted the unfinished one. */
export const renewPartial =
  (expected: string, requestId: string): LargeFileStep =>
  ({ slot, job }) => {
    const isOnItsWay = job?.state === "prepared" || job?.state === "uploading";
    if (!slot || isLeaving(slot) || !isOnItsWay || job.localFileRemoved)
      throw refusal(409, "Состояние файла изменилось");
    if (job.previousRequestId === expected) return undefined;
    if (job.requestId !== expected) throw refusal(409, "Запись загрузки изменилась");
    const { serverId: _expired, ...kept } = job;
    return { slot, job: { ...kept, requestId, offset: 0, state: "prepared", previousRequestId: expected } };
  };

/** Starts the upload anew after the server has lost the published file. */
export const renewPublished =
  (fileId: string, requestId: string): LargeFileStep =>
  ({ slot, job }) => {
    if (job?.previousFileId === fileId && !isGivenUp(job)) return undefined;
    const isKnown = job?.state === "complete" && job.fileId === fileId && job.serverId === fileId;
    if (!slot || isLeaving(slot) || !isKnown || job.localFileRemoved) throw refusal(409, "Состояние файла изменилось");
    const { fileId: _file, serverId: _staging, serverConfirmedPublished, serverRetainedForReferences, ...kept } = job;
    return { slot, job: { ...kept, requestId, offset: 0, state: "prepared", previousFileId: fileId } };
  };

const checkFree = (slot: FileSlot | null): void => {
  if (slot?.references.length) throw stillReferenced();
};

export const askCancellation =
  (owner: string): LargeFileStep =>
  ({ slot, job }) => {
    if (job?.state === "cancelled" || job?.state === "complete") return undefined;
    checkFree(slot);
    if (job?.state === "cancel_requested") return undefined;
    return { slot, job: { ...job, owner, requestId: job?.requestId ?? null, state: "cancel_requested" } };
  };

export const askDiscard: LargeFileStep = ({ slot, job }) => {
  if (job?.state === "cancelled") return undefined;
  const isPublished = job?.state === "complete" || job?.state === "discard_requested";
  if (!isPublished || !isLongId(job.fileId) || job.fileId !== job.serverId)
    throw refusal(409, "Опубликованный файл не подтверждён");
  checkFree(slot);
  return { slot: slot && { ...slot, state: "discarding" }, job: { ...job, state: "discard_requested" } };
};

const isDiscarded = (job: UploadJob | null, fileId: string): job is UploadJob =>
  job?.state === "discard_requested" && job.fileId === fileId && job.serverId === fileId;

/** Ends a removal because others use the file on the server. The copy on the device stays until its space is freed. */
export const keepDiscarded =
  (fileId: string): LargeFileStep =>
  ({ slot, job }) => {
    if (!isDiscarded(job, fileId)) throw refusal(409, "Состояние удаления изменилось");
    checkFree(slot);
    return {
      slot: slot && { ...slot, state: "ready" },
      job: { ...job, state: "complete", serverRetainedForReferences: true },
    };
  };

export const endDiscard =
  (fileId: string): LargeFileStep =>
  ({ slot, job }) => {
    if (job?.state === "cancelled" && job.serverId === fileId) return undefined;
    if (!isDiscarded(job, fileId) || slot?.references.length) throw refusal(409, "Состояние удаления изменилось");
    return { slot, job: { ...job, state: "cancelled", serverConfirmedRemoved: true } };
  };

/** The states in which a file may be deleted from the device: the server doesn't wait for it, or has all of it. */
export type CleanedState = "cancelled" | "complete";

/** The rest of a job whose file was deleted. A window that uses the file later learns from it that the file is gone. */
function reduced({ owner, requestId, serverId, fileId, state }: UploadJob): UploadJob {
  const known = serverId === undefined ? {} : { serverId };
  return state === "complete"
    ? { owner, requestId, ...known, fileId, state, localFileRemoved: true, cacheEvicted: true }
    : { owner, requestId, ...known, state, localFileRemoved: true };
}

export const claimCleanup =
  (expected: CleanedState): LargeFileStep =>
  ({ slot, job }) => {
    if (job?.state !== expected) throw refusal(409, "Сначала подтвердите отмену на сервере");
    if (!slot) return job.localFileRemoved ? undefined : { slot, job: reduced(job) };
    checkFree(slot);
    return { slot: { ...slot, state: "deleting" }, job: { ...job, cacheCleanup: "deleting" } };
  };

export const endCleanup =
  (expected: CleanedState, generation: string): LargeFileStep =>
  ({ slot, job }) => {
    if (!slot && job?.localFileRemoved) return undefined;
    const isClaimed = slot?.generation === generation && slot.state === "deleting" && !slot.references.length;
    if (!isClaimed || job?.state !== expected) throw refusal(409, "Состояние очистки изменилось");
    return { slot: null, job: reduced(job) };
  };
