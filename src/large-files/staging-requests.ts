import { withDeadline } from "../kit/deadline";
import { isSavedCopy, networkFirst } from "../kit/fresh-read";
import { pause } from "../kit/pause";
import { isRecord, statusOf } from "../kit/records";
import type { Fetcher } from "../kit/request-json";
import { largestPiece } from "../model/largest-files";
import { isLongId } from "./file-slots";
import { refusal } from "./large-file-refusal";
import type { UploadJob } from "./large-files";
import type { PieceSender } from "./piece-sending";
import type { FilePiece } from "./read-ahead";

/**
 * The requests that send a large file to the server piece by piece. Each reply is compared with what was sent, and the
 * upload stops if they differ.
 */

export interface UploadStage {
  id: string;
  offset: number;
  state: string;
}

/** One upload, cancellation or discard: `check` fails when it was called off or the account has changed. */
export interface UploadCall {
  check: () => void;
  signal?: AbortSignal;
}

/** For how long, and how often, to check whether a lost connection is back. */
const returnMs = 5000;
const returnPauseMs = 250;
const codes = ["UPLOAD_PUBLISHED", "FILE_REFERENCED", "UPLOAD_EXPIRED", "UPLOAD_CANCELLED"];

export const tooLarge = () => refusal(413, "Размер файла превышает доступный лимит");

/** Whether the connection has failed, not the server. The service worker reports this with the status 503. */
export const isUnanswered = (error: unknown): boolean => [0, 503].includes(statusOf(error));

function refusalOf(status: number, { error, code, fileId }: Record<string, unknown>) {
  const text = typeof error === "string" && error ? error : "Загрузка не подтверждена";
  if (typeof code !== "string" || !codes.includes(code)) return refusal(status, text);
  return refusal(status, text, { code, ...(typeof fileId === "string" && { fileId }) });
}

export interface StagingOptions {
  owner: string;
  fetcher: Fetcher;
  sender: PieceSender;
  /** How long a request may be silent: a piece that moves isn't given up. */
  timeoutMs: number;
}

export function createStagingRequests({ owner, fetcher, sender, timeoutMs }: StagingOptions) {
  async function request(
    { check, signal }: UploadCall,
    path: string,
    { headers, ...options }: RequestInit = {},
    send: PieceSender = fetcher,
  ): Promise<Record<string, unknown>> {
    check();
    const exchange = async (deadline: AbortSignal, more: () => void) => {
      const form: RequestInit = {
        method: "POST",
        credentials: "same-origin",
        cache: "no-store",
        ...options,
        headers: { "x-quilba-account": owner, ...headers },
        signal: signal ? AbortSignal.any([signal, deadline]) : deadline,
      };
      const response = await send(`/api/upload-staging${path}`, form, more);
      if (isSavedCopy(response)) throw refusal(503, "Для загрузки нужна связь с сервером");
      const data: unknown = await response.json().catch(() => {
        throw refusal(503, "Нет подтверждения загрузки");
      });
      return { response, reply: isRecord(data) ? data : {} };
    };
    const late = () => Object.assign(new Error("Нет ответа сервера"), { name: "TimeoutError" });
    const { response, reply } = await withDeadline(timeoutMs, exchange, late).finally(check);
    if (!response.ok) throw refusalOf(response.status, reply);
    return reply;
  }

  const json = (form: object): RequestInit => ({
    headers: { "content-type": "application/json" },
    body: JSON.stringify(form),
  });

  function readStage({ id, size, sha256, offset, state }: Record<string, unknown>, job: UploadJob): UploadStage {
    const isOurs = isLongId(id) && id === (job.serverId ?? id) && size === job.size && sha256 === job.sha256;
    const isWithin = Number.isSafeInteger(offset) && Number(offset) >= 0 && Number(offset) <= Number(size);
    if (!isOurs || !isWithin) throw refusal(409, "Позиция загрузки не подтверждена");
    return { id, offset: Number(offset), state: String(state) };
  }

  const requests = {
    /** Reads the limits of the server. Every operation begins with this. */
    async limits(call: UploadCall): Promise<{ piece: number; file: number }> {
      const { limits } = await request(call, "", { method: "GET", headers: networkFirst });
      const { chunkBytes, maxFileBytes } = isRecord(limits) ? limits : {};
      const isPiece = Number.isSafeInteger(chunkBytes) && Number(chunkBytes) >= 1 && Number(chunkBytes) <= largestPiece;
      if (!isPiece || !Number.isSafeInteger(maxFileBytes)) throw tooLarge();
      return { piece: Number(chunkBytes), file: Number(maxFileBytes) };
    },

    /** Begins the upload, or finds out how far it has come. */
    async create(call: UploadCall, job: UploadJob): Promise<UploadStage> {
      const { requestId, filename, mime, size, sha256 } = job;
      return readStage(await request(call, "", json({ requestId, filename, mime, size, sha256 })), job);
    },

    /**
     * Asks how far the upload is, after its connection was lost. It waits only briefly; after a longer loss the queue
     * tries again.
     */
    async rejoin(call: UploadCall, job: UploadJob): Promise<UploadStage> {
      const end = performance.now() + returnMs;
      for (;;) {
        try {
          await requests.limits(call);
          return await requests.create(call, job);
        } catch (error) {
          call.check();
          if (!isUnanswered(error) || performance.now() > end) throw error;
          await pause(returnPauseMs);
        }
      }
    },

    async send(call: UploadCall, job: UploadJob, id: string, piece: FilePiece): Promise<UploadStage> {
      const headers = {
        "content-type": "application/octet-stream",
        "x-quilba-upload-offset": String(piece.start),
        "x-quilba-chunk-sha256": piece.sha256,
      };
      const reply = await request(call, `/chunk?id=${id}`, { headers, body: piece.body }, sender);
      const stage = readStage(reply, job);
      if (stage.offset < piece.end) throw refusal(409, "Блок не подтверждён сервером");
      return stage;
    },

    async seal(call: UploadCall, id: string): Promise<void> {
      await request(call, `/seal?id=${id}`);
    },

    /** Publishes the file, which may be published already. Answers whether the server has exactly this one. */
    async publish(call: UploadCall, fileId: string, { size, sha256 }: UploadJob): Promise<boolean> {
      const reply = await request(call, `/publish?id=${fileId}`);
      return reply.id === fileId && reply.bytes === size && reply.sha256 === sha256 && reply.stagingOnly === false;
    },

    /** Cancels an upload and answers its id on the server. */
    async cancel(call: UploadCall, requestId: string): Promise<string> {
      const { id, state } = await request(call, "/cancel", json({ confirm: true, requestId }));
      if (state !== "cancelled" || !isLongId(id)) throw refusal(409, "Отмена не подтверждена сервером");
      return id;
    },

    async discard(call: UploadCall, fileId: string): Promise<void> {
      const { id, state } = await request(call, `/discard?id=${fileId}`, json({ confirm: true }));
      if (state !== "removed" || id !== fileId) throw refusal(409, "Удаление файла не подтверждено сервером");
    },
  };
  return requests;
}
