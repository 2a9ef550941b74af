import { isRecord } from "../kit/records";
import { serverNow } from "../kit/server-time";
import type { OfflineIdentity, OfflineStore } from "../store/offline-store";

/**
 * When the attachments of disappearing messages end, each under the name of its copy. A copy does not open after that,
 * and the next look removes it.
 */
const path = "expiring-files";

const readEnds = (value: unknown): Map<string, number> =>
  new Map(
    Object.entries(isRecord(value) ? value : {}).filter(([, end]) => typeof end === "number") as [string, number][],
  );

/** Notes when copies end. A copy with null instead of an end may stay. */
export async function noteExpiringFiles(
  store: Pick<OfflineStore, "updateSnapshot">,
  { owner, epoch }: OfflineIdentity,
  news: ReadonlyMap<string, number | null>,
): Promise<void> {
  const change = (stored: unknown) => {
    const ends = readEnds(stored);
    const changed = [...news].filter(([key, end]) => (ends.get(key) ?? null) !== end);
    for (const [key, end] of changed) {
      if (end === null) ends.delete(key);
      else ends.set(key, end);
    }
    return changed.length > 0 ? Object.fromEntries(ends) : undefined;
  };
  await store.updateSnapshot(owner, path, change, epoch);
}

export async function hasFileEnded(
  store: Pick<OfflineStore, "loadSnapshot">,
  owner: string,
  key: string,
  now = serverNow(),
): Promise<boolean> {
  const end = readEnds((await store.loadSnapshot(owner, path))?.value).get(key);
  return end !== undefined && end <= now;
}

export async function removeEndedFiles(
  store: Pick<
    OfflineStore,
    "loadSnapshot" | "updateSnapshot" | "inspectDownloadedChatFiles" | "removeDownloadedChatFiles"
  >,
  { owner, epoch }: OfflineIdentity,
  now = serverNow(),
): Promise<void> {
  const ends = readEnds((await store.loadSnapshot(owner, path))?.value);
  const ended = [...ends].filter(([, end]) => end <= now).map(([key]) => key);
  if (ended.length === 0) return;
  const copies = await store.inspectDownloadedChatFiles(owner, epoch, ended);
  if (!copies || !(await store.removeDownloadedChatFiles(owner, copies, epoch))) return;
  await noteExpiringFiles(store, { owner, epoch }, new Map(ended.map((key) => [key, null])));
}
