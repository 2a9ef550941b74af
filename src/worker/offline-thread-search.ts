import { isRecord } from "../kit/records";
import type * as offlineStore from "../store/offline-store";

export interface ThreadSearchOptions {
  store: Pick<typeof offlineStore, "offlineEpoch" | "offlineOwner" | "loadSnapshot">;
  owner: string | null;
  epoch: number;
  url: URL;
  maxPages?: number;
  now?: number;
}

interface SavedMessage extends Record<string, unknown> {
  id: string;
}

export interface ThreadSearchResult {
  /** When the youngest of the pages was saved. */
  saved: number;
  /** In the form of a history page. */
  value: {
    messages: SavedMessage[];
    nextCursor: null;
    ttl: unknown;
    offlineSearch: true;
    offlineSearchComplete: boolean;
    offlineSearchPages: number;
  };
}

const isMessage = (value: unknown): value is SavedMessage => isRecord(value) && typeof value.id === "string";
const isText = (value: string | null, most: number): value is string =>
  value !== null && value.length >= 1 && value.length <= most;

/** Where the saved copy of a plain history page lies. */
function pagePath(scope: string, target: string, before: string | null): string {
  const fields = new URLSearchParams(before ? { before, scope, target } : { scope, target });
  return `/api/thread?${fields}`;
}

/** Searches the saved history of one conversation for the exact text, newest page first. */
export async function searchOfflineThread({
  store,
  owner,
  epoch,
  url,
  maxPages = 1000,
  now = Date.now(),
}: ThreadSearchOptions): Promise<ThreadSearchResult | null> {
  const fields = url.searchParams;
  const scope = fields.get("scope");
  const target = fields.get("target");
  const wanted = fields.get("q");
  if (!owner || (scope !== "chat" && scope !== "group") || !isText(target, 200) || !isText(wanted, 200)) return null;
  if (fields.has("before")) return null;
  const isValid = async () => (await store.offlineEpoch()) === epoch && (await store.offlineOwner()) === owner;

  const found = new Map<string, SavedMessage>();
  const cursors = new Set<string>();
  let cursor: string | null = null;
  let saved = 0;
  let ttl: unknown = null;
  let pages = 0;
  let complete = false;
  while (pages < maxPages) {
    if (!(await isValid())) return null;
    const page = await store.loadSnapshot(owner, pagePath(scope, target, cursor));
    if (!(await isValid())) return null;
    if (!page || !isRecord(page.value) || !Array.isArray(page.value.messages)) break;
    saved = Math.max(saved, page.saved);
    ttl ??= page.value.ttl ?? null;
    for (const message of page.value.messages) {
      // the newer page knows of edits and deletions that came after the older one was saved
      if (isMessage(message) && !found.has(message.id)) found.set(message.id, message);
    }
    pages += 1;
    const next = page.value.nextCursor;
    complete = !next;
    if (!next || typeof next !== "string" || next.length > 3000 || cursors.has(next)) break;
    cursors.add(next);
    cursor = next;
  }
  if (pages === 0) return null;

  const isMatch = ({ deleted, expires, body }: SavedMessage) =>
    !deleted && !(typeof expires === "number" && expires <= now) && String(body ?? "").includes(wanted);
  const messages = [...found.values()]
    .filter(isMatch)
    .sort((a, b) => Number(a.created) - Number(b.created) || a.id.localeCompare(b.id));
  return {
    saved,
    value: {
      messages,
      nextCursor: null,
      ttl,
      offlineSearch: true,
      offlineSearchComplete: complete,
      offlineSearchPages: pages,
    },
  };
}
