/*
 * Answers a history search from the pages saved on the device. The address is checked first, then
 * the saved history is read for that owner and epoch, and its messages are filtered by the folded
 * words. The result has the form of a single history page; null means that the request doesn't fit
 * or that no history could be read.
 */
import { createTextSearch, foldText } from "../kit/search-text";
import { serverNow } from "../kit/server-time";
import { type HistoryStore, readSavedHistory, type SavedMessage } from "./saved-history";

export interface ThreadSearchOptions {
  store: HistoryStore;
  owner: string | null;
  epoch: number;
  url: URL;
  maxPages?: number;
  now?: number;
}

export interface ThreadSearchResult {
  /** When the youngest of the pages was saved. */
  saved: number;
  /** The found messages in the form of a history page. */
  value: {
    messages: SavedMessage[];
    nextCursor: null;
    ttl: unknown;
    offlineSearch: true;
    offlineSearchComplete: boolean;
    offlineSearchPages: number;
  };
}

const isText = (value: string | null, most: number): value is string =>
  value !== null && value.length >= 1 && value.length <= most;

/** Searches the saved history of one conversation for the words. */
export async function searchOfflineThread({
  store,
  owner,
  epoch,
  url,
  maxPages,
  now = serverNow(),
}: ThreadSearchOptions): Promise<ThreadSearchResult | null> {
  const fields = url.searchParams;
  const scope = fields.get("scope");
  const target = fields.get("target");
  const wanted = fields.get("q");
  if (!owner || (scope !== "chat" && scope !== "group") || !isText(target, 200) || !isText(wanted, 200)) return null;
  // The matches come as one page without a cursor, so there is no older page to ask for.
  if (fields.has("before")) return null;
  const history = await readSavedHistory({ store, owner, epoch, scope, target, maxPages });
  if (!history) return null;

  const isFound = createTextSearch(wanted);
  // A message whose `expires` equals `now` is already left out. Without a number there it doesn't
  // expire here, and a missing body counts as empty text.
  const isMatch = ({ deleted, expires, body }: SavedMessage) =>
    !deleted && !(typeof expires === "number" && expires <= now) && isFound(foldText(String(body ?? "")));
  // While `complete` is false, an empty list doesn't prove that the words never occurred.
  return {
    saved: history.saved,
    value: {
      messages: history.messages.filter(isMatch),
      nextCursor: null,
      ttl: history.ttl,
      offlineSearch: true,
      offlineSearchComplete: history.complete,
      offlineSearchPages: history.pages,
    },
  };
}
