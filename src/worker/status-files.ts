import { isRecord, recordsOf } from "../kit/records";
import { sameData } from "../kit/same-data";
import { serverNow } from "../kit/server-time";
import type { OfflineIdentity, OfflineStore } from "../store/offline-store";
import { isPast } from "./kept-reads";

/**
 * Deletes the copies of pictures and films of watched statuses: when the status ends, or when the server no longer
 * shows it. The statuses of a saved folder may be watched for longer.
 */

type ReadStore = Pick<OfflineStore, "loadSnapshot" | "loadSnapshots" | "listSnapshots">;
export type StatusFileStore = ReadStore & Pick<OfflineStore, "updateSnapshot" | "removeSnapshot">;

/** When each file ends, in ms. */
type Ends = Record<string, number>;

const path = "status-files";
const folders = "/api/highlights";
const keyOf = (file: string) => `/api/files/${encodeURIComponent(file)}`;

const readEnds = (value: unknown): Ends =>
  Object.fromEntries(
    Object.entries(isRecord(value) ? value : {}).filter((entry): entry is [string, number] =>
      Number.isFinite(entry[1]),
    ),
  );

async function filesInFolders(store: ReadStore, owner: string): Promise<Set<unknown>> {
  const { records } = await store.loadSnapshots(owner, await store.listSnapshots(owner, folders));
  const saved = (records ?? []).flatMap((record) => recordsOf(record?.value));
  return new Set(saved.flatMap(({ items }) => recordsOf(items).map(({ media }) => media)));
}

/** Deletes the copies of ended statuses. `shown`, if given, are all statuses that the server has just listed. */
async function removeEnded(
  store: StatusFileStore,
  { owner, epoch }: OfflineIdentity,
  shown: Ends | null,
  now: number,
): Promise<void> {
  const known = readEnds((await store.loadSnapshot(owner, path))?.value);
  const isOver = (file: string) => isPast(known[file], now) || (shown !== null && !(file in shown));
  const over = Object.keys(known).filter(isOver);
  const kept = over.length > 0 ? await filesInFolders(store, owner) : new Set();
  const gone = over.filter((file) => !kept.has(file));
  for (const file of gone) await store.removeSnapshot(owner, keyOf(file), epoch);
  const change = (stored: unknown) => {
    const before = readEnds(stored);
    const left = Object.entries(before).filter(([file]) => !gone.includes(file));
    const next = { ...Object.fromEntries(left), ...shown };
    return sameData(before, next) ? undefined : next;
  };
  await store.updateSnapshot(owner, path, change, epoch);
}

export const removeEndedStatuses = (
  store: StatusFileStore,
  identity: OfflineIdentity,
  now = serverNow(),
): Promise<void> => removeEnded(store, identity, null, now);

/** Deletes copies after the server has listed the statuses that the user may see. */
export async function followStatuses(
  store: StatusFileStore,
  identity: OfflineIdentity,
  statuses: unknown,
  now = serverNow(),
): Promise<void> {
  const ends = recordsOf(statuses).flatMap(({ media, expires }) =>
    typeof media === "string" && typeof expires === "number" ? [[media, expires] as const] : [],
  );
  await removeEnded(store, identity, Object.fromEntries(ends), now);
}

/** Whether a copy belongs to a status that may no longer be seen. */
export async function hasStatusEnded(
  store: ReadStore,
  owner: string,
  key: string,
  now = serverNow(),
): Promise<boolean> {
  const ends = readEnds((await store.loadSnapshot(owner, path))?.value);
  const file = Object.keys(ends).find((one) => keyOf(one) === key);
  if (file === undefined || !isPast(ends[file], now)) return false;
  return !(await filesInFolders(store, owner)).has(file);
}
