import { orElse, reportFault, unheard } from "../kit/faults";
import { isRecord, textOf } from "../kit/records";
import { sameData } from "../kit/same-data";
import { isCurrentIdentity } from "../store/device-record";
import type { OfflineIdentity, OfflineStore, RecordStore } from "../store/offline-store";
import { keptReadAt } from "./kept-reads";
import { visibleListingRows } from "./listing-rows";
import { searchOfflineListings } from "./offline-listings";
import { applyOfflineMessageMarks } from "./offline-message-marks";
import { offlineBinaryReply, offlineError, offlineMediaPath, offlineReply, offlineVisible } from "./offline-policy";
import { searchOfflineThread } from "./offline-thread-search";
import type { SavedAccess } from "./saved-access";
import type { HistoryStore } from "./saved-history";
import { conversationOfRead, refuse, type SavedRead } from "./saved-read";
import { isAttachmentGone, viewSaved } from "./saved-view";
import { cachedAroundWindow, savedWindow } from "./saved-window";
import { hasStatusEnded } from "./status-files";

export interface SavedAnswer {
  /** The saved copy when its status is ok, else a refusal. */
  response: Response;
  /** When the copy was saved, in ms. */
  saved?: number;
  /** The version of the copy, when that is exactly what the server has answered to this read. */
  whole?: string | null;
  /** Set when saved copies lose something that has ended. */
  isTrimmed?: boolean;
}

export type AnswerStore = HistoryStore &
  RecordStore &
  Pick<OfflineStore, "trimSnapshot"> & {
    /** Answers a read of a large file, which the device keeps in parts; null for any other file. */
    answerLargeFile?: (identity: OfflineIdentity, read: LargeFileRead) => Promise<Response | null>;
  };

export interface LargeFileRead {
  url: URL;
  /** The request's Range header. */
  range: string | null;
}

const refusal = (text: string): SavedAnswer => ({ response: offlineError(text) });

/** The search inside a conversation, over its saved history. */
async function searchThread(store: AnswerStore, read: SavedRead): Promise<SavedAnswer | null> {
  const { owner, epoch, url } = read;
  if (!owner || url.pathname !== "/api/thread" || !url.searchParams.get("q")) return null;
  const found = await searchOfflineThread({ store, owner, epoch, url }).catch(orElse(null));
  if (!found) return null;
  const { value, saved } = found;
  const conversation = conversationOfRead({ ...read, owner });
  const messages = await applyOfflineMessageMarks(store, { ...conversation, messages: value.messages });
  if (!messages) return refusal("Аккаунт изменился");
  const left = { ...value, messages: messages.filter(({ deleted }) => !deleted) };
  return { response: offlineReply(offlineVisible(url.pathname, left), saved), saved };
}

async function searchListings(store: AnswerStore, { owner, epoch, url }: SavedRead): Promise<SavedAnswer | null> {
  const found = await searchOfflineListings({ store, owner, epoch, url }).catch(orElse(null));
  if (!found || !owner) return null;
  const { value, saved } = found;
  return {
    response: offlineReply(visibleListingRows(value, { owner, mine: url.searchParams.get("mine") }), saved),
    saved,
  };
}

/**
 * The refusal for a card that was read by its id alone. Its address names no conversation, so the copy itself is asked.
 */
async function cardRefusal(access: SavedAccess, read: SavedRead, value: unknown): Promise<Response | null> {
  const { pathname, searchParams } = read.url;
  if (!keptReadAt(pathname)?.isAlone || searchParams.has("scope") || !isRecord(value)) return null;
  const conversation = new URLSearchParams({ scope: textOf(value.scope), target: textOf(value.target) });
  return access.refusal({ ...read, url: new URL(`/api/thread?${conversation}`, read.url) });
}

/**
 * Takes out of the saved copies what has ended, so that no clock brings it back. A message can stand in several copies:
 * in a page of its conversation, and in windows around others.
 */
async function dropEnded(store: AnswerStore, { owner, epoch, url, key }: SavedRead & { owner: string }): Promise<void> {
  const { pathname, searchParams: fields } = url;
  const isBeside = (path: string) => {
    const its = new URL(path, url).searchParams;
    return ["scope", "target"].every((name) => its.get(name) === fields.get(name));
  };
  const drop = (value: unknown) => {
    const left = offlineVisible(pathname, value);
    return value === null || sameData(left, value) ? undefined : left;
  };
  const isThread = pathname === "/api/thread";
  const paths = isThread ? (await store.listSnapshots(owner, `${pathname}?`)).filter(isBeside) : [key];
  for (const path of paths) await store.trimSnapshot(owner, path, drop, epoch);
}

async function showCopy(
  store: AnswerStore,
  access: SavedAccess,
  { owner, ...read }: SavedRead,
): Promise<SavedAnswer | null> {
  const { request, url, key, epoch } = read;
  if (!owner) return null;
  if (await isAttachmentGone(store, { ...read, owner })) return refusal("Вложение удалено из переписки");
  if (url.pathname.startsWith("/api/files/") && (await hasStatusEnded(store, owner, key)))
    return refusal("Срок показа статуса закончился");
  const range = request.headers.get("range");
  const large = await store.answerLargeFile?.({ owner, epoch }, { url, range }).catch(orElse(null));
  if (large) return { response: large };
  const own = await store.loadSnapshot(owner, key).catch(orElse(null));
  const kept = own ?? (await cachedAroundWindow(store, { owner, epoch, url }).catch(orElse(null)));
  const copy = (await savedWindow(store, { owner, epoch, url }, kept?.saved).catch(orElse(null))) ?? kept;
  if (copy?.epoch !== epoch) return null;
  const { value, saved } = copy;
  if (offlineMediaPath(url.pathname)) {
    if (!(value instanceof Blob)) return null;
    const download = url.searchParams.get("download") === "1";
    return { response: offlineBinaryReply(value, { range, download }), saved };
  }
  const closed = await cardRefusal(access, { ...read, owner }, value);
  if (closed) return { response: closed };
  const view = await viewSaved(store, { ...read, owner }, value);
  if ("refusal" in view) return refusal(view.refusal);
  const shown = offlineVisible(url.pathname, view.value);
  const isTrimmed = !sameData(shown, view.value);
  // nobody waits for that: the answer is without it already
  if (isTrimmed) dropEnded(store, { ...read, owner }).catch(unheard);
  return {
    response: offlineReply(shown, saved),
    saved,
    isTrimmed,
    whole: copy === own && sameData(shown, value) ? copy.etag : null,
  };
}

/** The device's own answer to a read; null when it has none. */
export async function findSavedAnswer(
  store: AnswerStore,
  access: SavedAccess,
  read: SavedRead,
): Promise<SavedAnswer | null> {
  const closed = await access.refusal(read);
  if (closed) return { response: closed };
  const answer =
    (await searchThread(store, read)) ?? (await searchListings(store, read)) ?? (await showCopy(store, access, read));
  if (!answer?.response.ok) return answer;
  try {
    if (await isCurrentIdentity(store, read)) return answer;
    return { response: refuse(409, "Аккаунт изменился. Откройте сохранённые данные заново.") };
  } catch (error) {
    reportFault(error);
    return refusal("Не удалось подтвердить доступ к сохранённым данным.");
  }
}
