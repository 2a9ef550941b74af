import { applyDifference } from "../kit/answer-difference";
import type { Chain } from "../kit/chain";
import { unheard } from "../kit/faults";
import { openOffline, type SnapshotRecord, sealOffline } from "./offline-crypto";
import type { OfflineDatabase, ReadTransaction, WriteTransaction } from "./offline-database";
import { isOpenFor, readOwnerState } from "./owner-state";
import type { SealedRecords } from "./sealed-records";
import { snapshotKey } from "./snapshot-keys";

/**
 * Copies of long lists that grow. The copy of a chat list weighs up to a megabyte, and each new message changes one row
 * of it. So the device writes only the difference, as a small record beside the copy. Whoever reads the copy gets all
 * of it, and whoever replaces or deletes it takes the additions away: `sealed-records` sees to both.
 */

/** A copy that can grow. Its holder is the only one who extends it; when somebody else changes the copy, that ends. */
export interface GrowingCopy {
  readonly owner: string;
  readonly path: string;
  readonly epoch: number;
  etag: string;
  additions: number;
}

type Place = Pick<GrowingCopy, "etag" | "additions">;

/** After so many additions the copy is written anew: to read it must stay quick. */
const mostAdditions = 200;

/** A record as it lies on the device. */
export interface StoredCopy {
  sealed: SnapshotRecord | undefined;
  additions: readonly SnapshotRecord[];
}

const listOf = (key: string) => `${key.slice(0, -1)},`;

const additionKey = (owner: string, path: string, { etag, additions }: Place): string =>
  JSON.stringify([owner, path, etag, String(additions).padStart(6, "0")]);

/** An addition opens only in its own place. */
const additionPath = (path: string, { etag, additions }: Place): string => `${path}#${etag}#${additions}`;

/** The key of a record, together with those of all its additions. */
export function keysOf(owner: string, path: string): IDBKeyRange {
  const key = snapshotKey(owner, path);
  return IDBKeyRange.bound(listOf(key), key);
}

function additionsTo(owner: string, path: string, { etag = "" }: SnapshotRecord): IDBKeyRange {
  const start = listOf(JSON.stringify([owner, path, etag]));
  return IDBKeyRange.bound(start, `${start}\uffff`);
}

const mayHaveGrown = (record: SnapshotRecord | undefined): record is SnapshotRecord =>
  record?.version === 1 && record.grows === true;

export async function readAdditions(
  transaction: ReadTransaction,
  owner: string,
  path: string,
  record: SnapshotRecord | undefined,
): Promise<readonly SnapshotRecord[]> {
  if (!mayHaveGrown(record)) return [];
  return transaction.objectStore("snapshots").getAll(additionsTo(owner, path, record));
}

/** Names the present state of a record: it changes with each addition, too. */
export async function readVersion(transaction: WriteTransaction, owner: string, path: string): Promise<string | null> {
  const snapshots = transaction.objectStore("snapshots");
  const record = await snapshots.get(snapshotKey(owner, path));
  const count = mayHaveGrown(record) ? await snapshots.count(additionsTo(owner, path, record)) : 0;
  return versionOf(record, count);
}

export const versionOf = (record: Pick<SnapshotRecord, "etag"> | undefined, additions: number): string | null =>
  additions > 0 ? `${record?.etag}+${additions}` : (record?.etag ?? null);

/** Puts the value together. */
export async function openAdditions(
  key: CryptoKey,
  owner: string,
  path: string,
  value: unknown,
  { sealed, additions }: StoredCopy,
): Promise<unknown> {
  const etag = sealed?.etag ?? "";
  const opened = await Promise.all(
    additions.map((record, index) =>
      openOffline(key, owner, additionPath(path, { etag, additions: index + 1 }), record),
    ),
  );
  return opened.reduce(applyDifference, value);
}

export function createGrownCopies(database: OfflineDatabase, records: SealedRecords, queue: Chain) {
  /** Seals a whole value, and writes it if the device has this version of it. Answers the new etag. */
  async function write(
    { owner, path, epoch }: Pick<GrowingCopy, "owner" | "path" | "epoch">,
    value: unknown,
    before?: { saved: number; etag: string | null },
  ): Promise<string | null> {
    const key = await records.keyFor(owner, epoch);
    if (!key) return null;
    const sealed = await sealOffline(key, owner, path, value);
    const record: SnapshotRecord = { ...sealed, saved: before?.saved ?? sealed.saved, grows: true };
    const guards = before ? [{ path, etag: before.etag }] : [];
    return (await records.commit(owner, epoch, [{ path, record }], guards)) ? (record.etag ?? null) : null;
  }

  /** Joins the copy and its additions to one record. */
  async function fold(copy: GrowingCopy): Promise<void> {
    const { epoch, records: found } = await records.load(copy.owner, [copy.path]);
    const [before] = found ?? [];
    const etag = before && epoch === copy.epoch ? await write(copy, before.value, before) : null;
    if (etag !== null) Object.assign(copy, { etag, additions: 0 } satisfies Place);
  }

  return {
    /** Saves an answer that will grow. Null for a refusal. */
    async saveCopy(owner: string, path: string, value: unknown, epoch: number): Promise<GrowingCopy | null> {
      return queue(async () => {
        const etag = await write({ owner, path, epoch }, value);
        return etag === null ? null : { owner, path, epoch, etag, additions: 0 };
      });
    },

    /** Adds a difference. False when the device no longer has exactly this copy. */
    async extendCopy(copy: GrowingCopy, difference: unknown): Promise<boolean> {
      const { owner, path, epoch } = copy;
      const isAdded = await queue(async () => {
        const key = await records.keyFor(owner, epoch);
        if (!key) return false;
        const next: Place = { etag: copy.etag, additions: copy.additions + 1 };
        const record = await sealOffline(key, owner, additionPath(path, next), difference);
        const isWritten = await database.write(async (transaction) => {
          const snapshots = transaction.objectStore("snapshots");
          const state = await readOwnerState(transaction);
          if (state.epoch !== epoch || !isOpenFor(state, owner)) return false;
          // whoever replaces a copy deletes its additions: the last one proves that the copy is there, and is quick to find
          const isThere =
            copy.additions > 0
              ? (await snapshots.getKey(additionKey(owner, path, copy))) !== undefined
              : (await snapshots.get(snapshotKey(owner, path)))?.etag === copy.etag;
          if (isThere) await snapshots.put(record, additionKey(owner, path, next));
          return isThere;
        });
        if (isWritten) copy.additions = next.additions;
        return isWritten;
      });
      // the caller doesn't wait for that, only what is asked of the store afterwards
      if (isAdded && copy.additions >= mostAdditions) queue(() => fold(copy)).catch(unheard);
      return isAdded;
    },
  };
}
