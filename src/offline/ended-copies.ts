import { recordsOf } from "../kit/records";
import { peopleAtOnce } from "../model/person";
import type { OfflineIdentity } from "../store/offline-store";
import { keptReads } from "../worker/kept-reads";
import { mostRows } from "../worker/offline-listings";
import type { PreparedStore } from "./prepared-chats";

/** Publications that people may delete without any list telling of it. */
const publications = ["posts", "highlights"];

/** The contact cards that `contacts/contact-snapshot` keeps. */
const cards = "contacts/card-v1/";

const addressOf = (path: string): string => path.slice("/api/".length);

/**
 * Finds saved searches with a listing that was taken off: the list of the newest ones reaches back further, and lacks
 * it.
 */
async function findOldSearches(store: PreparedStore, owner: string, startedAt: number): Promise<string[]> {
  const newest = recordsOf((await store.loadSnapshot(owner, "/api/listings?mine=all"))?.value);
  const ids = new Set(newest.map(({ id }) => id));
  const end = Number(newest[mostRows - 1]?.created ?? 0);
  const old: string[] = [];
  for (const path of await store.listSnapshots(owner, "/api/listings")) {
    const copy = await store.loadSnapshot(owner, path);
    if (!copy || copy.saved >= startedAt) continue;
    if (recordsOf(copy.value).some(({ id, created }) => !ids.has(id) && !(Number(created) < end)))
      old.push(addressOf(path));
  }
  return old;
}

const idIn = (path: string, field: string): string | null => new URL(path, "http://device").searchParams.get(field);

export interface EndedCopiesOptions {
  store: PreparedStore;
  identity: OfflineIdentity;
  /** The answers of this run, by path. */
  lists: ReadonlyMap<string, unknown>;
  startedAt: number;
  /** Reads /api/ plus path from the server; undefined when it refuses. */
  ask: (path: string) => Promise<unknown>;
}

/**
 * The people whom the account may see, as far as copies speak of them. In a large community the list has only the first
 * of them, so the server is asked for the others.
 */
async function findVisiblePeople({ store, identity: { owner }, lists, ask }: EndedCopiesOptions): Promise<unknown[]> {
  const listed = recordsOf(lists.get("people")).map(({ id }) => id);
  if (listed.length < peopleAtOnce) return listed;
  const named = new Set<unknown>();
  for (const [name, { about }] of Object.entries(keptReads)) {
    if (about?.list !== "people") continue;
    for (const path of await store.listSnapshots(owner, `/api/${name}?`)) {
      const id = idIn(path, about.as);
      if (id) named.add(id);
      else for (const row of recordsOf((await store.loadSnapshot(owner, path))?.value)) named.add(row[about.as]);
    }
  }
  for (const path of await store.listSnapshots(owner, cards)) named.add(decodeURIComponent(path.slice(cards.length)));
  for (const id of [owner, ...listed]) named.delete(id);
  const others = [...named].filter((id) => typeof id === "string");
  const found = [...listed];
  for (let start = 0; start < others.length; start += peopleAtOnce) {
    const ids = others.slice(start, start + peopleAtOnce);
    const visible = await ask(`visible-people?${new URLSearchParams(ids.map((id) => ["id", id]))}`);
    // nothing is deleted without an answer
    found.push(...(Array.isArray(visible) ? visible : ids));
  }
  return found;
}

/**
 * Deletes copies about people and things that the account may no longer see, for example after a block, or after
 * leaving a salon. Otherwise a copy would stay until its screen is opened again. A copy whose subject is in none of the
 * lists is deleted. Answers the addresses that only the server can judge.
 */
export async function removeEndedCopies(options: EndedCopiesOptions): Promise<string[]> {
  const { store, identity, lists, startedAt } = options;
  const { owner, epoch } = identity;
  const people = await findVisiblePeople(options);
  const doubtful: string[] = [];
  for (const [name, { about, ahead }] of Object.entries(keptReads)) {
    const { list, as } = about ?? (typeof ahead === "object" && "list" in ahead ? ahead : {});
    if (!list || !as) continue;
    const listed = list === "people" ? people : recordsOf(lists.get(list)).map(({ id }) => id);
    const known = new Set<unknown>([owner, ...listed]);
    for (const path of await store.listSnapshots(owner, `/api/${name}?`)) {
      const id = idIn(path, as);
      const isPublication = publications.includes(name);
      if (known.has(id) && !isPublication) continue;
      const copy = await store.loadSnapshot(owner, path);
      if (!copy || copy.saved >= startedAt) continue;
      if (id && !known.has(id)) await store.removeSnapshot(owner, path, epoch);
      else if (isPublication || recordsOf(copy.value).some((row) => !known.has(row[as])))
        doubtful.push(addressOf(path));
    }
  }
  for (const path of await store.listSnapshots(owner, cards))
    if (!people.includes(decodeURIComponent(path.slice(cards.length)))) await store.removeSnapshot(owner, path, epoch);
  return [...doubtful, ...(await findOldSearches(store, owner, startedAt))];
}

const files = "/api/files/";
/** The answers that name pictures and films by their files. "storage" has the user's own ones. */
const showing = ["listings", "posts", "highlights", "storage", "beauty/services", "beauty/visits"];

function collectTexts(value: unknown, texts: Set<string>): void {
  if (typeof value === "string") texts.add(value);
  else if (typeof value === "object" && value !== null)
    for (const part of Object.values(value)) collectTexts(part, texts);
}

/** Deletes pictures and films that no saved answer names any more, for example after a post was deleted. */
export async function removeUnshownFiles(
  store: PreparedStore,
  { owner, epoch }: OfflineIdentity,
  startedAt: number,
): Promise<void> {
  const copies = await store.listSnapshots(owner, files);
  if (copies.length === 0) return;
  const shown = new Set<string>();
  for (const name of showing)
    for (const path of await store.listSnapshots(owner, `/api/${name}`))
      collectTexts((await store.loadSnapshot(owner, path))?.value, shown);
  for (const path of copies) {
    if (shown.has(path) || shown.has(decodeURIComponent(path.slice(files.length)))) continue;
    const copy = await store.loadSnapshot(owner, path);
    // a file that was saved during the run may belong to a newer answer
    if (copy && copy.saved < startedAt) await store.removeSnapshot(owner, path, epoch);
  }
}
