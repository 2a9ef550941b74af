import { preparedAtOnce, type ReadPrepared } from "../chats/prepared-histories";
import { createReadHistories, type ReadHistories, type SearchedMessage } from "../chats/read-histories";
import { orElse } from "../kit/faults";
import { historiesAtOnce, historyPages } from "../kit/history-pages";
import { statusOf } from "../kit/records";
import { createTextSearch, foldText } from "../kit/search-text";
import { serverNow } from "../kit/server-time";
import { sideBySide } from "../kit/side-by-side";
import { unnamedAttachment } from "../model/attachment-names";
import { type ChatMessage, type InboxRow, isThreadPage, type ThreadPage } from "../model/chat-records";
import { inboxDateSearch, mayNameDate } from "./inbox-activity";

/** A message that was found somewhere in the conversations of the account. */
export interface InboxHistoryHit {
  chatId: string;
  chatName: string;
  messageId: string;
  body: string;
  created: number;
}

export interface InboxHistoryResult {
  /** The newest first. */
  hits: InboxHistoryHit[];
  pages: number;
  /** Every conversation was read to its first message, none of it from a copy. */
  complete: boolean;
  /** A page was a copy from this device. */
  offline: boolean;
}

export interface InboxHistoryOptions {
  chats: readonly InboxRow[];
  query: string;
  /** Reads a path of /api/ for the account. */
  read: (path: string) => Promise<unknown>;
  isCurrent: () => boolean;
  /** After each page. The hits are all so far, in the order in which they were found. */
  onProgress?: (pages: number, hits: readonly InboxHistoryHit[]) => void;
  /** The histories that earlier searches have read. */
  histories?: ReadHistories;
  /** Histories that lie on the device. */
  readPrepared?: ReadPrepared;
}

const mostPages = 100;
const longestWorkMs = 12;

export const newestFirst = (hits: readonly InboxHistoryHit[]): InboxHistoryHit[] =>
  [...hits].sort((one, other) => other.created - one.created);

/** The parts of a message that the search looks at. */
const searched = ({ id, body, created, expires, media }: ChatMessage): SearchedMessage => ({
  id,
  body: body ?? "",
  created,
  expires: expires ?? null,
  hasFile: Boolean(media),
});

/**
 * Looks for a text, or for the words of a date, in every message that the account can reach. Several conversations are read
 * at a time, in the order of the list. Undefined when nobody waits for it any more.
 */
export async function searchInboxHistory({
  chats,
  query,
  read,
  isCurrent,
  onProgress = () => {},
  histories = createReadHistories(),
  readPrepared = async () => new Map(),
}: InboxHistoryOptions): Promise<InboxHistoryResult | undefined> {
  const wanted = foldText(query).trim();
  const isFound = createTextSearch(query);
  const result: InboxHistoryResult = { hits: [], pages: 0, complete: true, offline: false };
  if (!wanted) return result;
  const isDate = mayNameDate(wanted);
  const failures: unknown[] = [];
  let pausedAt = performance.now();

  /** Pauses the search of what is in memory already, so that the page can draw and react. */
  async function breathe(): Promise<void> {
    if (performance.now() - pausedAt < longestWorkMs) return;
    await new Promise((done) => setTimeout(done));
    pausedAt = performance.now();
  }

  function searchMessages(chat: InboxRow, messages: readonly SearchedMessage[]): void {
    const now = serverNow();
    for (const { id, body, created, expires, hasFile } of messages) {
      if (expires !== null && expires <= now) continue;
      if (!isFound(foldText(body)) && !(isDate && inboxDateSearch(created).includes(wanted))) continue;
      const shown = body || (hasFile ? unnamedAttachment : "");
      result.hits.push({ chatId: chat.id, chatName: chat.name, messageId: id, body: shown, created });
    }
  }

  async function searchPages(chat: InboxRow): Promise<void> {
    const met = new Set<string>();
    const whole: SearchedMessage[] = [];
    let pages = 0;
    let isCopy = false;

    async function readPage(before?: string): Promise<ThreadPage | null> {
      if (!isCurrent()) return null;
      const fields = { scope: chat.scope, target: chat.id, ...(before !== undefined && { before }) };
      const page = await read(`thread?${new URLSearchParams(fields)}`);
      if (isThreadPage(page)) return isCurrent() ? page : null;
      failures.push(new Error("Не удалось прочитать историю переписки."));
      return null;
    }

    for await (const { page, next, isLost } of historyPages(readPage)) {
      // the newer page knows of a deletion that came after the older one was saved
      const fresh = page.messages.filter(({ id }) => typeof id === "string" && !met.has(id) && met.add(id));
      const left = fresh.filter(({ deleted }) => !deleted).map(searched);
      searchMessages(chat, left);
      whole.push(...left);
      pages += 1;
      result.pages += 1;
      isCopy ||= page.offlineCache === true;
      onProgress(result.pages, result.hits);
      if (next === null && !isLost) {
        if (isCopy) break;
        histories.keep(chat, whole);
        return;
      }
      if (pages >= mostPages) break;
    }
    result.offline ||= isCopy;
    result.complete = false;
  }

  /** Searches the histories on the device; gives the conversations that only the server has. */
  async function searchHere(some: readonly InboxRow[]): Promise<InboxRow[]> {
    const unknown = some.filter((chat) => !histories.find(chat));
    // a device that can't be read leaves all to the server
    const prepared = unknown.length > 0 ? await readPrepared(unknown).catch(orElse(null)) : null;
    const left: InboxRow[] = [];
    for (const chat of some) {
      if (!isCurrent()) return [];
      const whole = prepared
        ?.get(chat.id)
        ?.filter(({ deleted }) => !deleted)
        .map(searched);
      if (whole) histories.keep(chat, whole);
      const messages = whole ?? histories.find(chat);
      if (messages) searchMessages(chat, messages);
      else left.push(chat);
      await breathe();
    }
    if (left.length < some.length) onProgress(result.pages, result.hits);
    return left;
  }

  const left: InboxRow[] = [];
  for (let start = 0; start < chats.length && isCurrent(); start += preparedAtOnce)
    left.push(...(await searchHere(chats.slice(start, start + preparedAtOnce))));

  await sideBySide(left, historiesAtOnce, async (chat) => {
    if (!isCurrent() || failures.some((failure) => statusOf(failure) === 401)) return;
    try {
      await searchPages(chat);
    } catch (error) {
      result.complete = false;
      // without a connection a conversation may simply not be on the device
      if ([401, 403].includes(statusOf(error))) failures.push(error);
    }
  });
  if (!isCurrent()) return undefined;
  if (failures.length > 0) throw failures[0];
  return { ...result, hits: newestFirst(result.hits) };
}
