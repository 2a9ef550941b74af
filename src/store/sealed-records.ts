import { keysOf, openAdditions, readAdditions, readVersion, type StoredCopy, versionOf } from "./grown-copies";
import { makeOfflineKey, openOffline, openOfflineBlob, type SnapshotRecord } from "./offline-crypto";
import type { Connection, OfflineDatabase, ReadTransaction, WriteTransaction } from "./offline-database";
import { isOpenFor, isOwnerId, readOwnerState } from "./owner-state";
import { snapshotKey } from "./snapshot-keys";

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

/** A record as this window last read or wrote it, still sealed; undefined when there was none. */
interface SeenRecord {
  connection: Connection;
  epoch: number;
  sealed: SnapshotRecord | undefined;
}

const mostSeen = 16;
const largestSeenBytes = 65_536;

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

  /** The small records that this window has seen last: whoever changes one of them again needn't read it first. */
  const seen = new Map<string, SeenRecord>();

  function remember(key: string, record: SeenRecord): void {
    seen.delete(key);
    const { sealed } = record;
    if (sealed && (sealed.version !== 1 || sealed.grows || sealed.data.byteLength > largestSeenBytes)) return;
    seen.set(key, record);
    const [oldest] = seen.size > mostSeen ? seen.keys() : [];
    if (oldest !== undefined) seen.delete(oldest);
  }

  const openAll = (
    open: Opener,
    key: CryptoKey | null,
    owner: string,
    paths: readonly string[],
    all: readonly StoredCopy[],
  ) =>
    Promise.all(
      all.map(async (copy, index) => {
        const { sealed, additions } = copy;
        const path = paths[index] ?? "";
        if (!sealed || !key) return null;
        const value = await openAdditions(key, owner, path, await open(key, owner, path, sealed), copy);
        const { saved } = additions.at(-1) ?? sealed;
        return { value, saved, etag: versionOf(sealed, additions.length) };
      }),
    );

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
      const { state, copies, key } = await read(async (transaction) => {
        const snapshots = transaction.objectStore("snapshots");
        const [state, ...copies] = await Promise.all([
          readOwnerState(transaction),
          ...paths.map(async (path) => {
            const sealed = await snapshots.get(snapshotKey(owner, path));
            return { sealed, additions: await readAdditions(transaction, owner, path, sealed) };
          }),
        ]);
        const { db: connection } = transaction;
        for (const [index, path] of paths.entries())
          remember(snapshotKey(owner, path), { connection, epoch: state.epoch, sealed: copies[index]?.sealed });
        return { state, copies, key: isOpenFor(state, owner) ? await readKey(transaction, state.epoch, owner) : null };
      });
      const { epoch } = state;
      const isEmpty = copies.every(({ sealed }) => sealed === undefined);
      if (!isOpenFor(state, owner) || (!key && !isEmpty)) return { epoch, records: null };
      const records = await openAll(open, key, owner, paths, copies);
      // the account may have changed while the records were opened
      const now = isEmpty ? state : await read(readOwnerState);
      return { epoch, records: now.epoch === epoch && isOpenFor(now, owner) ? records : null };
    },

    /**
     * The records as this window last saw them, without looking at the disk; null unless it has seen all of them under
     * one epoch. They may be outdated: only `commit` tells.
     */
    async recall(owner: string, paths: readonly string[], open: Opener = openAny): Promise<Reading | null> {
      const connection = await connect();
      const found = paths.map((path) => seen.get(snapshotKey(owner, path)));
      const epoch = found[0]?.epoch ?? -1;
      const key = knownKey(connection, epoch, owner);
      if (!key || !found.every((record) => record?.epoch === epoch && record.connection === connection)) return null;
      const copies = found.map((record) => ({ sealed: record?.sealed, additions: [] }));
      return { epoch, records: await openAll(open, key, owner, paths, copies) };
    },

    /** Forgets what this window has seen, as another account may begin. */
    forget(): void {
      known = null;
      seen.clear();
    },

    /** The owner's key, made at the first write; null when this owner may not write under this epoch. */
    async keyFor(owner: string, epoch: number | undefined): Promise<CryptoKey | null> {
      const connection = await connect();
      const before = knownKey(connection, epoch, owner);
      if (before) return before;
      const candidate = await makeOfflineKey();
      const stored = await write(async (transaction) => {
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
      if (stored && epoch !== undefined) known = { connection, epoch, owner, key: stored };
      return stored;
    },

    /** The key of this owner, if it is the last one that this window has used. */
    lastKey: (owner: string): CryptoKey | null => (known?.owner === owner ? known.key : null),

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
          ...guards.map(({ path }) => readVersion(transaction, owner, path)),
        ]);
        if (state.epoch !== epoch) return false;
        // while the device is held, records may be deleted but not written
        if (!isOpenFor(state, owner) && writes.some(({ record }) => record !== null)) return false;
        if (guards.some(({ etag }, index) => present[index] !== etag)) return false;
        const written = writes.flatMap(({ path, record }) => [
          // only copies of the server's answers have additions to take away
          ...(record && !path.startsWith("/api/") ? [] : [snapshots.delete(keysOf(owner, path))]),
          ...(record ? [snapshots.put(record, snapshotKey(owner, path))] : []),
        ]);
        // the browser now finishes by itself, even if the page is killed before it hears of it
        transaction.commit();
        await Promise.all(written);
        const { db: connection } = transaction;
        for (const { path, record } of writes)
          remember(snapshotKey(owner, path), { connection, epoch: state.epoch, sealed: record ?? undefined });
        return true;
      }, durability);
    },
  };
}

export type SealedRecords = ReturnType<typeof createSealedRecords>;
