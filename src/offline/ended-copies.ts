import { recordsOf } from "../kit/records";
import type { OfflineIdentity } from "../store/offline-store";
import { keptReads } from "../worker/kept-reads";
import { mostRows } from "../worker/offline-listings";
import type { PreparedStore } from "./prepared-chats";

/** What people publish they take back, and no list tells of it. */
const publications = ["posts", "highlights"];

/** What people show of themselves to those who talk with them (contacts/contact-snapshot). */
const cards = "contacts/card-v1/";

const addressOf = (path: string): string => path.slice("/api/".length);

/** Searches with an offer that the newest ones lack, though they reach back that far: it was taken off. */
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
 * The copy of a screen stays until somebody opens that screen again. Meanwhile a block may hide whom it shows, and a salon
 * may have let the reader go. `lists` has the answers of this run, by path: what is about nobody and nothing in them
 * leaves the device. Gives the addresses that only the server can judge.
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
