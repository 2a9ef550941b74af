import { withDeadline } from "../kit/deadline";
import { isSavedCopy, networkFirst } from "../kit/fresh-read";
import { isRecord } from "../kit/records";
import { type Fetcher, type JsonReply, requestJson } from "../kit/request-json";
import { blobPathOf } from "../outbox/queued-message";
import { largeHistoryPath } from "../store/downloaded-files";
import type { OfflineIdentity, OfflineStore } from "../store/offline-store";
import { mostMediaBytes } from "../worker/media-copy";
import { offlineCacheKey } from "../worker/offline-policy";
import { clearedFiles } from "./offline-media-mode";

export interface KeptReadingOptions {
  fetcher: Fetcher;
  store: Pick<OfflineStore, "offlineIdentity" | "hasSnapshot" | "loadSnapshot">;
  timeoutMs: number;
  /** The files that are not downloaded, by path, with the reason. */
  leftOut: Map<string, "too large" | "too slow">;
}

/** Whether a file is on the device. The worker keeps no copies of files that are "too large". */
export type FileOutcome = "here" | "missing" | "too large";

/**
 * The time for one file. A browser ends the work of a worker after five minutes; on a silent line the worker gives up
 * much earlier.
 */
const longestFileMs = 240_000;

const readAhead = { "x-quilba-offline-prepare": "1" };

/** Reads through the service worker, which saves the copies, and checks in the store that they are there. */
export function createKeptReading({ fetcher, store, timeoutMs, leftOut }: KeptReadingOptions) {
  let identity: OfflineIdentity = { owner: "", epoch: -1 };

  async function readFromServer(path: string, headers: Record<string, string>): Promise<JsonReply> {
    // only an answer of the server is of use, so the worker must not answer a slow read from its copy
    const options = { cache: "no-store", headers: { ...headers, ...networkFirst } } as const;
    const reply = await requestJson(`/api/${path}`, options, { fetcher, timeoutMs });
    if (reply.response.status === 401 || isSavedCopy(reply.response)) throw new Error("No answer of the server");
    return reply;
  }

  /** Whether the device has a copy; also false when the account has changed. */
  const isKept = async (path: string): Promise<boolean> => store.hasSnapshot(identity, offlineCacheKey(`/api/${path}`));

  /** The saved copy; undefined when there is none. */
  async function copyOf(path: string): Promise<unknown> {
    const copy = await store.loadSnapshot(identity.owner, offlineCacheKey(`/api/${path}`));
    return copy?.epoch === identity.epoch ? copy.value : undefined;
  }

  return {
    isKept,
    copyOf,

    /**
     * Whether the device has the file: as a copy, in the parts from which it was sent, or still in the queue, which makes
     * a copy of it.
     */
    async hasFile(path: string): Promise<boolean> {
      const key = offlineCacheKey(`/api/${path}`);
      const message = new URL(key, "http://device").searchParams.get("message");
      const places = [key, largeHistoryPath(key), ...(message ? [blobPathOf(message)] : [])];
      for (const place of places) if (await store.hasSnapshot(identity, place)) return true;
      return false;
    },

    /**
     * Whether the user has deleted this copy. It is read anew for each file, because the user may be doing so just now.
     */
    async isCleared(path: string): Promise<boolean> {
      return (await clearedFiles(store, identity.owner)).has(offlineCacheKey(`/api/${path}`));
    },

    /** Asks who is signed in. All later reads are for this account. Answers null when the device isn't open for it. */
    async open(): Promise<OfflineIdentity | null> {
      const { response, data } = await readFromServer("me", {});
      if (!response.ok || !isRecord(data) || typeof data.id !== "string") return null;
      identity = { owner: data.id, epoch: (await store.offlineIdentity()).epoch };
      return (await isKept("me")) ? identity : null;
    },

    /**
     * Reads an answer and checks that its copy is on the device; undefined when the server refused, or no copy was
     * saved.
     */
    async keep(path: string): Promise<unknown> {
      // with a copy on the device the server may answer that nothing has changed
      const headers = { "x-quilba-account": identity.owner, ...((await isKept(path)) && readAhead) };
      const { response, data } = await readFromServer(path, headers);
      if (response.status === 304) return copyOf(path);
      return response.ok && (await isKept(path)) ? data : undefined;
    },

    /** Reads what is of use only now: the device keeps no copy. */
    async ask(path: string): Promise<unknown> {
      const { response, data } = await readFromServer(path, { "x-quilba-account": identity.owner });
      return response.ok ? data : undefined;
    },

    async keepFile(path: string): Promise<FileOutcome> {
      const reason = leftOut.get(path);
      if (reason) return reason === "too large" ? reason : "missing";
      const headers = { "x-quilba-account": identity.owner, ...readAhead };
      const response = await withDeadline(
        longestFileMs,
        (signal) => fetcher(`/api/${path}`, { cache: "no-store", headers, signal }),
        () => {
          // the next run skips this file, and so reaches those behind it
          leftOut.set(path, "too slow");
          return new Error("Не удалось сохранить вложение для работы без сети");
        },
      );
      // the worker has saved its copy before it answered, so the body isn't needed here
      await response.body?.cancel();
      if (response.ok && Number(response.headers.get("content-length")) > mostMediaBytes) {
        // the next run skips this file, too
        leftOut.set(path, "too large");
        return "too large";
      }
      return response.ok && response.status !== 206 && (await isKept(path)) ? "here" : "missing";
    },
  };
}
