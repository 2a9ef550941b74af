import type { OfflineStore } from "../store/offline-store";
import type { SavedRead } from "./saved-read";

/**
 * Each search leaves a copy of its result, under its own words and place. A phone that moves would add copies all day,
 * so only the newest ones are kept.
 */
const searchesPath = "/local/searches-v1";
const mostSearches = 30;
const searchFields = ["q", "country", "city", "district", "area", "lat", "owner", "listing"];

export const isSearch = ({ searchParams }: URL): boolean => searchFields.some((name) => searchParams.get(name));

/**
 * Lists the search and deletes the oldest copies. Called before the new copy is saved, so that no copy is missing in
 * the list.
 */
export async function keepNewestSearches(
  store: Pick<OfflineStore, "updateSnapshot" | "removeSnapshot">,
  { key, epoch }: Pick<SavedRead, "key" | "epoch">,
  owner: string,
): Promise<void> {
  let old: string[] = [];
  const note = (saved: unknown): string[] | undefined => {
    const keys = Array.isArray(saved) ? saved.filter((one) => typeof one === "string") : [];
    old = [];
    // a search among the newest half keeps its place: searches that alternate cause no write
    if (keys.slice(0, mostSearches / 2).includes(key)) return undefined;
    const all = [key, ...keys.filter((one) => one !== key)];
    old = all.slice(mostSearches);
    return all.slice(0, mostSearches);
  };
  await store.updateSnapshot(owner, searchesPath, note, epoch);
  for (const path of old) await store.removeSnapshot(owner, path, epoch);
}
