/*
 * Answers requests for a history window from saved data, in two ways. One reads the saved plain
 * pages as a list, picks a range of indexes and makes new cursors from the messages at its ends.
 * The other takes the saved newest window, drops the messages that may not be shown and keeps the
 * cursors as they were. Both need an owner and a saved copy whose `windowedHistory` is 1, and give
 * null when the asked place is not in it.
 */
import { isRecord } from "../kit/records";
import type { LoadedSnapshot, RecordStore } from "../store/offline-store";
import { applyOfflineMessageMarks } from "./offline-message-marks";
import { offlineCacheKey, offlineVisible } from "./offline-policy";
import { type HistoryStore, readSavedHistory, type SavedHistory, type SavedMessage } from "./saved-history";
import type { SavedRead } from "./saved-read";

const pageSize = 50;

const cursorOf = ({ created, id }: SavedMessage): string => JSON.stringify([created, id]);

/**
 * NaN for JSON that is no array: each comparison with it is false, so no message matches and `end`
 * puts the place at the end of the list.
 */
function timeOf(cursor: string): number {
  const place: unknown = JSON.parse(cursor);
  return Array.isArray(place) ? Number(place[0]) : Number.NaN;
}

/** The part of the history that the request asks for, as first and last index; null when it is not there. */
function findPart({ messages, complete }: SavedHistory, fields: URLSearchParams): [number, number] | null {
  const [around, before, after] = ["around", "before", "after"].map((name) => fields.get(name));
  const { length } = messages;
  // No match means that all messages are older than the cursor.
  const end = (index: number) => (index < 0 ? length : index);
  if (around) {
    const place = messages.findIndex(({ id }) => id === around);
    // Up to 25 messages on each side and the message itself: index 59 of 130 gives [34, 85], 51
    // messages.
    return place < 0 ? null : [Math.max(0, place - pageSize / 2), Math.min(length, place + pageSize / 2 + 1)];
  }
  if (after) {
    // `>` here and `>=` for `before` keep the cursor's own message out of both windows. After time
    // 30 the part begins with m31; before time 81 it ends with m80.
    const first = end(messages.findIndex(({ created }) => Number(created) > timeOf(after)));
    return [first, Math.min(length, first + pageSize)];
  }
  const last = before ? end(messages.findIndex(({ created }) => Number(created) >= timeOf(before))) : length;
  // Nothing before the cursor is a true answer only if the saved history reaches its beginning.
  // Otherwise older messages may exist, and an empty window would hide them.
  return last === 0 && !complete ? null : [Math.max(0, last - pageSize), last];
}

/**
 * Cuts a history window out of the saved plain pages, when they are newer than `since`. The screen asks for windows,
 * while the preparation for offline use saves plain pages.
 */
export async function savedWindow(
  store: HistoryStore,
  { owner, epoch, url }: Pick<SavedRead, "owner" | "epoch" | "url">,
  since = 0,
): Promise<LoadedSnapshot | null> {
  const fields = url.searchParams;
  const scope = fields.get("scope");
  const target = fields.get("target");
  if (!owner || url.pathname !== "/api/thread" || fields.get("window") !== "1" || !scope || !target) return null;
  const conversation = { store, owner, epoch, scope, target };
  // One page is enough to check age and capability, and also to answer a request for the newest
  // window. The longer read follows only when a place is named.
  const newest = await readSavedHistory({ ...conversation, maxPages: 1 });
  if (!newest || newest.saved <= since) return null;
  if (!isRecord(newest.capabilities) || newest.capabilities.windowedHistory !== 1) return null;

  const isNewest = !["around", "before", "after"].some((name) => fields.get(name));
  const history = isNewest ? newest : await readSavedHistory(conversation);
  const part = history && findPart(history, fields);
  if (!part) return null;
  const messages = history.messages.slice(...part);
  // At index 0 there is no previous message, and `previousCreated` is left out below.
  const [previous, first, last] = [history.messages[part[0] - 1], messages[0], messages.at(-1)];
  // Index 0 alone doesn't prove the beginning: while older pages are lacking, `beforeCursor` stays
  // set, so that the screen can ask on.
  const atOldest = part[0] === 0 && history.complete;
  const atNewest = part[1] === history.messages.length;
  const window = {
    beforeCursor: atOldest || !first ? null : cursorOf(first),
    afterCursor: atNewest || !last ? null : cursorOf(last),
    atOldest,
    atNewest,
    ...(previous && { previousCreated: previous.created }),
  };
  const { ttl, capabilities, cards, saved } = history;
  return { value: { messages, window, ttl, capabilities, cards }, saved, etag: null, epoch };
}

const mostMessages = 101;

/**
 * A history window around a message, taken from the saved newest window when the message lies in it. Its cursors stay
 * those of the saved window: no history is made up.
 */
export async function cachedAroundWindow(
  store: RecordStore,
  { owner, epoch, url }: Pick<SavedRead, "owner" | "epoch" | "url">,
): Promise<LoadedSnapshot | null> {
  const fields = url.searchParams;
  const around = fields.get("around") ?? "";
  const scope = fields.get("scope");
  const target = fields.get("target");
  if (!owner || url.pathname !== "/api/thread" || fields.get("window") !== "1") return null;
  if (fields.get("before") || fields.get("after") || fields.get("q")) return null;
  if (!around || around.length > 100 || (scope !== "chat" && scope !== "group") || !target) return null;

  // Works on a copy, so that the caller's `url` keeps its `around`.
  const newest = new URL(url);
  newest.searchParams.delete("around");
  const page = await store.loadSnapshot(owner, offlineCacheKey(newest));
  if (!page || !isRecord(page.value)) return null;
  const { window, capabilities, messages } = page.value;
  if (!isRecord(window) || !isRecord(capabilities) || capabilities.windowedHistory !== 1) return null;
  if (!Array.isArray(messages) || messages.length > mostMessages) return null;
  // The marks come before the search for `around`, so a deleted message can't be the anchor. If
  // they give null, the list becomes empty and the search finds nothing.
  const marked = await applyOfflineMessageMarks(store, { owner, epoch, scope, target, messages });
  const left = marked?.filter((message) => !message.deleted);
  const visible = offlineVisible("/api/thread", { ...page.value, messages: left ?? [] });
  if (!isRecord(visible) || !Array.isArray(visible.messages)) return null;
  if (!visible.messages.some((message) => isRecord(message) && message.id === around)) return null;
  return { ...page, value: { ...visible, window: { ...window, anchor: around, cachedRequest: "latest" } } };
}
