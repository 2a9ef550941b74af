import { recordsOf } from "../kit/records";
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

/**
 * Deletes copies about people and things that the account may no longer see, for example after a block, or after
 * leaving a salon. Otherwise a copy would stay until its screen is opened again. `lists` has the answers of this run by
 * path: a copy whose subject is in none of them is deleted. Answers the addresses that only the server can judge.
 */
export async function removeEndedCopies(
  store: PreparedStore,
  { owner, epoch }: OfflineIdentity,
  lists: ReadonlyMap<string, unknown>,
  startedAt: number,
): Promise<string[]> {
  const doubtful: string[] = [];
  for (const [name, { about, ahead }] of Object.entries(keptReads)) {
    const { list, as } = about ?? (typeof ahead === "object" && "list" in ahead ? ahead : {});
    if (!list || !as) continue;
    const known = new Set<unknown>([owner, ...recordsOf(lists.get(list)).map(({ id }) => id)]);
    for (const path of await store.listSnapshots(owner, `/api/${name}?`)) {
      const id = new URL(path, "http://device").searchParams.get(as);
      const isPublication = publications.includes(name);
      if (known.has(id) && !isPublication) continue;
      const copy = await store.loadSnapshot(owner, path);
      if (!copy || copy.saved >= startedAt) continue;
      if (id && !known.has(id)) await store.removeSnapshot(owner, path, epoch);
      else if (isPublication || recordsOf(copy.value).some((row) => !known.has(row[as])))
        doubtful.push(addressOf(path));
    }
  }
  const people = new Set(recordsOf(lists.get("people")).map(({ id }) => id));
  for (const path of await store.listSnapshots(owner, cards))
    if (!people.has(decodeURIComponent(path.slice(cards.length)))) await store.removeSnapshot(owner, path, epoch);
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
