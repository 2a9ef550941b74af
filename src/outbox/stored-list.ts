import { isRecord } from "../kit/records";
import type * as offlineStore from "../store/offline-store";

/** What a queue needs of the device store. */
export type DeviceStore = Pick<
  typeof offlineStore,
  | "offlineEpoch"
  | "offlineIdentity"
  | "loadSnapshot"
  | "listSnapshots"
  | "saveSnapshot"
  | "saveBlobSnapshot"
  | "removeSnapshot"
  | "updateSnapshot"
  | "updateSnapshotPair"
  | "updateSnapshotGuarded"
>;

/** Gives the new list, or nothing when it is right as it is. May run again when another window was faster. */
export type EntriesChange<Entry> = (entries: readonly Entry[]) => readonly Entry[] | undefined;

/** Changes the entries that `isMeant` picks; no write when there are none. */
export const changeEach =
  <Entry>(isMeant: (entry: Entry) => boolean, change: (entry: Entry) => Entry): EntriesChange<Entry> =>
  (entries) =>
    entries.some(isMeant) ? entries.map((entry) => (isMeant(entry) ? change(entry) : entry)) : undefined;

export interface StoredListOptions<Entry> {
  store: Pick<DeviceStore, "loadSnapshot" | "updateSnapshot" | "updateSnapshotGuarded">;
  /** Where the device keeps the record of each account. */
  path: string;
  /** Null for what this release can't read: another one may have written it, so it stays in the record as it is. */
  readEntry: (value: unknown) => Entry | null;
  /** ms */
  now?: () => number;
}

/**
 * What waits in a queue: one sealed record for each account, which all windows and the service worker change. Null
 * instead of a list: the account has changed.
 */
export function createStoredList<Entry>({
  store,
  path,
  readEntry,
  now = () => performance.now(),
}: StoredListOptions<Entry>) {
  let known: { owner: string; epoch: number; entries: Entry[]; at: number } | null = null;

  function read(record: unknown): { entries: Entry[]; unread: unknown[] } {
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

  async function load(owner: string) {
    const at = now();
    const record = await store.loadSnapshot(owner, path);
    if (!record) return null;
    known = { owner, epoch: record.epoch, entries: read(record.value).entries, at };
    return known;
  }

  return {
    async read(owner: string): Promise<Entry[]> {
      return (await load(owner))?.entries ?? [];
    },

    /** With every change of this window, and with those of others as they were at most `maxAgeMs` ago. */
    async readRecent(owner: string, epoch: number, maxAgeMs: number): Promise<Entry[] | null> {
      const isRecent = known?.owner === owner && known.epoch === epoch && now() - known.at < maxAgeMs;
      const list = isRecent ? known : await load(owner);
      return list?.epoch === epoch ? list.entries : null;
    },

    /** `guards`: other records that must be unchanged; tried once then. */
    async update(
      owner: string,
      epoch: number,
      change: EntriesChange<Entry>,
      guards?: readonly offlineStore.SnapshotGuard[] | null,
    ): Promise<Entry[] | null> {
      const at = now();
      const changeRecord = (record: unknown) => {
        const { entries, unread } = read(record);
        const changed = change(entries);
        return changed && { version: 1, entries: [...unread, ...changed] };
      };
      const record: unknown = guards
        ? await store.updateSnapshotGuarded(owner, path, changeRecord, guards, epoch, "strict")
        : await store.updateSnapshot(owner, path, changeRecord, epoch, "strict");
      if (record === null) return null;
      const { entries } = read(record);
      known = { owner, epoch, entries, at };
      return entries;
    },
  };
}

export type StoredList<Entry> = ReturnType<typeof createStoredList<Entry>>;
