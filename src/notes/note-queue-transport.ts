/*
 * Turns the steps of a queue run into requests for one fixed account. Two flags enforce their
 * order: `verify` opens the way for `capable`, and only a confirmed `capable` opens it for `send`.
 * All requests pass through `exchange`, which throws for a saved copy or a failed response, so a
 * method gets data only from an answer that the server has given now.
 */
import { isSavedCopy, networkFirst } from "../kit/fresh-read";
import { isId } from "../kit/ids";
import { isRecord, recordsOf, textOf } from "../kit/records";
import { ApiError, type Fetcher, requestJson } from "../kit/request-json";
import { activeNotesPath, type NotesReader } from "./note-arrivals";
import type { NoteDelivery } from "./note-queue";

/** The network side of the note queue, for one account and one run. Only what the server itself has said counts. */

export interface NoteTransportOptions {
  owner: string;
  fetcher?: Fetcher;
  /** The longest wait for one request. */
  timeoutMs?: number;
}

export type NoteTransport = NoteDelivery & { readNotes: NotesReader };

export function createNoteQueueTransport({ owner, fetcher, timeoutMs = 20_000 }: NoteTransportOptions): NoteTransport {
  if (!owner || owner.length > 200) throw new Error("Не удалось определить аккаунт");
  let isVerified = false;
  let isConfirmed = false;

  async function exchange(path: string, options: RequestInit): Promise<unknown> {
    // `options` come last, so a caller's method and headers join these defaults, and the browser
    // cache is left out.
    const request: RequestInit = { credentials: "same-origin", cache: "no-store", ...options };
    const { response, data } = await requestJson(`/api/${path}`, request, { fetcher, timeoutMs });
    if (isSavedCopy(response)) throw new Error("Нужна связь с сервером");
    if (response.ok) return data;
    const text = isRecord(data) && textOf(data.error);
    // The status travels with the error: the queue marks a note as refused for 400, 403, 404 and
    // 409, and keeps it waiting after others such as 500.
    throw new ApiError(text || "Сохранение заметки не подтверждено", response.status);
  }

  const account = { "x-quilba-account": owner };
  const askServer = (path: string) => exchange(path, { headers: { ...networkFirst, ...account } });

  return {
    async verify() {
      // Both flags fall before the request, so a check that fails leaves `capable` and `send`
      // shut, even if an earlier one passed.
      isVerified = false;
      isConfirmed = false;
      // without the account header the server names the account that is really signed in
      const me = await exchange("me", { headers: networkFirst });
      if (!isRecord(me) || me.id !== owner) throw new Error("Аккаунт изменился. Очередь сохранена");
      isVerified = true;
    },

    async capable() {
      if (!isVerified) throw new Error("Аккаунт ещё не проверен");
      const reply = await askServer("note-operations");
      // The match is exact: a reply with version 2 counts as not capable, and nothing is sent.
      isConfirmed = isRecord(reply) && reply.enabled === true && reply.version === 1;
      return isConfirmed;
    },

    async send(operation) {
      if (!isConfirmed) throw new Error("Безопасная отправка ещё не подтверждена");
      const headers = { ...account, "content-type": "application/json" };
      const reply = await exchange("note-operations", {
        method: "POST",
        headers,
        body: JSON.stringify(operation),
      });
      // Without a valid id the delivery is unproven. This error has no refusal status, so the note
      // stays pending and goes out again under the same operation.
      if (!isRecord(reply) || !isId(reply.id)) throw new Error("Нет подтверждения сохранения заметки");
      return reply.id;
    },

    async readNotes(notebook) {
      const notes = await askServer(activeNotesPath(notebook));
      if (!Array.isArray(notes)) throw new Error("Нет списка заметок");
      return recordsOf(notes);
    },
  };
}
