import { cutText } from "../kit/cut-text";
import { sendingMs } from "../kit/deadline";
import { isSavedCopy, networkFirst } from "../kit/fresh-read";
import { isId } from "../kit/ids";
import { isRecord, messageOf, statusOf, textOf } from "../kit/records";
import { ApiError, type Fetcher, readFailed, requestJson } from "../kit/request-json";
import { unnamedAttachment } from "../model/attachment-names";
import type { ChatAddress } from "../model/chat-address";
import { SMALL_ATTACHMENT_BYTES } from "../store/kept-file";
import { HeldMessageError } from "./held-message";
import type { QueuedMessage } from "./queued-message";

/**
 * The requests of the queue, for one account and one run. Only what the server itself has confirmed counts as done.
 * Nothing is repeated here: the queue decides when to try again.
 */

export interface TransportOptions {
  owner: string;
  fetcher?: Fetcher;
  readTimeoutMs?: number;
  sendTimeoutMs?: number;
  /** The time for an empty file. Larger ones get more. */
  uploadTimeoutMs?: number;
  /** Sends a file so that it can go on after a break. Without it each file leaves in one request. */
  uploadInPieces?: (file: Blob, options: PieceUploadOptions) => Promise<string>;
}

export interface PieceUploadOptions {
  /** The id of the message. */
  uploadId: string;
  name: string;
  signal?: AbortSignal;
}

/**
 * The size from which a break costs too much: on 400 kbit/s such a file needs a minute and a half. And browsers end a
 * service worker that sends for more than five.
 */
const largestWhole = 4 * 1024 * 1024;

export type QueuedMessageTransport = ReturnType<typeof createQueuedMessageTransport>;

export function createQueuedMessageTransport({
  owner,
  fetcher,
  readTimeoutMs = 8000,
  sendTimeoutMs = 20_000,
  uploadTimeoutMs = 120_000,
  uploadInPieces,
}: TransportOptions) {
  if (!owner || owner.length > 200) throw new Error("Не удалось определить аккаунт очереди");
  let account: Promise<true> | null = null;
  const answering = new Set<string>();

  async function exchange(url: string, options: RequestInit, timeoutMs: number): Promise<Record<string, unknown>> {
    const request: RequestInit = { credentials: "same-origin", cache: "no-store", ...options };
    const { response, data } = await requestJson(url, request, { fetcher, timeoutMs }).catch((error: unknown) => {
      // a TypeError is a lost connection, in the browser's own words
      throw error instanceof TypeError ? new Error(readFailed, { cause: error }) : error;
    });
    if (isSavedCopy(response)) throw new Error("Для отправки нужна связь с сервером");
    const reply = isRecord(data) ? data : {};
    if (response.ok) return reply;
    const text = typeof reply.error === "string" && reply.error;
    throw new ApiError(text || "Отправка не подтверждена", response.status, textOf(reply.code));
  }

  const readJson = (url: string) => exchange(url, { headers: networkFirst }, readTimeoutMs);

  const sendJson = (path: string, body: Record<string, unknown>) =>
    exchange(
      path,
      {
        method: "POST",
        headers: { "content-type": "application/json", "x-quilba-account": owner },
        body: JSON.stringify(body),
      },
      sendTimeoutMs,
    );

  async function askAccount(): Promise<true> {
    const { id } = await readJson("/api/me");
    if (id !== owner) throw new Error("Аккаунт изменился. Очередь сохранена.");
    return true;
  }

  /** Checks that this account is signed in. The server is asked once for this run. */
  async function verify(): Promise<true> {
    const asked = askAccount();
    account = asked;
    try {
      return await asked;
    } catch (error) {
      if (account === asked) account = null;
      throw error;
    }
  }
  const verified = () => account ?? verify();

  /** Fails when the server doesn't know replies: it would send the message without the one that it answers. */
  async function checkReplies({ scope, target }: ChatAddress): Promise<void> {
    const query = String(new URLSearchParams({ scope, target }));
    if (answering.has(query)) return;
    const { capabilities } = await readJson(`/api/thread?${query}`).catch((error: unknown) => {
      // a history that loads too slowly holds up only this conversation
      throw statusOf(error) ? error : new HeldMessageError(messageOf(error));
    });
    if (!isRecord(capabilities) || capabilities.replies !== 1)
      throw new HeldMessageError("Ответ сохранён. Сервер ещё не поддерживает привязку к исходному сообщению.");
    answering.add(query);
  }

  return {
    async verify(): Promise<true> {
      return verify();
    },

    async upload(
      bytes: Blob,
      { uploadId, name }: { uploadId: string; name: string },
      signal?: AbortSignal,
    ): Promise<string> {
      await verified();
      if (bytes.size > SMALL_ATTACHMENT_BYTES) throw new HeldMessageError("Вложение очереди недоступно");
      if (!isId(uploadId)) throw new HeldMessageError("Не удалось определить вложение очереди. Отправка остановлена.");
      if (bytes.size > largestWhole && uploadInPieces) return uploadInPieces(bytes, { uploadId, name, signal });
      const headers = {
        "x-quilba-account": owner,
        "x-quilba-upload-id": uploadId,
        "content-type": bytes.type || "application/octet-stream",
        "x-file-name": encodeURIComponent(cutText(name, 300) || unnamedAttachment),
      };
      const timeoutMs = uploadTimeoutMs + sendingMs(bytes.size);
      const { id } = await exchange("/api/upload", { method: "POST", headers, body: bytes, signal }, timeoutMs);
      if (!isId(id)) throw new Error("Нет подтверждения загрузки вложения");
      return id;
    },

    async cancel({ scope, target, id, revision }: QueuedMessage): Promise<void> {
      await verified();
      const reply = await sendJson("/api/message-cancel", { scope, target, id, draftRevision: revision });
      if (reply.ok !== true || reply.cancelled !== true) throw new Error("Отмена не подтверждена сервером");
    },

    /** Sends a message. `cancelled` is true when the server knows this id as cancelled, and hasn't delivered it. */
    async send(entry: QueuedMessage): Promise<{ cancelled: boolean }> {
      await verified();
      const { scope, target, id, body, media, revision, replyTo } = entry;
      if (!isId(id) || (!body.trim() && !media))
        throw new HeldMessageError("Сообщение очереди повреждено. Отправка остановлена.");
      if (replyTo) await checkReplies(entry);
      const reply = await sendJson("/api/thread", {
        scope,
        target,
        id,
        body,
        media,
        draftRevision: revision,
        replyTo: replyTo ?? undefined,
      });
      if (reply.ok !== true) throw new Error("Нет подтверждения отправки сообщения");
      return { cancelled: reply.cancelled === true };
    },
  };
}
