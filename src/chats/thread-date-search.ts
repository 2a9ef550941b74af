import { historyPages } from "../kit/history-pages";
import { statusOf } from "../kit/records";
import type { ChatMessage, ThreadPage } from "./chat-records";
import { compareMessage } from "./thread-history";

/** What a search text means in a conversation: a day written as 05.01.2026, or words. */

export interface DateRange {
  /** Local midnight, in ms. */
  start: number;
  /** The next one. */
  end: number;
}

export function threadDateRange(text: string): DateRange | null {
  const [, day, month, year] = (/^(\d\d)\.(\d\d)\.(\d{4})$/.exec(text.trim()) ?? []).map(Number);
  if (!day || !month || !year) return null;
  const start = new Date(0, month - 1, day);
  // a two-digit year would count from 1900
  start.setFullYear(year, month - 1, day);
  if (start.getFullYear() !== year || start.getMonth() !== month - 1 || start.getDate() !== day) return null;
  const end = new Date(start);
  end.setDate(day + 1);
  return { start: start.getTime(), end: end.getTime() };
}

/** What the server is asked for. It knows no days: of those the device looks through the whole history. */
export const threadServerQuery = (text: string): string => (threadDateRange(text) ? "" : text);

export function threadSearchMatch({ created, body }: Pick<ChatMessage, "created" | "body">, text: string): boolean {
  const range = threadDateRange(text);
  if (range) return created >= range.start && created < range.end;
  return body.toLowerCase().includes(text.toLowerCase());
}

export interface ThreadDateOptions {
  /** The newest page. */
  initial: ThreadPage;
  query: string;
  /** The page before a cursor. */
  fetchPage: (before: string) => Promise<ThreadPage>;
  isCurrent: () => boolean;
  maxPages?: number;
}

/** The messages of a day, as one page; null when nobody waits for them any more. */
export async function collectThreadDate({
  initial,
  query,
  fetchPage,
  isCurrent,
  maxPages = 200,
}: ThreadDateOptions): Promise<ThreadPage | null> {
  const range = threadDateRange(query);
  if (!range) return initial;
  const found = new Map<string, ChatMessage>();
  let nextCursor: string | null = null;
  let pages = 0;
  let offline = false;
  let complete = false;

  async function read(before?: string): Promise<ThreadPage | null> {
    if (before === undefined) return initial;
    try {
      const page = await fetchPage(before);
      return Array.isArray(page.messages) ? page : null;
    } catch (error) {
      if (statusOf(error) === 401 || statusOf(error) === 403) throw error;
      return null;
    }
  }

  for await (const { page, next, isLost } of historyPages(read)) {
    if (!isCurrent()) return null;
    pages += 1;
    offline ||= page.offlineCache === true;
    // a day is small, the way to it may be long
    for (const message of page.messages) if (threadSearchMatch(message, query)) found.set(message.id, message);
    const isPassed = page.messages.some(({ created }) => created < range.start);
    complete = isPassed || (next === null && !isLost);
    nextCursor = complete ? null : next;
    if (complete || pages >= maxPages) break;
  }
  if (!isCurrent()) return null;
  return {
    ...initial,
    messages: [...found.values()].sort(compareMessage),
    nextCursor,
    dateSearchComplete: complete && !offline,
    dateSearchOffline: offline,
    dateSearchPages: pages,
  };
}
