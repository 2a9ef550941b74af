import { readFresh } from "../kit/fresh-read";
import { historyPages } from "../kit/history-pages";
import { isRecord } from "../kit/records";
import type { ChatScope } from "../model/chat-address";
import { isCurrentIdentity } from "../store/device-record";
import type { CachedFileEntry, RemovedFiles } from "../store/downloaded-files";
import type { OfflineIdentity, OfflineStore } from "../store/offline-store";
import { rememberClearedFiles } from "./offline-media-mode";

/**
 * Deletes downloaded attachments of chosen conversations from the device. A copy may go only when the server has just
 * shown that its message is no favourite.
 */

export interface CleanupThread {
  scope: ChatScope;
  id: string;
}

export interface CacheCleanupPlan extends OfflineIdentity {
  threads: readonly CleanupThread[];
  /** The copies that may be deleted. */
  entries: CachedFileEntry[];
  /** The space that becomes free. */
  bytes: number;
  /** How many of them free no space, because something else needs their bytes. */
  heldFiles: number;
  /** How many copies stay because their message is a favourite. */
  protectedFiles: number;
  /** How many copies stay because it is unknown whether their message is a favourite. */
  unknownFiles: number;
}

export type CacheCleanupResult = RemovedFiles & Pick<CacheCleanupPlan, "protectedFiles" | "unknownFiles">;

export interface ChatCacheCleanupOptions {
  store: Pick<
    OfflineStore,
    "offlineIdentity" | "inspectDownloadedChatFiles" | "removeDownloadedChatFiles" | "updateSnapshot"
  >;
  /** Reads one page of a history from the server, never from a copy. */
  read?: (query: URLSearchParams, owner: string) => Promise<unknown>;
}

const mostPages = 1000;

const readHistory = (query: URLSearchParams, owner: string): Promise<unknown> =>
  readFresh(`thread?${query}`, owner, { timeoutMs: 20_000 }).catch(() => {
    throw new Error("Для проверки избранного подключитесь к серверу. Кэш не очищен.");
  });

/** Whether a message is a favourite; undefined when the server didn't say. */
type Favorite = boolean | undefined;

function readFavorite(value: unknown): Favorite {
  if (value === 1 || value === true) return true;
  return value === 0 || value === false ? false : undefined;
}

/** Joins what two pages say about a message, one of them perhaps from before a change. In doubt its file stays. */
function merge(one: Favorite, other: Favorite): Favorite {
  if (one || other) return true;
  return one === undefined ? one : other;
}

function checkThreads(threads: readonly CleanupThread[]): CleanupThread[] {
  const isSound = ({ scope, id }: CleanupThread) =>
    (scope === "chat" || scope === "group") && typeof id === "string" && id.length >= 1 && id.length <= 200;
  if (!threads.every(isSound)) throw new Error("Неверная переписка");
  return [...new Map(threads.map((thread) => [`${thread.scope}/${thread.id}`, thread])).values()];
}

export function createChatCacheCleanup({ store, read = readHistory }: ChatCacheCleanupOptions) {
  async function requireAccount(identity: OfflineIdentity, sentence = "Аккаунт изменился"): Promise<void> {
    if (!(await isCurrentIdentity(store, identity))) throw new Error(sentence);
  }

  /** Reads for every message of the conversation whether it is a favourite. Fails when a page is missing. */
  async function readFavorites(identity: OfflineIdentity, { scope, id }: CleanupThread) {
    const favorites = new Map<string, Favorite>();
    let pages = 0;
    async function readPage(before?: string) {
      await requireAccount(identity);
      const page = await read(new URLSearchParams({ scope, target: id, ...(before && { before }) }), identity.owner);
      if (!isRecord(page) || !Array.isArray(page.messages) || page.offlineCache || page.offlineSearch)
        throw new Error("Не удалось проверить избранное. Кэш не очищен.");
      return { messages: page.messages.filter(isRecord), nextCursor: page.nextCursor };
    }
    for await (const { page, next, isLost } of historyPages(readPage)) {
      for (const message of page.messages) {
        if (typeof message.id !== "string") continue;
        const favorite = readFavorite(message.favorite);
        const isKnown = favorites.has(message.id);
        favorites.set(message.id, isKnown ? merge(favorites.get(message.id), favorite) : favorite);
      }
      if (next === null && !isLost) return favorites;
      pages += 1;
      if (pages >= mostPages) break;
    }
    throw new Error("Не удалось проверить всю переписку. Кэш не очищен.");
  }

  async function plan(owner: string, epoch: number, wanted: readonly CleanupThread[]): Promise<CacheCleanupPlan> {
    const identity = { owner, epoch };
    await requireAccount(identity, "Аккаунт изменился. Откройте настройки заново.");
    const threads = checkThreads(wanted);
    const copies = await store.inspectDownloadedChatFiles(owner, epoch);
    if (!copies) throw new Error("Не удалось проверить кэш аккаунта");
    const entries: CachedFileEntry[] = [];
    let protectedFiles = 0;
    let unknownFiles = 0;
    for (const thread of threads) {
      const own = copies
        .map((entry) => ({ entry, address: new URL(entry.path, "https://device.invalid").searchParams }))
        .filter(({ address }) => address.get("scope") === thread.scope && address.get("target") === thread.id);
      if (own.length === 0) continue;
      const favorites = await readFavorites(identity, thread);
      for (const { entry, address } of own) {
        const isFavorite = favorites.get(address.get("message") ?? "");
        if (isFavorite) protectedFiles += 1;
        else if (isFavorite === undefined) unknownFiles += 1;
        else entries.push(entry);
      }
    }
    await requireAccount(identity);
    const free = entries.filter(({ isHeld }) => !isHeld);
    const bytes = free.reduce((sum, entry) => sum + entry.bytes, 0);
    const heldFiles = entries.length - free.length;
    return { owner, epoch, threads, entries, bytes, heldFiles, protectedFiles, unknownFiles };
  }

  return {
    plan,

    /** Checks everything again, and deletes the approved copies that still may go. */
    async clear(approved: CacheCleanupPlan): Promise<CacheCleanupResult> {
      const { owner, epoch, threads } = approved;
      const { entries, protectedFiles, unknownFiles } = await plan(owner, epoch, threads);
      const etags = new Map(entries.map(({ path, etag }) => [path, etag]));
      const agreed = approved.entries.filter(({ path, etag }) => etags.get(path) === etag);
      const paths = agreed.map(({ path }) => path);
      // noted before the deletion: a running preparation would download the files again
      const isRemembered = await rememberClearedFiles(store, { owner, epoch }, paths);
      const removed = isRemembered && (await store.removeDownloadedChatFiles(owner, agreed, epoch));
      if (!removed) throw new Error("Аккаунт изменился. Кэш не очищен.");
      return { ...removed, protectedFiles, unknownFiles };
    },
  };
}
