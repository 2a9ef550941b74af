import type * as offlineStore from "../store/offline-store";
import type { CommitGuard } from "./outgoing-message";
import { type QueuedMessage, queuePath, readEntries } from "./queued-message";

export type DeviceStore = Pick<
  typeof offlineStore,
  | "offlineEpoch"
  | "offlineIdentity"
  | "loadSnapshot"
  | "saveSnapshot"
  | "saveBlobSnapshot"
  | "removeSnapshot"
  | "updateSnapshot"
  | "updateSnapshotGuarded"
>;

export const accountChanged = () => new Error("Аккаунт изменился");

/** Gives the new list, or nothing when it is right as it is. May run again when another window was faster. */
export type EntriesChange = (entries: readonly QueuedMessage[]) => readonly QueuedMessage[] | undefined;

/** Changes the entries that `isMeant` picks; no write when there are none. */
export const changeEach =
  (isMeant: (entry: QueuedMessage) => boolean, change: (entry: QueuedMessage) => QueuedMessage): EntriesChange =>
  (entries) =>
    entries.some(isMeant) ? entries.map((entry) => (isMeant(entry) ? change(entry) : entry)) : undefined;

export type QueueStore = ReturnType<typeof createQueueStore>;

/** The list of outgoing messages, one sealed record. Null instead of a list: the account has changed. */
export function createQueueStore(store: DeviceStore, now = () => performance.now()) {
  let known: { owner: string; epoch: number; entries: QueuedMessage[]; at: number } | null = null;

  async function load(owner: string) {
    const at = now();
    const record = await store.loadSnapshot(owner, queuePath);
    if (!record) return null;
    known = { owner, epoch: record.epoch, entries: readEntries(record.value), at };
    return known;
  }

  return {
    async read(owner: string): Promise<QueuedMessage[]> {
      return (await load(owner))?.entries ?? [];
    },

    /** With every change of this window, and with those of others as they were at most `maxAgeMs` ago. */
    async readRecent(owner: string, epoch: number, maxAgeMs: number): Promise<QueuedMessage[] | null> {
      const isRecent = known?.owner === owner && known.epoch === epoch && now() - known.at < maxAgeMs;
      const list = isRecent ? known : await load(owner);
      return list?.epoch === epoch ? list.entries : null;
    },

    /** `guards`: other records that must be unchanged; tried once then. */
    async update(
      owner: string,
      epoch: number,
      change: EntriesChange,
      guards?: readonly CommitGuard[] | null,
    ): Promise<QueuedMessage[] | null> {
      const at = now();
      const changeRecord = (record: unknown) => {
        const entries = change(readEntries(record));
        return entries && { version: 1, entries };
      };
      const record: unknown = guards
        ? await store.updateSnapshotGuarded(owner, queuePath, changeRecord, guards, epoch)
        : await store.updateSnapshot(owner, queuePath, changeRecord, epoch);
      if (record === null) return null;
      const entries = readEntries(record);
      known = { owner, epoch, entries, at };
      return entries;
    },
  };
}
