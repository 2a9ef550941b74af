import { historiesAtOnce, historyPages } from "../kit/history-pages";
import { isAbort, statusOf } from "../kit/records";
import { sideBySide } from "../kit/side-by-side";
import type { ChatScope } from "../store/chat-address";
import { type ChatMessage, type InboxRow, isInboxRow, isThreadPage, type ThreadPage } from "./chat-records";

/** A message that the reader has starred, with the conversation that it stands in. */
export interface StarredMessage extends ChatMessage {
  chatName: string;
  chatId: string;
  chatScope: ChatScope;
}

export interface StarredProgress {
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
  isCurrent = () => true,
  onProgress,
  clock = Date.now,
}: StarredHistoryOptions): Promise<StarredProgress> {
  if (!Array.isArray(inbox)) throw new Error("Не удалось получить список переписок");
  const chats = new Map(inbox.filter(isInboxRow).map((row) => [`${row.scope}/${row.id}`, row]));
  const found: StarredMessage[] = [];
  const failures: unknown[] = [];
  let pages = 0;
  let completed = 0;

  function check(): void {
    if (!isCurrent()) throw new DOMException("Поиск остановлен", "AbortError");
  }
  const isAlive = ({ expires }: ChatMessage) => typeof expires !== "number" || expires > clock();
  const progress = (): StarredProgress => ({
    pages,
    completed,
    items: found.filter(isAlive).sort(byAge),
  });

  async function search({ scope, id, name }: InboxRow): Promise<void> {
    const met = new Set<string>();
    const read = async (before?: string): Promise<ThreadPage> => {
      check();
      const fields = new URLSearchParams({ scope, target: id, ...(before !== undefined && { before }) });
      const page = await readThread(`thread?${fields}`);
      check();
      if (!isThreadPage(page)) throw new Error("Не удалось прочитать историю переписки");
      return page;
    };
    for await (const { page, next, isLost } of historyPages(read)) {
      for (const message of page.messages) {
        if (typeof message?.id !== "string" || met.has(message.id)) continue;
        met.add(message.id);
        if (message.favorite && !message.deleted)
          found.push({ ...message, chatName: name, chatId: id, chatScope: scope });
      }
      pages += 1;
      if (isLost) throw new Error("Не удалось проверить всю историю. Повторите поиск");
      if (next === null) completed += 1;
      onProgress?.(progress());
    }
  }

  // what one conversation refuses says nothing about the others
  const searchNext = (chat: InboxRow) =>
    search(chat).catch((error: unknown) => {
      if (isAbort(error) || statusOf(error) === 401) throw error;
      failures.push(error);
    });
  await sideBySide(chats.values(), historiesAtOnce, searchNext);
  check();
  if (failures.length > 0) throw failures[0];
  return progress();
}
