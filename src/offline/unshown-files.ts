import type { OfflineIdentity } from "../store/offline-store";
import type { PreparedStore } from "./prepared-chats";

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
