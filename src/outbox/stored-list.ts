import { isRecord } from "../kit/records";
import type { FileDeparture } from "../store/file-departure";
import type * as offlineStore from "../store/offline-store";

export type DeviceStore = offlineStore.DeviceStore;

/** Gives the new list; undefined when there is nothing to change. It may run again when another window was faster. */
export type EntriesChange<Entry> = (entries: readonly Entry[]) => readonly Entry[] | undefined;

/** Changes the entries that `isMeant` picks; no write when there are none. */
export const changeEach =
  <Entry>(isMeant: (entry: Entry) => boolean, change: (entry: Entry) => Entry): EntriesChange<Entry> =>
  (entries) =>
    entries.some(isMeant) ? entries.map((entry) => (isMeant(entry) ? change(entry) : entry)) : undefined;

export interface StoredListOptions<Entry> {
  store: Pick<DeviceStore, "loadSnapshot" | "updateSnapshots">;
  /** The path of the record in which the device keeps the list. */
  path: string;
  /** Reads a stored entry. Null marks one that only another release can read: it stays in the record unchanged. */
  readEntry: (value: unknown) => Entry | null;
  /** The time in ms. */
  now?: () => number;
}

/**
 * The entries of a queue, in one sealed record for each account. All windows and the service worker change it. The
 * functions answer null instead of a list when the account has changed.
 */
export function createStoredList<Entry>({
  store,
  path,
  readEntry,
  now = () => performance.now(),
}: StoredListOptions<Entry>) {
  let known: { owner: string; epoch: number; entries: Entry[]; at: number } | null = null;

  function readRecord(record: unknown): { entries: Entry[]; unread: unknown[] } {
    const entries: Entry[] = [];
    const unread: unknown[] = [];
    // older releases called them items where statuses and publications wait, and kept the receipts of notes apart
    const { items, entries: stored = items, receipts } = isRecord(record) ? record : {};
    for (const value of [receipts, stored].flatMap((list: unknown) => (Array.isArray(list) ? list : []))) {
      const entry = readEntry(value);
      if (entry) entries.push(entry);
      else unread.push(value);
    }
    return { entries, unread };
  }

  async function loadList(owner: string) {
    const at = now();
    const record = await store.loadSnapshot(owner, path);
    if (!record) return null;
    known = { owner, epoch: record.epoch, entries: readRecord(record.value).entries, at };
    return known;
  }

  return {
    async read(owner: string): Promise<Entry[]> {
      return (await loadList(owner))?.entries ?? [];
    },

    /** The list with all changes of this window. Changes by other windows may be missing for up to `maxAgeMs`. */
    async readRecent(owner: string, epoch: number, maxAgeMs: number): Promise<Entry[] | null> {
      const isRecent = known?.owner === owner && known.epoch === epoch && now() - known.at < maxAgeMs;
      const list = isRecent ? known : await loadList(owner);
      return list?.epoch === epoch ? list.entries : null;
    },

    /**
     * Changes the list. With `guards`, other records that must be unchanged, it tries only once. A file that comes with
     * the change leaves its earlier places in the same transaction.
     */
    async update(
      owner: string,
      epoch: number,
      change: EntriesChange<Entry>,
      guards?: readonly offlineStore.SnapshotGuard[],
      departure?: FileDeparture,
    ): Promise<Entry[] | null> {
      const at = now();
      const step: offlineStore.SnapshotStep = (old) => {
        const [list, ...places] = old ?? [];
        const { entries, unread } = readRecord(list);
        const changed = change(entries);
        return changed && [{ version: 1, entries: [...unread, ...changed] }, ...(departure?.change(places) ?? [])];
      };
      const paths = [path, ...(departure?.paths ?? [])];
      const records = await store.updateSnapshots(owner, paths, step, { epoch, guards, durability: "strict" });
      const record = records?.[0] ?? null;
      if (record === null) return null;
      const { entries } = readRecord(record);
      known = { owner, epoch, entries, at };
      return entries;
    },
  };
}

export type StoredList<Entry> = ReturnType<typeof createStoredList<Entry>>;
