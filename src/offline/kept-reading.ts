import { withDeadline } from "../kit/deadline";
import { isSavedCopy, networkFirst } from "../kit/fresh-read";
import { isRecord } from "../kit/records";
import { type Fetcher, type JsonReply, requestJson } from "../kit/request-json";
import { largeHistoryPath } from "../store/downloaded-files";
import type { OfflineIdentity, OfflineStore } from "../store/offline-store";
import { mostMediaBytes } from "../worker/media-copy";
import { offlineCacheKey } from "../worker/offline-policy";
import { clearedFiles } from "./offline-media-mode";

export interface KeptReadingOptions {
  fetcher: Fetcher;
  store: Pick<OfflineStore, "offlineIdentity" | "hasSnapshot" | "loadSnapshot">;
  timeoutMs: number;
  /** Files that the device does without, by path. */
  leftOut: Map<string, "too large" | "too slow">;
}

/** Too large: the worker keeps no copy, and nothing waits for one. */
export type FileOutcome = "here" | "missing" | "too large";

/** The worker itself gives up a silent line much earlier, and a browser ends all work of a worker after five minutes. */
const longestFileMs = 240_000;

const readAhead = { "x-quilba-offline-prepare": "1" };

/** Reads through the service worker, which keeps the copies, and looks into the store whether they are there. */
export function createKeptReading({ fetcher, store, timeoutMs, leftOut }: KeptReadingOptions) {
  let identity: OfflineIdentity = { owner: "", epoch: -1 };

  async function read(path: string, headers: Record<string, string>): Promise<JsonReply> {
    // a copy from the device is no use here: the line may take as long as it needs
    const options = { cache: "no-store", headers: { ...headers, ...networkFirst } } as const;
    const reply = await requestJson(`/api/${path}`, options, { fetcher, timeoutMs });
    if (reply.response.status === 401 || isSavedCopy(reply.response)) throw new Error("No answer of the server");
    return reply;
  }

  /** Also false when the account has changed. */
  const isKept = async (path: string): Promise<boolean> => store.hasSnapshot(identity, offlineCacheKey(`/api/${path}`));

  /** Undefined when there is none. */
  async function copyOf(path: string): Promise<unknown> {
    const copy = await store.loadSnapshot(identity.owner, offlineCacheKey(`/api/${path}`));
    return copy?.epoch === identity.epoch ? copy.value : undefined;
  }

  return {
    isKept,
    copyOf,

    /** As a copy, or in the parts that it was sent from. */
    async hasFile(path: string): Promise<boolean> {
      const inParts = largeHistoryPath(offlineCacheKey(`/api/${path}`));
      return (await isKept(path)) || (await store.hasSnapshot(identity, inParts));
    },

    /** Asked anew for each file: the person may be clearing up just now. */
    async isCleared(path: string): Promise<boolean> {
      return (await clearedFiles(store, identity.owner)).has(offlineCacheKey(`/api/${path}`));
    },

    /** Asks who is signed in: all that follows is read for this account. Null when the device is not open for it. */
    async open(): Promise<OfflineIdentity | null> {
      const { response, data } = await read("me", {});
      if (!response.ok || !isRecord(data) || typeof data.id !== "string") return null;
      identity = { owner: data.id, epoch: (await store.offlineIdentity()).epoch };
      return (await isKept("me")) ? identity : null;
    },

    /** The server's answer, once its copy is on the device; undefined when it was refused or is not there. */
    async keep(path: string): Promise<unknown> {
      // what has not changed since then need not travel again
      const headers = { "x-quilba-account": identity.owner, ...((await isKept(path)) && readAhead) };
      const { response, data } = await read(path, headers);
      if (response.status === 304) return copyOf(path);
      return response.ok && (await isKept(path)) ? data : undefined;
    },

    async keepFile(path: string): Promise<FileOutcome> {
      const reason = leftOut.get(path);
      if (reason) return reason === "too large" ? reason : "missing";
      const headers = { "x-quilba-account": identity.owner, ...readAhead };
      const response = await withDeadline(
        longestFileMs,
        (signal) => fetcher(`/api/${path}`, { cache: "no-store", headers, signal }),
        () => {
          // the next run leaves it out, and gets to what stands behind it
          leftOut.set(path, "too slow");
          return new Error("Не удалось сохранить вложение для работы без сети");
        },
      );
      // the worker has sealed its copy before it answered
      await response.body?.cancel();
      if (response.ok && Number(response.headers.get("content-length")) > mostMediaBytes) {
        // the next run need not begin to load it again
        leftOut.set(path, "too large");
        return "too large";
      }
      return response.ok && response.status !== 206 && (await isKept(path)) ? "here" : "missing";
    },
  };
}
