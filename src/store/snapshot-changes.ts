import type { Chain } from "../kit/chain";
import { openOffline, type Sealable, sealOffline, sealOfflineBlob } from "./offline-crypto";
import type { Reading, SealedRecords, SnapshotGuard } from "./sealed-records";
import type { WindowTurns } from "./window-turns";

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

export interface SnapshotChangesOptions {
  records: SealedRecords;
  queue: Chain;
  changes: Chain;
  turns: WindowTurns;
}

/**
 * Gets null instead of the values when the device is closed to this owner. `undefined` leaves all records alone, and as
 * a value the record in this place.
 */
export type SnapshotStep = (old: readonly unknown[] | null) => readonly unknown[] | undefined;

interface Change {
  owner: string;
  paths: readonly string[];
  step: SnapshotStep;
  /** Without an epoch the change may happen as long as the device is open for its owner. */
  epoch: number | undefined;
  guards?: readonly SnapshotGuard[];
  durability?: Durability;
  /** Whether the records stay as old as they were. */
  keepsAge?: boolean;
}

type Outcome = readonly unknown[] | null | typeof lost;

export function createSnapshotChanges({ records, queue, changes, turns }: SnapshotChangesOptions) {
  /** Answers the new values, the old ones when nothing was to be changed, null for a refusal, or `lost`. */
  async function attempt(
    { owner, paths, step, epoch: expected, guards = [], durability, keepsAge = false }: Change,
    reading: Reading,
  ): Promise<Outcome> {
    const { epoch, records: found } = reading;
    if (expected !== undefined && expected !== epoch) return null;
    const old = found?.map((record) => record?.value ?? null) ?? null;
    const values = step(old);
    if (values === undefined) return old;
    const key = await records.keyFor(owner, epoch);
    if (!key) return null;
    const seal = async (path: string, index: number) => {
      const record = await sealOffline(key, owner, path, values[index]);
      return { path, record: { ...record, saved: (keepsAge && found?.[index]?.saved) || record.saved } };
    };
    const writes = await Promise.all(
      paths.flatMap((path, index) => (values[index] === undefined ? [] : seal(path, index))),
    );
    const seen = paths.map((path, index) => ({ path, etag: found?.[index]?.etag ?? null }));
    return (await records.commit(owner, epoch, writes, [...seen, ...guards], durability)) ? values : lost;
  }

  /**
   * Changes records that this window has seen lately in a single transaction, which proves that they are still the
   * same. Null unless that has written them: what else outdated data leads to says nothing.
   */
  async function attemptAtOnce(change: Change): Promise<Outcome> {
    const reading = await records.recall(change.owner, change.paths);
    let isWriting = false;
    function step(old: Parameters<SnapshotStep>[0]) {
      const values = change.step(old);
      isWriting = values !== undefined;
      return values;
    }
    try {
      const outcome = reading && (await attempt({ ...change, step }, reading));
      return isWriting ? outcome : null;
    } catch (error) {
      if (isWriting) throw error;
      return null;
    }
  }

  /** Tries again with fresh data while other windows are faster, at most so often. */
  const make = (wanted: Change, mostTries = mostAttempts): Promise<Outcome> =>
    changes(async () => {
      const first = await turns.jump(() => attemptAtOnce(wanted));
      if (first !== null && first !== lost) return first;
      return turns.take(async () => {
        let outcome: Outcome = lost;
        for (let tries = first === lost && mostTries > 1 ? 1 : 0; outcome === lost && tries < mostTries; tries += 1)
          outcome = await attempt(wanted, await records.load(wanted.owner, wanted.paths));
        return outcome;
      });
    });

  async function insist(wanted: Change): Promise<readonly unknown[] | null> {
    const outcome = await make(wanted);
    if (outcome === lost) throw new Error("Черновик изменился в другом окне. Повторите.");
    return outcome;
  }

  /** With `guards` it tries once: when another window was faster, that counts as a refusal. */
  async function updateSnapshots(
    owner: string,
    paths: readonly string[],
    step: SnapshotStep,
    { guards, ...more }: Partial<Pick<Change, "epoch" | "guards" | "durability">> = {},
  ): Promise<readonly unknown[] | null> {
    const wanted = { owner, paths, step, epoch: undefined, guards, ...more };
    if (!guards) return insist(wanted);
    const outcome = await make(wanted, 1);
    return outcome === lost ? null : outcome;
  }

  const stepOf =
    (change: SnapshotChange): SnapshotStep =>
    (old) => {
      const value = change(old?.[0] || null);
      return value === undefined ? undefined : [value];
    };

  return {
    updateSnapshots,

    async updateSnapshot(
      owner: string,
      path: string,
      change: SnapshotChange,
      epoch?: number,
      durability?: Durability,
    ): Promise<unknown> {
      const outcome = await insist({ owner, paths: [path], step: stepOf(change), epoch, durability });
      return outcome?.[0] ?? null;
    },

    /** Takes something out of a copy of the server's answer. The copy stays as old as it was. */
    async trimSnapshot(owner: string, path: string, change: SnapshotChange, epoch: number): Promise<unknown> {
      const outcome = await insist({ owner, paths: [path], step: stepOf(change), epoch, keepsAge: true });
      return outcome?.[0] ?? null;
    },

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
      const step: SnapshotStep = (old) => {
        const values = old ? change([old[0], old[1]]) : undefined;
        if (values && (values.length !== 2 || values.includes(undefined)))
          throw new Error("Некорректное изменение черновика");
        return values;
      };
      const values = await insist({ owner, paths: pair, step, epoch, durability });
      return values && [values[0], values[1]];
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

    /** Changes a record if the guards hold, in one try. */
    async updateSnapshotGuarded(
      owner: string,
      path: string,
      change: SnapshotChange,
      guards: readonly SnapshotGuard[],
      epoch: number,
      durability?: Durability,
    ): Promise<unknown> {
      checkGuards(guards, path);
      const values = await updateSnapshots(owner, [path], stepOf(change), { epoch, guards, durability });
      return values?.[0] ?? null;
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
