import { historyPages } from "../kit/history-pages";
import { statusOf } from "../kit/records";
import { createTextSearch, foldText } from "../kit/search-text";
import type { ChatMessage, ThreadPage } from "../model/chat-records";
import type { ThreadSearchWish } from "./shown-history";
import { compareMessage } from "./thread-history";

/** Searches a conversation for words, or for a day that is written as 05.01.2026. */

export interface DateRange {
  /** Local midnight, in ms. */
  start: number;
  /** Local midnight of the next day. */
  end: number;
}

export function threadDateRange(text: string): DateRange | null {
  const [, day, month, year] = (/^(\d\d)\.(\d\d)\.(\d{4})$/.exec(text.trim()) ?? []).map(Number);
  if (!day || !month || !year) return null;
  const start = new Date(0, 0);
  // a year below 100 would count from 1900 in the constructor
  start.setFullYear(year, month - 1, day);
  if (start.getFullYear() !== year || start.getMonth() !== month - 1 || start.getDate() !== day) return null;
  const end = new Date(start);
  end.setDate(day + 1);
  return { start: start.getTime(), end: end.getTime() };
}

/** The search text for the server; empty for a day, which the server can't search for. */
export const threadServerQuery = (text: string): string => (threadDateRange(text) ? "" : text);

export function threadSearchMatch({ created, body }: Pick<ChatMessage, "created" | "body">, text: string): boolean {
  const range = threadDateRange(text);
  if (range) return created >= range.start && created < range.end;
  return createTextSearch(text)(foldText(body));
}

/** Whether the page has to search the whole history itself, because the server can't search for this. */
export const needsWholeHistory = ({ search, starredOnly }: ThreadSearchWish): boolean =>
  starredOnly || threadDateRange(search) !== null;

export interface ThreadDateOptions {
  /** The newest page. */
  initial: ThreadPage;
  /** The search text. */
  query: string;
  starredOnly?: boolean;
  /** The page before a cursor. */
  fetchPage: (before: string) => Promise<ThreadPage>;
  isCurrent: () => boolean;
  /** Called with all matches so far, whenever there are new ones. */
  onFound?: (messages: ChatMessage[]) => void;
  /** Called while the search goes on, with the time of the oldest message that was checked. */
  onReached?: (created: number) => void;
  maxPages?: number;
}

/** Collects the messages of a day, or the starred ones, as one page; null if they are no longer wanted. */
export async function collectThreadDate({
  initial,
  query,
  starredOnly = false,
  fetchPage,
  isCurrent,
  onFound = () => {},
  onReached = () => {},
  maxPages = 200,
}: ThreadDateOptions): Promise<ThreadPage | null> {
  const start = threadDateRange(query)?.start ?? 0;
  const found = new Map<string, ChatMessage>();
  const result = { dateSearchComplete: false, dateSearchOffline: false, dateSearchPages: 0 };
  let nextCursor: string | null = null;
  const messages = () => [...found.values()].sort(compareMessage);

  async function readPage(before?: string): Promise<ThreadPage | null> {
    if (before === undefined) return initial;
    return fetchPage(before).catch((error: unknown) => {
      if (statusOf(error) === 401 || statusOf(error) === 403) throw error;
      return null;
    });
  }

  for await (const { page, next, isLost } of historyPages(readPage)) {
    if (!isCurrent()) return null;
    result.dateSearchPages += 1;
    result.dateSearchOffline ||= page.offlineCache === true || page.offlineSearch === true;
    // keeps only the matches, because the history may be long
    const matches = page.messages.filter(
      (message) => (!starredOnly || (message.favorite && !message.deleted)) && threadSearchMatch(message, query),
    );
    for (const message of matches) found.set(message.id, message);
    const isPassed = page.messages.some(({ created }) => created < start);
    result.dateSearchComplete = isPassed || (next === null && !isLost);
    nextCursor = result.dateSearchComplete ? null : next;
    if (result.dateSearchComplete || result.dateSearchPages >= maxPages) break;
    if (matches.length > 0) onFound(messages());
    if (page.messages[0]) onReached(page.messages[0].created);
  }
  if (!isCurrent()) return null;
  result.dateSearchComplete &&= !result.dateSearchOffline;
  return { ...initial, ...result, messages: messages(), nextCursor };
}
