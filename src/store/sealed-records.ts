import { makeOfflineKey, openOffline, openOfflineBlob, type SnapshotRecord } from "./offline-crypto";
import type { Connection, OfflineDatabase, ReadTransaction, WriteTransaction } from "./offline-database";
import { isOpenFor, isOwnerId, readOwnerState } from "./owner-state";

/**
 * Reads and writes sealed records. A transaction ends when it waits for anything but the database, so records are
 * sealed and opened outside of it. What decides a write is therefore compared again in the transaction that writes.
 */

/** A record that must be unchanged when a write happens. With null as its etag it must be absent. */
export interface SnapshotGuard {
  path: string;
  etag: string | null;
}

export interface OpenedRecord {
  value: unknown;
  /** ms */
  saved: number;
  etag: string | null;
}

export interface Reading {
  epoch: number;
  /**
   * One entry for each path, null for an absent record. Null instead of the list when the device isn't open for this
   * owner.
   */
  records: (OpenedRecord | null)[] | null;
}

export interface RecordWrite {
  path: string;
  /** The new record; null deletes the old one. */
  record: SnapshotRecord | null;
}

type Opener = typeof openOffline;

export const snapshotKey = (owner: string, path: string): string => JSON.stringify([owner, path]);

/** Splits a key into owner and path; null for a key that this store hasn't written. */
export function readSnapshotKey(key: string): [owner: string, path: string] | null {
  try {
    const parts: unknown = JSON.parse(key);
    if (!Array.isArray(parts)) return null;
    const [owner, path]: unknown[] = parts;
    return typeof owner === "string" && typeof path === "string" ? [owner, path] : null;
  } catch {
    return null;
  }
}

const openAny: Opener = (key, owner, path, record) =>
  record.version === 2 ? openOfflineBlob(key, owner, path, record) : openOffline(key, owner, path, record);

export function createSealedRecords({ connect, read, write }: OfflineDatabase) {
  /**
   * The last key that was read. It holds for its epoch and its connection, as another connection may lead to another
   * database.
   */
  let known: { connection: Connection; epoch: number; owner: string; key: CryptoKey } | null = null;

  const knownKey = (connection: Connection, epoch: number | undefined, owner: string): CryptoKey | null =>
    known?.connection === connection && known.epoch === epoch && known.owner === owner ? known.key : null;

  async function readKey(
    transaction: ReadTransaction | WriteTransaction,
    epoch: number,
    owner: string,
  ): Promise<CryptoKey | null> {
    const connection = transaction.db;
    const before = knownKey(connection, epoch, owner);
    if (before) return before;
    const entry = await transaction.objectStore("accounts").get(owner);
    if (typeof entry !== "object") return null;
    if (!(entry instanceof CryptoKey)) return entry.key;
    known = { connection, epoch, owner, key: entry };
    return entry;
  }

  return {
    async load(owner: string, paths: readonly string[], open: Opener = openAny): Promise<Reading> {
      const { state, sealed, key } = await read(async (transaction) => {
        const snapshots = transaction.objectStore("snapshots");
        const [state, ...sealed] = await Promise.all([
          readOwnerState(transaction),
          ...paths.map((path) => snapshots.get(snapshotKey(owner, path))),
        ]);
        return { state, sealed, key: isOpenFor(state, owner) ? await readKey(transaction, state.epoch, owner) : null };
      });
      const { epoch } = state;
      const isEmpty = sealed.every((record) => record === undefined);
      if (!isOpenFor(state, owner) || (!key && !isEmpty)) return { epoch, records: null };
      const records = await Promise.all(
        sealed.map(async (record, index) => {
          if (!record || !key) return null;
          const value = await open(key, owner, paths[index] ?? "", record);
          return { value, saved: record.saved, etag: record.etag ?? null };
        }),
      );
      // the account may have changed while the records were opened
      const now = isEmpty ? state : await read(readOwnerState);
      return { epoch, records: now.epoch === epoch && isOpenFor(now, owner) ? records : null };
    },

    /** The owner's key, made at the first write; null when this owner may not write under this epoch. */
    async keyFor(owner: string, epoch: number | undefined): Promise<CryptoKey | null> {
      const before = knownKey(await connect(), epoch, owner);
      if (before) return before;
      const candidate = await makeOfflineKey();
      return write(async (transaction) => {
        const state = await readOwnerState(transaction);
        if (!isOpenFor(state, owner)) return null;
        if (!isOwnerId(owner)) throw new Error("Invalid owner");
        if (state.epoch !== epoch) return null;
        // an owner never gets a second key, even when another window was faster
        const key = (await readKey(transaction, epoch, owner)) ?? candidate;
        // this also rewrites a key of the first releases in its present form
        await transaction.objectStore("accounts").put(key, owner);
        return key;
      });
    },

    /** Writes all records, or none if the epoch has changed or a guard doesn't hold. Answers whether it has written. */
    commit(
      owner: string,
      epoch: number | undefined,
      writes: readonly RecordWrite[],
      guards: readonly SnapshotGuard[] = [],
      durability?: IDBTransactionDurability,
    ): Promise<boolean> {
      return write(async (transaction) => {
        const snapshots = transaction.objectStore("snapshots");
        const [state, ...present] = await Promise.all([
          readOwnerState(transaction),
          ...guards.map(({ path }) => snapshots.get(snapshotKey(owner, path))),
        ]);
        if (state.epoch !== epoch) return false;
        // while the device is held, records may be deleted but not written
        if (!isOpenFor(state, owner) && writes.some(({ record }) => record !== null)) return false;
        if (guards.some(({ etag }, index) => (present[index]?.etag ?? null) !== etag)) return false;
        await Promise.all(
          writes.map(({ path, record }) => {
            const key = snapshotKey(owner, path);
            return record ? snapshots.put(record, key) : snapshots.delete(key);
          }),
        );
        return true;
      }, durability);
    },
  };
}

export type SealedRecords = ReturnType<typeof createSealedRecords>;
