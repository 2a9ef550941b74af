import { differenceStatus, growsByRows, isDifference } from "../kit/answer-difference";
import { reportFault, unheard } from "../kit/faults";
import { isRecord } from "../kit/records";
import type { GrowingCopy, OfflineStore } from "../store/offline-store";
import type { Saving } from "./answer-tags";
import { followHistoryPage, type NewsStore } from "./history-news";
import { mostMediaBytes, readMediaCacheBlob } from "./media-copy";
import { isInNewestList } from "./offline-listings";
import { offlineMediaPath } from "./offline-policy";
import { conversationOfRead, isReadAhead, type SavedRead } from "./saved-read";
import { followStatuses, type StatusFileStore } from "./status-files";

/** Keeps the worker alive for a promise. */
export type WaitUntil = (promise: Promise<unknown>) => void;

type CopyStore = NewsStore &
  StatusFileStore &
  Pick<
    OfflineStore,
    "activateOfflineOwner" | "saveSnapshot" | "saveCopy" | "extendCopy" | "saveBlobSnapshot" | "removeSnapshot"
  >;

/** Gives the device to the account that the server has named as signed in. */
export async function keepAccount(
  store: Pick<CopyStore, "activateOfflineOwner" | "saveSnapshot">,
  key: string,
  account: unknown,
  epoch: number,
): Promise<boolean> {
  if (!isRecord(account) || typeof account.id !== "string") return false;
  const current = await store.activateOfflineOwner(account.id, epoch, true);
  return current !== null && store.saveSnapshot(account.id, key, account, current);
}

async function keepMedia(
  store: CopyStore,
  { owner, key, epoch, request, callBegins }: SavedRead,
  response: Response,
  waitUntil?: WaitUntil,
): Promise<void> {
  if (!owner || Number(response.headers.get("content-length") ?? 0) > mostMediaBytes) return;
  const copy = response.clone();
  const isWaitedFor = !isReadAhead(request);
  const save = async () => {
    const blob = await readMediaCacheBlob(copy, mostMediaBytes, { signal: isWaitedFor ? undefined : callBegins });
    if (blob) await store.saveBlobSnapshot(owner, key, blob, epoch);
  };
  // the page has the reply, even if the copy can't be saved
  const saving = save().catch(unheard);
  if (waitUntil && isWaitedFor) {
    try {
      return waitUntil(saving);
    } catch (error) {
      reportFault(error);
      // the event is over, and the worker might be stopped: the page waits until the copy is saved
    }
  }
  await saving;
}

/**
 * The list of saved searches, the newest first. Each search has a copy of its own, and a phone that moves would add
 * copies all day: so only the newest ones are kept.
 */
const searchesPath = "/local/searches-v1";
const mostSearches = 30;
const searchFields = ["q", "country", "city", "district", "area", "lat", "owner", "listing"];

const isSearch = ({ searchParams }: URL): boolean => searchFields.some((name) => searchParams.get(name));

/**
 * Lists the search and deletes the oldest copies. Called before the new copy is saved, so that no copy is missing in
 * the list.
 */
async function keepNewestSearches(
  store: Pick<OfflineStore, "updateSnapshot" | "removeSnapshot">,
  { key, epoch }: Pick<SavedRead, "key" | "epoch">,
  owner: string,
): Promise<void> {
  let old: string[] = [];
  const note = (saved: unknown): string[] | undefined => {
    const keys = Array.isArray(saved) ? saved.filter((one) => typeof one === "string") : [];
    old = [];
    // a search among the newest half keeps its place: searches that alternate cause no write
    if (keys.slice(0, mostSearches / 2).includes(key)) return undefined;
    const all = [key, ...keys.filter((one) => one !== key)];
    old = all.slice(mostSearches);
    return all.slice(0, mostSearches);
  };
  await store.updateSnapshot(owner, searchesPath, note, epoch);
  for (const path of old) await store.removeSnapshot(owner, path, epoch);
}

async function saveAnswer(
  store: CopyStore,
  { owner, key, epoch }: SavedRead & { owner: string },
  { response, data }: Answer,
  growing: GrowingCopy | null,
): Promise<Saving> {
  if (response.status === differenceStatus)
    return growing !== null && (await store.extendCopy(growing, data)) && growing;
  if (growsByRows(key)) return (await store.saveCopy(owner, key, data, epoch)) ?? false;
  return store.saveSnapshot(owner, key, data, epoch);
}

export interface Answer {
  response: Response;
  /** The parsed body of a JSON read. */
  data: unknown;
}

/**
 * Makes the saved copy follow what the server has just answered, which may be only a difference to `growing`. Tells
 * whether the copy is now this answer.
 */
export async function updateSavedCopy(
  store: CopyStore,
  read: SavedRead,
  answer: Answer,
  growing: GrowingCopy | null,
  waitUntil?: WaitUntil,
): Promise<Saving> {
  const { response, data } = answer;
  const { owner, key, epoch, url } = read;
  if (owner && [204, 403, 404, 410].includes(response.status)) await store.removeSnapshot(owner, key, epoch);
  if (!response.ok || response.status === 204 || response.status === 206) return false;
  if (url.pathname === "/api/me") return keepAccount(store, key, data, epoch);
  if (offlineMediaPath(url.pathname)) {
    await keepMedia(store, read, response, waitUntil);
    return false;
  }
  if (!owner || isInNewestList(url)) return false;
  if (isSearch(url)) await keepNewestSearches(store, read, owner);
  const saving = await saveAnswer(store, { ...read, owner }, answer, growing);
  if (url.pathname === "/api/thread") {
    const page = response.status === differenceStatus && isDifference(data) ? { messages: data.rows } : data;
    await followHistoryPage(store, conversationOfRead({ ...read, owner }), page);
  }
  // only the whole list tells which statuses are gone, a search doesn't
  if (key === "/api/posts?kind=story") await followStatuses(store, { owner, epoch }, data);
  return saving;
}
