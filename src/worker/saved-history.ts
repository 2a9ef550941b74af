import { historyPages } from "../kit/history-pages";
import { isRecord } from "../kit/records";
import { isCurrentIdentity } from "../store/device-record";
import type { OfflineStore } from "../store/offline-store";

/** The history of one conversation, as far as the device has kept its plain pages without a gap from the newest one on. */
export interface SavedHistory {
  /** Oldest first. */
  messages: SavedMessage[];
  /** When the youngest of the pages was saved. */
  saved: number;
  ttl: unknown;
  capabilities: unknown;
  pages: number;
  /** The first message of the conversation is among them. */
  complete: boolean;
}

export interface SavedMessage extends Record<string, unknown> {
  id: string;
}

type SavedPage = Record<string, unknown> & { messages: unknown[]; nextCursor?: unknown };

export type HistoryStore = Pick<OfflineStore, "offlineIdentity" | "loadSnapshot">;

export interface SavedHistoryOptions {
  store: HistoryStore;
  owner: string;
  epoch: number;
  scope: string;
  target: string;
  maxPages?: number;
}

const isMessage = (value: unknown): value is SavedMessage => isRecord(value) && typeof value.id === "string";

/** Where the saved copy of a plain history page lies. */
function pagePath(scope: string, target: string, before?: string): string {
  const fields = new URLSearchParams(before ? { before, scope, target } : { scope, target });
  return `/api/thread?${fields}`;
}

/** Null when there is no page, or the account has changed meanwhile. */
export async function readSavedHistory({
  store,
  owner,
  epoch,
  scope,
  target,
  maxPages = 1000,
}: SavedHistoryOptions): Promise<SavedHistory | null> {
  const isValid = () => isCurrentIdentity(store, { owner, epoch });
  const found = new Map<string, SavedMessage>();
  let saved = 0;
  let newest: Record<string, unknown> | null = null;
  let pages = 0;
  let complete = false;
  let isStale = false;

  async function read(before?: string): Promise<SavedPage | null> {
    isStale = !(await isValid());
    if (isStale) return null;
    const page = await store.loadSnapshot(owner, pagePath(scope, target, before));
    isStale = !(await isValid());
    if (isStale || !page || !isRecord(page.value) || !Array.isArray(page.value.messages)) return null;
    saved = Math.max(saved, page.saved);
    return page.value as SavedPage;
  }

  for await (const { page, next, isLost } of historyPages(read)) {
    newest ??= page;
    for (const message of page.messages) {
      // the newer page knows of edits and deletions that came after the older one was saved
      if (isMessage(message) && !found.has(message.id)) found.set(message.id, message);
    }
    pages += 1;
    complete = next === null && !isLost;
    if (pages >= maxPages) break;
  }
  if (isStale) return null;
  if (!newest) return null;
  const messages = [...found.values()].sort(
    (a, b) => Number(a.created) - Number(b.created) || a.id.localeCompare(b.id),
  );
  return { messages, saved, ttl: newest.ttl ?? null, capabilities: newest.capabilities, pages, complete };
}
