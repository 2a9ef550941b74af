import { type Chain, createChain } from "../kit/chain";
import { createDownloadedFiles } from "./downloaded-files";
import { createGrownCopies, keysOf } from "./grown-copies";
import { type SnapshotRecord, sealOffline, sealOfflineBlob } from "./offline-crypto";
import { createOfflineDatabase } from "./offline-database";
import { createOwnerChanges, type OwnerChangesOptions } from "./owner-changes";
import { readOwnerState } from "./owner-state";
import { createSealedRecords, type OpenedRecord, type Reading } from "./sealed-records";
import { createSnapshotChanges } from "./snapshot-changes";
import { readSnapshotKey, snapshotKey } from "./snapshot-keys";
import { createTypedNotes } from "./typed-notes";
import { createWindowTurns } from "./window-turns";

export type { CachedFileEntry, RemovedFiles } from "./downloaded-files";
export type { GrowingCopy } from "./grown-copies";
export type { SnapshotRecord } from "./offline-crypto";
export type { SnapshotGuard } from "./sealed-records";
export type { PairChange, PairValues, SnapshotChange, SnapshotPair, SnapshotStep } from "./snapshot-changes";

/**
 * Everything that this device keeps for an account: sealed records, each under its owner and path. There is one store
 * in each page and one in the service worker; they meet only in the database.
 *
 * A refusal (another account, another epoch, somebody was faster) is a value: null or false. What a record holds may
 * come from an older release: read it with care. What exists nowhere else is written with `durability` "strict".
 */

export interface LoadedSnapshot extends OpenedRecord {
  epoch: number;
}

/** The account that uses the device. An operation reads it before its first wait, and compares it after each one. */
export interface OfflineIdentity<Owner = string> {
  owner: Owner;
  epoch: number;
}

export interface OfflineStoreOptions extends Pick<OwnerChangesOptions, "outlivesSession"> {
  name?: string;
  ownerStorageKey?: string;
}

export function createOfflineStore({
  name = "quilba-offline-v1",
  ownerStorageKey = "quilba-offline-owner",
  outlivesSession,
}: OfflineStoreOptions = {}) {
  const database = createOfflineDatabase(name);
  const records = createSealedRecords(database);
  const notes = createTypedNotes(name, records);
  const queue = createChain();
  // somebody who types doesn't wait for what is being read or saved beside it
  const changes = createChain();
  const afterAll: Chain = (work) => queue(() => changes(work));
  const offlineEpoch = async (): Promise<number> => (await database.read(readOwnerState)).epoch;

  /** Owner and epoch, read together. The owner is null when nobody uses the device. */
  async function offlineIdentity(): Promise<OfflineIdentity<string | null>> {
    const { active = null, epoch } = await database.read(readOwnerState);
    return { owner: active, epoch };
  }

  const save = (
    owner: string,
    path: string,
    epoch: number,
    durability: IDBTransactionDurability | undefined,
    seal: (key: CryptoKey) => Promise<SnapshotRecord>,
  ) =>
    queue(async () => {
      const key = await records.keyFor(owner, epoch);
      return key !== null && records.commit(owner, epoch, [{ path, record: await seal(key) }], [], durability);
    });

  return {
    offlineEpoch,
    offlineIdentity,

    async offlineOwner(): Promise<string | null> {
      return (await offlineIdentity()).owner;
    },

    /** Whether a session has ended here without a sign-out: its data wait for the same account. */
    hasEndedSession: async (): Promise<boolean> => typeof (await database.read(readOwnerState)).held === "string",

    async loadSnapshot(owner: string, path: string): Promise<LoadedSnapshot | null> {
      return queue(async () => {
        const { epoch, records: found } = await records.load(owner, [path]);
        return found?.[0] ? { ...found[0], epoch } : null;
      });
    },

    /** Reads several records in one transaction. */
    loadSnapshots: async (owner: string, paths: readonly string[]): Promise<Reading> =>
      queue(() => records.load(owner, paths)),

    /** Lists the paths of an owner's records that begin like this. */
    async listSnapshots(owner: string, beginning: string): Promise<string[]> {
      const start = snapshotKey(owner, beginning).slice(0, -'"]'.length);
      const range = IDBKeyRange.bound(start, `${start}\uffff`);
      const keys = await queue(() =>
        database.read((transaction) => transaction.objectStore("snapshots").getAllKeys(range)),
      );
      // a record and its additions have the same path
      return [...new Set(keys.flatMap((key) => readSnapshotKey(key)?.[1] ?? []))];
    },

    /** Whether the account in use has a record at this path. The record isn't opened. */
    async hasSnapshot({ owner, epoch }: OfflineIdentity, path: string): Promise<boolean> {
      return queue(() =>
        database.read(async (transaction) => {
          const state = await readOwnerState(transaction);
          if (state.epoch !== epoch || state.active !== owner) return false;
          return (await transaction.objectStore("snapshots").getKey(snapshotKey(owner, path))) !== undefined;
        }),
      );
    },

    async saveSnapshot(
      owner: string,
      path: string,
      value: unknown,
      epoch?: number,
      durability?: IDBTransactionDurability,
    ): Promise<boolean> {
      const at = epoch ?? (await offlineEpoch());
      return save(owner, path, at, durability, (key) => sealOffline(key, owner, path, value));
    },

    async saveBlobSnapshot(
      owner: string,
      path: string,
      blob: Blob,
      epoch?: number,
      durability?: IDBTransactionDurability,
    ): Promise<boolean> {
      const at = epoch ?? (await offlineEpoch());
      return save(owner, path, at, durability, (key) => sealOfflineBlob(key, owner, path, blob));
    },

    noteTyped: notes.noteTyped,
    readTyped: notes.readTyped,

    /** Deletes the record even when its owner isn't the active one, or the store is held. */
    async removeSnapshot(owner: string, path: string, epoch?: number): Promise<void> {
      await queue(() =>
        database.write(async (transaction) => {
          if (epoch !== undefined && epoch !== (await readOwnerState(transaction)).epoch) return;
          await transaction.objectStore("snapshots").delete(keysOf(owner, path));
        }),
      );
    },

    ...createGrownCopies(database, records, queue),
    ...createSnapshotChanges({ records, queue, changes, turns: createWindowTurns(name) }),
    ...createOwnerChanges({
      database,
      queue: afterAll,
      onMove: records.forget,
      onExit: notes.clearTyped,
      ownerStorageKey,
      outlivesSession,
    }),
    ...createDownloadedFiles(database, queue),
  };
}

export type OfflineStore = ReturnType<typeof createOfflineStore>;
/** The part of the store that most features need: reading and changing records of the account. */
export type RecordStore = Pick<OfflineStore, "offlineIdentity" | "loadSnapshot" | "updateSnapshot">;

/** What a queue needs. */
export type DeviceStore = Pick<
  OfflineStore,
  | "offlineEpoch"
  | "offlineIdentity"
  | "loadSnapshot"
  | "listSnapshots"
  | "saveSnapshot"
  | "saveBlobSnapshot"
  | "removeSnapshot"
  | "updateSnapshot"
  | "updateSnapshots"
>;

export const {
  offlineEpoch,
  offlineOwner,
  offlineIdentity,
  hasEndedSession,
  hasSnapshot,
  loadSnapshot,
  loadSnapshots,
  listSnapshots,
  saveSnapshot,
  saveBlobSnapshot,
  saveCopy,
  extendCopy,
  noteTyped,
  readTyped,
  updateSnapshot,
  updateSnapshots,
  trimSnapshot,
  removeSnapshot,
  loadSnapshotPair,
  updateSnapshotPair,
  saveBlobSnapshotGuarded,
  updateSnapshotGuarded,
  removeSnapshotGuarded,
  activateOfflineOwner,
  parkOfflineOwner,
  suspendSnapshots,
  clearOfflineOwner,
  forgetOfflineOwner,
  clearSnapshots,
  inspectDownloadedChatFiles,
  inspectLargeHistoryFiles,
  removeDownloadedChatFiles,
} = createOfflineStore();
