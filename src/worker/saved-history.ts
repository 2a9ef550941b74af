import { historyPages } from "../kit/history-pages";
import { isRecord } from "../kit/records";
import type { ChatAddress } from "../model/chat-address";
import type { OfflineIdentity, OfflineStore } from "../store/offline-store";
import type { OpenedRecord } from "../store/sealed-records";

/**
 * The history of one conversation, as far as the device has kept its plain pages without a gap from the newest one on.
 */
export interface SavedHistory {
  /** The messages, the oldest first. */
  messages: SavedMessage[];
  /** When the youngest of the pages was saved. */
  saved: number;
  ttl: unknown;
  capabilities: unknown;
  /** Which kinds of cards (polls, events) the conversation has. Without this field the screen loads none. */
  cards: unknown;
  pages: number;
  /** Whether the first message of the conversation is among them. */
  complete: boolean;
}

export interface SavedMessage extends Record<string, unknown> {
  id: string;
}

type SavedPage = Record<string, unknown> & { messages: unknown[]; nextCursor?: unknown };

export type HistoryStore = Pick<OfflineStore, "loadSnapshots" | "listSnapshots">;

/** How many pages are read at once: enough to keep the database busy, and few enough for the memory of a phone. */
const pagesAtOnce = 16;
const olderPages = "/api/thread?before=";

const isMessage = (value: unknown): value is SavedMessage => isRecord(value) && typeof value.id === "string";
const isPage = (value: unknown): value is SavedPage => isRecord(value) && Array.isArray(value.messages);

/** Where the saved copy of a plain history page lies. */
const pagePath = ({ scope, target }: ChatAddress, before?: string): string =>
  `/api/thread?${new URLSearchParams({ ...(before !== undefined && { before }), scope, target })}`;

/** The older pages that the device has, by the address of the newest one. */
type OlderPages = ReadonlyMap<string, readonly string[]>;

async function listOlderPages(store: HistoryStore, owner: string): Promise<OlderPages> {
  const older = new Map<string, string[]>();
  for (const path of await store.listSnapshots(owner, olderPages)) {
    const newest = `/api/thread?${path.slice(path.indexOf("&") + 1)}`;
    const pages = older.get(newest) ?? [];
    older.set(newest, pages);
    pages.push(path);
  }
  return older;
}

async function joinPages(
  copies: ReadonlyMap<string, OpenedRecord>,
  conversation: ChatAddress,
  maxPages: number,
): Promise<SavedHistory | null> {
  const found = new Map<string, SavedMessage>();
  let saved = 0;
  let newest: SavedPage | null = null;
  let pages = 0;
  let complete = false;

  async function readPage(before?: string): Promise<SavedPage | null> {
    const copy = copies.get(pagePath(conversation, before));
    if (!copy || !isPage(copy.value)) return null;
    saved = Math.max(saved, copy.saved);
    return copy.value;
  }

  for await (const { page, next, isLost } of historyPages(readPage)) {
    newest ??= page;
    for (const message of page.messages) {
      // the newer page knows of edits and deletions that came after the older one was saved
      if (isMessage(message) && !found.has(message.id)) found.set(message.id, message);
    }
    pages += 1;
    complete = next === null && !isLost;
    if (pages >= maxPages) break;
  }
  if (!newest) return null;
  const messages = [...found.values()].sort(
    (a, b) => Number(a.created) - Number(b.created) || a.id.localeCompare(b.id),
  );
  const { ttl = null, capabilities, cards } = newest;
  return { messages, saved, ttl, capabilities, cards, pages, complete };
}

/**
 * Reads the histories of several conversations. Their pages are read side by side, without waiting for the newer page
 * that names each of them. A conversation without pages gives null; the whole is null when the account has changed.
 */
async function readHistories(
  store: HistoryStore,
  { owner, epoch }: OfflineIdentity,
  conversations: readonly ChatAddress[],
  older: OlderPages,
  maxPages = 1000,
): Promise<(SavedHistory | null)[] | null> {
  const paths = conversations
    .map((conversation) => pagePath(conversation))
    .flatMap((newest) => [newest, ...(older.get(newest) ?? [])]);
  const copies = new Map<string, OpenedRecord>();
  for (let start = 0; start < paths.length; start += pagesAtOnce) {
    const some = paths.slice(start, start + pagesAtOnce);
    const { epoch: now, records } = await store.loadSnapshots(owner, some);
    if (now !== epoch || !records) return null;
    for (const [index, record] of records.entries()) if (record) copies.set(some[index] ?? "", record);
  }
  return Promise.all(conversations.map((conversation) => joinPages(copies, conversation, maxPages)));
}

/** Prepares reading the histories of many conversations: lists the saved pages once for all of them. */
export async function openSavedHistories(store: HistoryStore, identity: OfflineIdentity) {
  const older = await listOlderPages(store, identity.owner);
  return (conversations: readonly ChatAddress[]) => readHistories(store, identity, conversations, older);
}

export interface SavedHistoryOptions extends OfflineIdentity {
  store: HistoryStore;
  scope: string;
  target: string;
  maxPages?: number;
}

/** The saved history of one conversation; null when there is no page, or the account has changed meanwhile. */
export async function readSavedHistory({
  store,
  scope,
  target,
  maxPages,
  ...identity
}: SavedHistoryOptions): Promise<SavedHistory | null> {
  const older = maxPages === 1 ? new Map() : await listOlderPages(store, identity.owner);
  const conversation: ChatAddress = { scope: scope === "group" ? "group" : "chat", target };
  return (await readHistories(store, identity, [conversation], older, maxPages))?.[0] ?? null;
}
