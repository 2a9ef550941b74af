/*
 * Sends a large file to the server in pieces and keeps a job on the device, so that an interrupted
 * upload goes on at the offset the server reports. Uploading, cancelling and discarding go through
 * `alone`, which admits one operation per file id and hands down a `check` for aborts and account
 * changes. An upload loads the job, describes the file, creates or finds the server's stage, sends
 * the missing pieces, seals, publishes and only then saves the job as complete. Cancelling and
 * discarding first change the job in the store, then ask the server, and record the outcome last.
 */
import { demoOfflineRequest } from "../kit/demo-offline-request";
import { unheard } from "../kit/faults";
import { uuid } from "../kit/ids";
import { isRecord, statusOf } from "../kit/records";
import type { Fetcher } from "../kit/request-json";
import { ChunkedUploadSource, type UploadSource } from "../outbox/upload-source";
import { isFileId, isLongId } from "./file-slots";
import { hashBlob } from "./hash-blob";
import { storedName, storedType } from "./large-file-parts";
import { refusal } from "./large-file-refusal";
import type {
  EncryptedUploadRepository,
  LargeUploadProgress,
  ResumableUploader,
  UploadCancelled,
  UploadDiscarded,
  UploadJob,
} from "./large-files";
import { sendMissingPieces } from "./missing-pieces";
import { type PieceSender, senderFor } from "./piece-sending";
import { createPieceSize } from "./piece-size";
import { createStagingRequests, isUnanswered, tooLarge, type UploadCall, type UploadStage } from "./staging-requests";

/**
 * Uploads large files. Each has a request id that stays the same until the file has arrived. The server says where to
 * go on; the job on the device keeps the ids to ask for.
 */

/** The functions of the repository that change the job of a file. It must be for the same account. */
export type UploadJobs = Pick<
  EncryptedUploadRepository,
  | "load"
  | "save"
  | "digest"
  | "requestCancellation"
  | "requestDiscard"
  | "confirmDiscard"
  | "confirmRetainedDiscard"
  | "renewExpiredPublished"
  | "renewExpiredPartial"
>;

export interface ResumableUploaderOptions extends UploadJobs {
  owner: string;
  /** The account that the screen shows. */
  currentOwner: () => string | null | undefined;
  /**
   * The default `sender` is built from this, so replacing the fetcher alone also changes how the
   * pieces travel.
   */
  fetcher?: Fetcher;
  /** Sends the pieces. By default it tells how much of them has left. */
  sender?: PieceSender;
  /**
   * Called for a new job and for each renewal. It must give a fresh value every time, because an
   * upload is found again by this id.
   */
  requestId?: () => string;
  /** How long a request may be silent. */
  timeoutMs?: number;
  onProgress?: (progress: LargeUploadProgress) => void;
}

/**
 * The stage states from which `sendPieces` goes on. A stage in `sealedStages` is past sealing, so
 * `sendAll` publishes it directly. A state in neither list, such as "cancelled", is refused with
 * 409.
 */
const openStages = ["creating", "uploading", "verifying", "verified"];
const sealedStages = ["handingoff", "handedoff", "published"];

/**
 * Jobs waiting for a cancellation or a discard aren't open, so an upload can't override either
 * request.
 */
const isOpen = ({ state }: UploadJob): boolean => state === "prepared" || state === "uploading";

const codeOf = (error: unknown): unknown => (isRecord(error) ? error.code : undefined);

/**
 * The options not named here are collected in `jobs`. `fetcher` has to stand before `sender`,
 * whose default reads it.
 */
export function createResumableUploader({
  owner,
  currentOwner,
  fetcher = demoOfflineRequest,
  sender = senderFor(fetcher),
  requestId = uuid,
  timeoutMs = 30_000,
  onProgress = () => undefined,
  ...jobs
}: ResumableUploaderOptions): ResumableUploader {
  if (!owner || owner.length > 200) throw new Error("Account-bound upload store required");
  const server = createStagingRequests({ owner, fetcher, sender, timeoutMs });
  const pieces = createPieceSize(timeoutMs);
  // Known to this uploader alone. Another window has its own set, so the job may change in the
  // store while an operation runs here.
  const running = new Set<string>();

  /** Runs `work`, and fails when something else is just being done with this file. */
  async function alone<Result>(
    id: string,
    busyText: string,
    signal: AbortSignal | undefined,
    work: (call: UploadCall) => Promise<Result>,
  ): Promise<Result> {
    // Both refusals come before the `try`. A second call for a busy file therefore never reaches
    // `finally`, where it would release the id that the first call still holds.
    if (!isFileId(id)) throw refusal(400, "Не удалось определить загрузку");
    if (running.has(id)) throw refusal(409, busyText);
    // A missing current owner counts as a change too, so signing out stops the work at the next
    // check.
    const check = () => {
      signal?.throwIfAborted();
      if (currentOwner() !== owner) throw refusal(409, "Аккаунт изменился. Загрузка сохранена.");
    };
    // Nothing is awaited between the test for the id and this line, so two calls can't both get
    // in.
    running.add(id);
    try {
      check();
      // The `await` matters: with a plain `return`, `finally` would release the id while the work
      // was still running.
      return await work({ check, signal });
    } finally {
      running.delete(id);
    }
  }

  // The operation has already begun when it is passed in. A failing check doesn't undo it, but
  // keeps the caller from taking the next step for a changed account or an aborted call.
  async function checked<Result>({ check }: UploadCall, operation: Promise<Result>): Promise<Result> {
    const result = await operation;
    check();
    return result;
  }

  // No job at all passes, as is usual for a file that was never uploaded.
  function checkOwn(job: UploadJob | null, text = "Загрузка относится к другому аккаунту"): void {
    if (job && job.owner !== owner) throw refusal(403, text);
  }

  const commit = (call: UploadCall, id: string, job: UploadJob) => checked(call, jobs.save(owner, id, job));

  /** The description of the file for the server. A file that is sealed on the device was hashed when it was stored. */
  async function describe({ check }: UploadCall, id: string, source: UploadSource) {
    const { size } = source;
    // A plain Blob has no name and ends up with an empty one, so it is refused below, as is a file
    // without bytes.
    const name = source instanceof ChunkedUploadSource || source instanceof File ? source.name : "";
    if (size < 1 || !name) throw refusal(400, "Выберите тот же файл, чтобы продолжить загрузку");
    onProgress({ id, phase: "checking", bytes: 0, total: size });
    const isSealed = source instanceof ChunkedUploadSource;
    const sha256 = isSealed ? await jobs.digest(id) : await hashBlob(source, { check });
    check();
    return { filename: storedName(name), mime: storedType(source), size, sha256 };
  }

  // Name and type count as well as content: the same bytes under another stored name are a
  // different file.
  const isSame = (job: UploadJob, file: Awaited<ReturnType<typeof describe>>): boolean =>
    job.filename === file.filename && job.mime === file.mime && job.size === file.size && job.sha256 === file.sha256;

  /** Sends what the server doesn't have, and keeps on the device how far it is. */
  async function sendPieces(call: UploadCall, id: string, source: UploadSource, first: UploadJob, limit: number) {
    const { size = 0 } = first;
    let job = first;
    let stage = await server.create(call, job);
    // Saves the server's id and offset together. The job that the store answers replaces the local
    // one, so the next save builds on what is really stored.
    const keep = async () => {
      const { id: serverId, offset } = stage;
      job = await commit(call, id, { ...job, serverId, offset, state: "uploading" });
      onProgress({ id, phase: "uploading", bytes: offset, total: size });
    };
    // Comes before the state is judged, so the server's id is on the device even if the upload is
    // refused next.
    await keep();
    if (![...openStages, ...sealedStages].includes(stage.state))
      throw refusal(409, "Загрузка требует отдельной проверки");
    let kept = Promise.resolve();
    // Waits for the previous save before starting another, so offsets are stored in order and one
    // at a time. The new save isn't awaited, which lets sending go on meanwhile. With offsets 100
    // and 200, the save of 200 starts only when that of 100 has succeeded.
    const onStage = async (now: UploadStage) => {
      await kept;
      stage = now;
      kept = keep();
      // a failure is noticed when the next piece has arrived
      kept.catch(unheard);
    };
    await sendMissingPieces(call, stage, { server, source, job, limit, pieces, onStage });
    // No later piece waits for the last save. Without this line its failure would go unnoticed and
    // an older job would be returned.
    await kept;
    return { job, stage };
  }

  async function sendAll(call: UploadCall, id: string, source: UploadSource, first: UploadJob, limit: number) {
    const { job, stage } = await sendPieces(call, id, source, first, limit);
    const { size = 0 } = job;
    if (!sealedStages.includes(stage.state)) await server.seal(call, stage.id);
    onProgress({ id, phase: "publishing", bytes: size, total: size });
    if (!(await server.publish(call, stage.id, job))) throw refusal(409, "Публикация файла не подтверждена");
    // Saved only after the server has confirmed id, size and digest. The file's id is the stage's
    // id, and `upload` later refuses a complete job in which the two differ.
    await commit(call, id, { ...job, state: "complete", fileId: stage.id, offset: size });
    onProgress({ id, phase: "complete", bytes: size, total: size });
    return stage.id;
  }

  /** Checks a published file. Answers null if the server has it, else a new job to send it again. */
  async function findLost(call: UploadCall, id: string, job: UploadJob, fileId: string): Promise<UploadJob | null> {
    try {
      if (await server.publish(call, fileId, job)) return null;
    } catch (error) {
      // Only these two statuses mean that the file is gone. Any other failure, such as a lost
      // connection, is passed on, since it doesn't justify sending everything again.
      if (![404, 410].includes(statusOf(error))) throw error;
      return checked(call, jobs.renewExpiredPublished(owner, id, fileId, requestId()));
    }
    throw refusal(409, "Опубликованный файл не подтверждён");
  }

  async function upload(
    call: UploadCall,
    id: string,
    source: UploadSource | null,
    verifyPublished: boolean,
  ): Promise<string> {
    let job = await checked(call, jobs.load(owner, id));
    checkOwn(job);
    if (job?.state === "cancelled") throw refusal(410, "Загрузка отменена");
    if (job?.state === "complete") {
      const { fileId } = job;
      if (!isLongId(fileId) || fileId !== job.serverId) throw refusal(409, "Запись загрузки повреждена");
      // A finished job needs no source. If one is given, it must still be the same file, or its
      // content would be taken for uploaded.
      if (source && !isSame(job, await describe(call, id, source)))
        throw refusal(409, "Выбран другой файл. Создайте новую загрузку.");
      if (!verifyPublished) return fileId;
      await server.limits(call);
      const lost = await findLost(call, id, job, fileId);
      if (!lost) {
        const { size = 0 } = job;
        onProgress({ id, phase: "complete", bytes: size, total: size });
        return fileId;
      }
      // another window has sent the file again already
      if (lost.state === "complete" && lost.fileId) return lost.fileId;
      job = lost;
    }
    // A missing job passes here and is created below.
    if (job && !isOpen(job)) throw refusal(409, "Загрузка ожидает отдельного действия");
    if (!source) throw refusal(400, "Выберите тот же файл, чтобы продолжить загрузку");
    const limits = await server.limits(call);
    // Compared before `describe`, which may have to read the whole file for its digest.
    if (limits.file < source.size) throw tooLarge();
    const file = await describe(call, id, source);
    if (job && !isSame(job, file)) throw refusal(409, "Выбран другой файл. Прежняя загрузка сохранена.");
    // Stored before the server hears of the upload. If the first reply is lost, the next attempt
    // sends the same request id and finds the same stage.
    job ??= await commit(call, id, { owner, requestId: requestId(), ...file, state: "prepared", offset: 0 });
    try {
      return await sendAll(call, id, source, job, limits.piece);
    } catch (error) {
      // Only an expired stage is started afresh, and only once: the second `sendAll` is outside
      // the `try`, so another expiry reaches the caller.
      if (statusOf(error) !== 410 || codeOf(error) !== "UPLOAD_EXPIRED" || !job.requestId) throw error;
      const renewed = await checked(call, jobs.renewExpiredPartial(owner, id, job.requestId, requestId()));
      if (!isOpen(renewed)) throw refusal(409, "Состояние загрузки изменилось");
      return sendAll(call, id, source, renewed, limits.piece);
    }
  }

  async function cancel(call: UploadCall, id: string): Promise<UploadCancelled> {
    const job = await checked(call, jobs.requestCancellation(owner, id));
    checkOwn(job);
    // Too late to cancel: the caller gets the file's id instead, and the server isn't asked.
    if (job.state === "complete") return { alreadyPublished: true, fileId: job.fileId ?? "" };
    if (job.state === "cancelled") return { cancelled: true };
    let { serverId } = job;
    try {
      // an upload without a request id has never reached the server, which needn't be told
      if (job.requestId) {
        await server.limits(call);
        serverId = await server.cancel(call, job.requestId);
      }
    } catch (error) {
      const fileId = isRecord(error) ? error.fileId : null;
      // The server may refuse because the file is already published. Its id must equal the known
      // server id. If none was ever stored, `serverId ?? fileId` compares the id with itself, and
      // the `publish` below has to confirm size and digest.
      const isPublished = codeOf(error) === "UPLOAD_PUBLISHED" && isLongId(fileId) && fileId === (serverId ?? fileId);
      if (!isPublished) throw error;
      if (!(await server.publish(call, fileId, job)))
        throw refusal(409, "Состояние опубликованного файла не подтверждено");
      // `serverConfirmedPublished` goes with the change from a requested cancellation to complete,
      // which `replaceJob` refuses without it.
      const found = { fileId, serverId: fileId, offset: job.size, serverConfirmedPublished: true };
      await commit(call, id, { ...job, ...found, state: "complete" });
      return { alreadyPublished: true, fileId };
    }
    await commit(call, id, { ...job, ...(serverId !== undefined && { serverId }), state: "cancelled" });
    return { cancelled: true };
  }

  async function discard(call: UploadCall, id: string): Promise<UploadDiscarded> {
    const job = await checked(call, jobs.requestDiscard(owner, id));
    checkOwn(job, "Чужая запись загрузки");
    if (job.state === "cancelled") return { cancelled: true };
    const { fileId = "" } = job;
    await server.limits(call);
    try {
      await server.discard(call, fileId);
    } catch (error) {
      if (codeOf(error) !== "FILE_REFERENCED") throw error;
      // The refusal must name this very file before the device records that the server has kept
      // it.
      if (statusOf(error) !== 409 || !isRecord(error) || error.fileId !== fileId)
        throw refusal(409, "Сохранность опубликованного файла не подтверждена");
      await checked(call, jobs.confirmRetainedDiscard(owner, id, fileId));
      return { retainedPublished: true, localCacheCleanupAllowed: true };
    }
    // Recorded only after the server has confirmed the removal. If the request fails, the job
    // isn't confirmed as discarded.
    await checked(call, jobs.confirmDiscard(owner, id, fileId));
    return { cancelled: true, serverRemoved: true };
  }

  return {
    // The `catch` is inside `alone`, so a second call refused as busy reports no progress and
    // leaves the label of the running upload as it is.
    upload: async (id, source, { signal, verifyPublished = false } = {}) =>
      alone(id, "Этот файл уже загружается", signal, (call) =>
        upload(call, id, source, verifyPublished).catch((error: unknown) => {
          // after a lost connection the upload goes on soon, so the label stays
          if (!isUnanswered(error)) onProgress({ id, phase: "refused", bytes: 0, total: source?.size ?? 0 });
          throw error;
        }),
      ),

    async cancel(id, { confirm, signal }) {
      if (confirm !== true) throw refusal(400, "Подтвердите отмену загрузки");
      // Shares `running` with the upload, so the upload has to be aborted and finished first;
      // until then this is refused with 409.
      return alone(id, "Сначала приостановите загрузку", signal, (call) => cancel(call, id));
    },

    async discard(id, { confirm, signal }) {
      if (confirm !== true) throw refusal(400, "Подтвердите удаление файла");
      return alone(id, "Сначала приостановите загрузку", signal, (call) => discard(call, id));
    },
  };
}
