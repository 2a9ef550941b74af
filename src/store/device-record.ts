import type { Chain } from "../kit/chain";
import { unheard } from "../kit/faults";
import type { OfflineIdentity, OfflineStore } from "./offline-store";

/** Helpers for a feature that keeps its own record on the device, for one account, changed by a pure function. */

export type IdentityDevice = Pick<OfflineStore, "offlineIdentity">;
export type RecordDevice = IdentityDevice & Pick<OfflineStore, "updateSnapshot">;

/** Whether the account is still the one that an operation began under. */
export async function isCurrentIdentity(
  store: IdentityDevice,
  { owner, epoch }: OfflineIdentity<string | null>,
): Promise<boolean> {
  const now = await store.offlineIdentity();
  return now.epoch === epoch && now.owner === owner;
}

export const accountChanged = () => new Error("Аккаунт изменился");

/** Fails when the account is another one by now. */
export async function needIdentity(store: IdentityDevice, identity: OfflineIdentity<string | null>): Promise<void> {
  if (!(await isCurrentIdentity(store, identity))) throw accountChanged();
}

/** The identity to work under, taken before the first wait. Null when another account, or none, uses the device. */
export async function captureIdentity(store: IdentityDevice, owner: string): Promise<OfflineIdentity | null> {
  const { owner: active, epoch } = await store.offlineIdentity();
  return active === owner ? { owner, epoch } : null;
}

export type HeldIdentity = OfflineIdentity & { guard: () => Promise<void> };

/**
 * Fails when the device or the page belongs to another account. So does the returned `guard`, which is called after
 * each wait.
 */
export async function holdIdentity(
  store: IdentityDevice,
  owner: string,
  { isHere = () => true, changed = accountChanged }: { isHere?: () => boolean; changed?: () => Error } = {},
): Promise<HeldIdentity> {
  const identity = isHere() ? await captureIdentity(store, owner) : null;
  if (!identity || !isHere()) throw changed();
  return {
    ...identity,
    async guard() {
      if (!isHere() || !(await isCurrentIdentity(store, identity)) || !isHere()) throw changed();
    },
  };
}

/** The values of all records whose paths begin like this. `isMeant` picks those that have to be opened. */
export async function loadAll(
  store: Pick<OfflineStore, "listSnapshots" | "loadSnapshot">,
  owner: string,
  beginning: string,
  isMeant: (path: string, index: number, all: readonly string[]) => boolean = () => true,
): Promise<unknown[]> {
  const paths = (await store.listSnapshots(owner, beginning)).filter(isMeant);
  return Promise.all(paths.map(async (path) => (await store.loadSnapshot(owner, path))?.value));
}

/** Runs `work` in its turn, under the epoch of the call however long the turn takes to come. */
export function queueWrite<Result>(
  queue: Chain,
  store: Pick<OfflineStore, "offlineEpoch">,
  epoch: number | undefined,
  work: (epoch: number) => Promise<Result>,
): Promise<Result> {
  const captured = epoch === undefined ? store.offlineEpoch() : Promise.resolve(epoch);
  // the caller hears of a failure when its turn comes
  captured.catch(unheard);
  return queue(async () => work(await captured));
}

export interface RecordChange<Value> {
  value: Value | null;
  /** The value before the change. */
  before: Value | null;
  /** Whether the record has the value of this change. False when the change left it as another writer had stored it. */
  isOwn: boolean;
}

/**
 * Changes a record. Answers null when the account has changed: then nothing was written. `change` may run several
 * times.
 */
export async function changeRecord<Value extends object>(
  store: RecordDevice,
  identity: OfflineIdentity,
  path: string,
  read: (stored: unknown) => Value | null,
  change: (old: Value | null) => Value | undefined,
  durability?: IDBTransactionDurability,
): Promise<RecordChange<Value> | null> {
  let last: RecordChange<Value> = { value: null, before: null, isOwn: false };
  const step = (stored: unknown) => {
    const old = read(stored);
    const value = change(old);
    last = value === undefined ? { value: old, before: old, isOwn: false } : { value, before: old, isOwn: true };
    return value;
  };
  const stored = await store.updateSnapshot(identity.owner, path, step, identity.epoch, durability);
  // an absent record that stays absent looks like a refusal
  if (stored === null && (last.isOwn || !(await isCurrentIdentity(store, identity)))) return null;
  return last;
}
