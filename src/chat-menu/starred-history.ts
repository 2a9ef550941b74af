import { preparedAtOnce, type ReadPrepared } from "../chats/prepared-histories";
import { historiesAtOnce, historyPages } from "../kit/history-pages";
import { isAbort, statusOf } from "../kit/records";
import { serverNow } from "../kit/server-time";
import { sideBySide } from "../kit/side-by-side";
import type { ChatScope } from "../model/chat-address";
import { type ChatMessage, type InboxRow, isInboxRow, isThreadPage, type ThreadPage } from "../model/chat-records";

/** A message that the reader has starred, with the conversation that it stands in. */
export interface StarredMessage extends ChatMessage {
  chatName: string;
  chatId: string;
  chatScope: ChatScope;
}

export interface StarredProgress {
  /** The pages read so far. A history that lies on the device counts as one. */
  pages: number;
  /** Conversations read to their first message. */
  completed: number;
  /** Newest first. */
  items: StarredMessage[];
}

export interface StarredHistoryOptions {
  /** The conversations to go through. */
  inbox: unknown;
  /** Reads a path below /api/. */
  readThread: (path: string) => Promise<unknown>;
  /** Histories that lie on the device. */
  readPrepared?: ReadPrepared;
  isCurrent?: () => boolean;
  /** After each page. */
  onProgress?: (progress: StarredProgress) => void;
  clock?: () => number;
}

const byAge = (one: ChatMessage, other: ChatMessage): number =>
  other.created - one.created || (one.id < other.id ? -1 : Number(one.id > other.id));

/**
 * Goes through whole conversations for the starred messages, several at a time. Fails in the end when one of them couldn't
 * be read to its first message; what the others hold has gone to `onProgress`.
 */
export async function collectStarredHistory({
  inbox,
  readThread,
  readPrepared = async () => new Map(),
  isCurrent = () => true,
  onProgress,
  clock = serverNow,
}: StarredHistoryOptions): Promise<StarredProgress> {
  if (!Array.isArray(inbox)) throw new Error("Не удалось получить список переписок");
  const chats = new Map(inbox.filter(isInboxRow).map((row) => [`${row.scope}/${row.id}`, row]));
  const found: StarredMessage[] = [];
  const failures: unknown[] = [];
  let pages = 0;
  let completed = 0;

  function needCurrent(): void {
    if (!isCurrent()) throw new DOMException("Поиск остановлен", "AbortError");
  }
  const isAlive = ({ expires }: ChatMessage) => typeof expires !== "number" || expires > clock();
  const progress = (): StarredProgress => ({
    pages,
    completed,
    items: found.filter(isAlive).sort(byAge),
  });

  function keepStarred({ scope, id, name }: InboxRow, messages: readonly ChatMessage[]): void {
    for (const message of messages)
      if (message.favorite && !message.deleted)
        found.push({ ...message, chatName: name, chatId: id, chatScope: scope });
  }

  /** Searches the histories on the device; gives the conversations that only the server has. */
  async function searchHere(some: readonly InboxRow[]): Promise<InboxRow[]> {
    needCurrent();
    // a device that can't be read leaves all of them to the server
    const prepared = await readPrepared(some).catch(() => new Map<string, ChatMessage[]>());
    needCurrent();
    for (const chat of some) keepStarred(chat, prepared.get(chat.id) ?? []);
    pages += prepared.size;
    completed += prepared.size;
    if (prepared.size > 0) onProgress?.(progress());
    return some.filter(({ id }) => !prepared.has(id));
  }

  async function searchChat(chat: InboxRow): Promise<void> {
    const { scope, id } = chat;
    const met = new Set<string>();
    const readPage = async (before?: string): Promise<ThreadPage> => {
      needCurrent();
      const fields = new URLSearchParams({ scope, target: id, ...(before !== undefined && { before }) });
      const page = await readThread(`thread?${fields}`);
      needCurrent();
      if (!isThreadPage(page)) throw new Error("Не удалось прочитать историю переписки");
      return page;
    };
    for await (const { page, next, isLost } of historyPages(readPage)) {
      const fresh = page.messages.filter(
        (message) => typeof message?.id === "string" && !met.has(message.id) && met.add(message.id),
      );
      keepStarred(chat, fresh);
      pages += 1;
      if (isLost) throw new Error("Не удалось проверить всю историю. Повторите поиск");
      if (next === null) completed += 1;
      onProgress?.(progress());
    }
  }

  // a failure in one conversation doesn't end the search in the others
  const searchNext = (chat: InboxRow) =>
    searchChat(chat).catch((error: unknown) => {
      if (isAbort(error) || statusOf(error) === 401) throw error;
      failures.push(error);
    });
  const all = [...chats.values()];
  const left: InboxRow[] = [];
  for (let start = 0; start < all.length; start += preparedAtOnce)
    left.push(...(await searchHere(all.slice(start, start + preparedAtOnce))));
  await sideBySide(left, historiesAtOnce, searchNext);
  needCurrent();
  if (failures.length > 0) throw failures[0];
  return progress();
}
