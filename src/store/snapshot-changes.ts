import type { Chain } from "../kit/chain";
import { openOffline, type Sealable, sealOffline, sealOfflineBlob } from "./offline-crypto";
import type { SealedRecords, SnapshotGuard } from "./sealed-records";

/**
 * Changes records on the basis of what was read: one record, a pair, or one record on condition that others are
 * unchanged. When another window has written in between, nothing is written.
 */

/** Gives the new value, or `undefined` to leave the record alone. May run several times, may throw, never waits. */
export type SnapshotChange = (value: unknown) => unknown;

export type SnapshotPair = readonly [string, string];
export type PairValues = readonly [unknown, unknown];
export type PairChange = (values: PairValues) => PairValues | undefined;

const mostAttempts = 4;
const longestPairPath = 1200;
const lost = Symbol("another writer was faster");

type Durability = IDBTransactionDurability;

function checkPair(pair: unknown): void {
  const isPath = (path: unknown) => typeof path === "string" && path !== "" && path.length <= longestPairPath;
  if (!Array.isArray(pair) || pair.length !== 2 || !pair.every(isPath) || pair[0] === pair[1])
    throw new Error("Некорректные записи черновика");
}

function checkGuards(guards: unknown, target: string): void {
  const isGuard = (guard: Partial<SnapshotGuard> | null) =>
    typeof guard?.path === "string" && guard.path !== "" && guard.path !== target;
  if (!Array.isArray(guards) || guards.length < 1 || guards.length > 3 || !guards.every(isGuard))
    throw new Error("Invalid draft guards");
}

/** Tries again with fresh data as long as other windows are faster. */
async function insist<Result>(attempt: () => Promise<Result | typeof lost>): Promise<Result> {
  for (let count = 0; count < mostAttempts; count += 1) {
    const result = await attempt();
    if (result !== lost) return result;
  }
  throw new Error("Черновик изменился в другом окне. Повторите.");
}

export interface SnapshotChangesOptions {
  records: SealedRecords;
  queue: Chain;
  /** Lets the changes of this window wait for each other. */
  turns: Chain;
  offlineEpoch: () => Promise<number>;
}

export function createSnapshotChanges({ records, queue, turns, offlineEpoch }: SnapshotChangesOptions) {
  const inTurn: Chain = (work) => queue(() => turns(work));

  /** Tries once. Answers the new value, the old one when nothing was to be changed, or null for a refusal. */
  async function changeOne(
    owner: string,
    path: string,
    change: SnapshotChange,
    {
      epoch,
      guards,
      durability,
      keepsAge = false,
    }: { epoch: number; guards?: readonly SnapshotGuard[]; durability?: Durability; keepsAge?: boolean },
  ): Promise<unknown> {
    const reading = await records.load(owner, [path]);
    if (reading.epoch !== epoch) return null;
    const before = reading.records?.[0];
    const old = before?.value || null;
    const value = change(old);
    if (value === undefined) return old;
    const key = await records.keyFor(owner, epoch);
    if (!key) return null;
    const record = await sealOffline(key, owner, path, value);
    if (keepsAge && before) record.saved = before.saved;
    if (guards) checkGuards(guards, path);
    const seen = { path, etag: before?.etag ?? null };
    const isWritten = await records.commit(owner, epoch, [{ path, record }], [seen, ...(guards ?? [])], durability);
    return isWritten ? value : lost;
  }

  return {
    async updateSnapshot(
      owner: string,
      path: string,
      change: SnapshotChange,
      epoch?: number,
      durability?: Durability,
    ): Promise<unknown> {
      const at = epoch ?? (await offlineEpoch());
      return inTurn(() => insist(() => changeOne(owner, path, change, { epoch: at, durability })));
    },

    /** Takes something out of a copy of the server's answer. The copy stays as old as it was. */
    trimSnapshot: async (owner: string, path: string, change: SnapshotChange, epoch: number): Promise<unknown> =>
      inTurn(() => insist(() => changeOne(owner, path, change, { epoch, keepsAge: true }))),

    /** Reads both values in one transaction. A missing one is null. */
    async loadSnapshotPair(owner: string, pair: SnapshotPair): Promise<PairValues | null> {
      checkPair(pair);
      return queue(async () => {
        const { records: found } = await records.load(owner, pair, openOffline);
        return found && [found[0]?.value ?? null, found[1]?.value ?? null];
      });
    },

    /** Changes both records, or neither. */
    async updateSnapshotPair(
      owner: string,
      pair: SnapshotPair,
      change: PairChange,
      epoch?: number,
      durability?: Durability,
    ): Promise<PairValues | null> {
      checkPair(pair);
      const at = epoch ?? (await offlineEpoch());
      return inTurn(() =>
        insist(async () => {
          const { epoch: now, records: found } = await records.load(owner, pair, openOffline);
          if (!found || now !== at) return null;
          const old: PairValues = [found[0]?.value ?? null, found[1]?.value ?? null];
          const values = change(old);
          if (values === undefined) return old;
          if (!Array.isArray(values) || values.length !== 2) throw new Error("Некорректное изменение черновика");
          const key = await records.keyFor(owner, at);
          if (!key) return null;
          const writes = await Promise.all(
            pair.map(async (path, index) => ({ path, record: await sealOffline(key, owner, path, values[index]) })),
          );
          const seen = pair.map((path, index) => ({ path, etag: found[index]?.etag ?? null }));
          return (await records.commit(owner, at, writes, seen, durability)) ? values : lost;
        }),
      );
    },

    async saveBlobSnapshotGuarded(
      owner: string,
      path: string,
      blob: Sealable,
      guards: readonly SnapshotGuard[],
      epoch: number,
      durability?: Durability,
    ): Promise<boolean> {
      return queue(async () => {
        const key = await records.keyFor(owner, epoch);
        if (!key) return false;
        const record = await sealOfflineBlob(key, owner, path, blob);
        checkGuards(guards, path);
        return records.commit(owner, epoch, [{ path, record }], guards, durability);
      });
    },

    /** Changes a record if the guards hold. It tries once: when another window was faster, that counts as a refusal. */
    async updateSnapshotGuarded(
      owner: string,
      path: string,
      change: SnapshotChange,
      guards: readonly SnapshotGuard[],
      epoch: number,
      durability?: Durability,
    ): Promise<unknown> {
      return inTurn(async () => {
        const result = await changeOne(owner, path, change, { epoch, guards, durability });
        return result === lost ? null : result;
      });
    },

    /** Deletes a record if the guards hold, also while the store is held. */
    async removeSnapshotGuarded(
      owner: string,
      path: string,
      guards: readonly SnapshotGuard[],
      epoch: number,
    ): Promise<boolean> {
      return queue(async () => {
        checkGuards(guards, path);
        return records.commit(owner, epoch, [{ path, record: null }], guards);
      });
    },
  };
}
