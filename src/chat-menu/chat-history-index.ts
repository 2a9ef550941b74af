import type { App } from "../app/app";
import type { OpenThread } from "../chats/open-thread";
import { historyPages } from "../kit/history-pages";
import { findLinks } from "../kit/message-links";
import type { ChatAddress } from "../model/chat-address";
import { type ChatMessage, isThreadPage, type ThreadPage } from "../model/chat-records";

export interface HistoryRequest extends ChatAddress {
  before?: string;
}

/** What was read of a conversation, from a page on back in time. */
export interface HistoryCollection {
  /** The first message of the conversation was reached. */
  complete: boolean;
  /** Nobody waits for the result any more, so it holds nothing. */
  cancelled: boolean;
  /** A page was a copy from this device. */
  offline: boolean;
  /** Pages newest first, each in its own order; one copy of each message. */
  messages: ChatMessage[];
  pages: number;
  /** The cursor at which the reading can go on. */
  nextCursor?: string;
  /** Why the reading ended too early: the failure of a read, or an error that names the limit. */
  error?: unknown;
}

const pageLimit = "HISTORY_PAGE_LIMIT";

/** Whether the reading ended only because it had reached `maxPages`. */
export const isPageLimit = ({ error }: HistoryCollection): boolean =>
  error instanceof Error && error.message === pageLimit;

export interface HistoryCollectionOptions extends ChatAddress {
  readPage: (request: HistoryRequest) => Promise<unknown>;
  isCurrent: () => boolean;
  /** At most 100, which is also the default. */
  maxPages?: number;
  before?: string;
}

const mostPages = 100;

/** Reads a conversation page by page, from the newest one or from `before` on. */
export async function collectChatHistory({
  readPage,
  isCurrent,
  scope,
  target,
  maxPages = mostPages,
  before,
}: HistoryCollectionOptions): Promise<HistoryCollection> {
  if (!target || !Number.isInteger(maxPages) || maxPages < 1 || maxPages > mostPages)
    throw new Error("INVALID_HISTORY_REQUEST");
  if (before === "" || (before?.length ?? 0) > 3000) throw new Error("INVALID_HISTORY_CURSOR");

  const messages = new Map<string, ChatMessage>();
  const found = { complete: false, cancelled: false, offline: false, pages: 0 };
  let nextCursor = before;
  let error: unknown;

  async function readNext(cursor?: string): Promise<ThreadPage | null> {
    if (!isCurrent()) return null;
    const page = await readPage({ scope, target, ...(cursor !== undefined && { before: cursor }) }).catch(
      (failure: unknown) => {
        error = failure;
      },
    );
    if (error !== undefined || !isCurrent()) return null;
    if (!isThreadPage(page)) throw new Error("INVALID_HISTORY_PAGE");
    return page;
  }

  for await (const { page, next, isLost } of historyPages(readNext, before)) {
    found.pages += 1;
    found.offline ||= page.offlineCache === true;
    for (const message of page.messages)
      if (typeof message?.id === "string" && !messages.has(message.id)) messages.set(message.id, message);
    nextCursor = next ?? undefined;
    found.complete = next === null && !isLost;
    if (isLost) error = new Error("HISTORY_CURSOR_LOOP");
    if (next === null || found.pages < maxPages) continue;
    error = new Error(pageLimit);
    break;
  }
  if (!isCurrent()) return { ...found, complete: false, cancelled: true, offline: false, messages: [] };
  return { ...found, messages: [...messages.values()], nextCursor, error };
}

/** Reads the open conversation in the same way, with the messages that have just arrived. */
export const collectOpenHistory = (
  { api }: Pick<App, "api">,
  { owner, address }: OpenThread,
  options: Pick<HistoryCollectionOptions, "isCurrent" | "maxPages" | "before">,
): Promise<HistoryCollection> =>
  collectChatHistory({
    ...address,
    ...options,
    readPage: (request) =>
      api(`thread?${new URLSearchParams({ ...request })}`, undefined, owner, { serverFirst: true }),
  });

export interface HistoryLink {
  messageId: string;
  created: number;
  url: string;
}

export interface HistoryIndex {
  /** Messages with a picture, a film or a sound. */
  media: ChatMessage[];
  /** Messages with any other attachment. */
  documents: ChatMessage[];
  links: HistoryLink[];
}

/** The web addresses of a text, each once. */
export const messageLinks = (text: string): string[] => [...new Set([...findLinks(text)].map(({ target }) => target))];

/** Sorts the attachments and links of messages. */
export function indexHistory(messages: readonly ChatMessage[]): HistoryIndex {
  const index: HistoryIndex = { media: [], documents: [], links: [] };
  const met = new Set<string>();
  for (const message of messages) {
    const { id, created, deleted, media, media_mime: mime = "", body } = message;
    if (deleted || met.has(id)) continue;
    met.add(id);
    if (media) index[/^(image|video|audio)\//i.test(mime) ? "media" : "documents"].push(message);
    for (const url of messageLinks(body)) index.links.push({ messageId: id, created, url });
  }
  return index;
}
