import type { ReadTransaction, WriteTransaction } from "./offline-database";

/**
 * Who may use the data of this device. An owner is active, or held until a sign-in proves who is there; each change of
 * the account raises the epoch, and with it ends whatever was begun before.
 */
export interface OwnerState {
  epoch: number;
  active?: string;
  /** The owner who can reopen the device by a sign-in; true when no such owner is known. */
  held?: string | true;
}

/** Gives the new state; null refuses the change. */
export type OwnerChange = (state: OwnerState) => OwnerState | null;

export const isOwnerId = (owner: unknown): owner is string =>
  typeof owner === "string" && owner !== "" && !owner.startsWith("$");

/** While nobody is active or held, every owner may read and write. */
export const isOpenFor = ({ active, held }: OwnerState, owner: string): boolean =>
  held === undefined && (active === undefined || active === owner);

export async function readOwnerState(transaction: ReadTransaction | WriteTransaction): Promise<OwnerState> {
  const accounts = transaction.objectStore("accounts");
  const [epoch, active, held] = await Promise.all([
    accounts.get("$epoch"),
    accounts.get("$active"),
    accounts.get("$suspended"),
  ]);
  return {
    epoch: typeof epoch === "number" ? epoch : 0,
    active: typeof active === "string" ? active : undefined,
    held: typeof held === "string" || held === true ? held : undefined,
  };
}

export async function writeOwnerState(transaction: WriteTransaction, { epoch, active, held }: OwnerState) {
  const accounts = transaction.objectStore("accounts");
  await Promise.all([
    accounts.put(epoch, "$epoch"),
    active === undefined ? accounts.delete("$active") : accounts.put(active, "$active"),
    held === undefined ? accounts.delete("$suspended") : accounts.put(held, "$suspended"),
  ]);
}

export const activate =
  (owner: string, authenticated: boolean): OwnerChange =>
  ({ epoch, active, held }) => {
    const holder = active ?? held;
    const isChange = holder !== undefined && holder !== owner;
    if (!authenticated && (held !== undefined || isChange)) return null;
    return { epoch: isChange ? epoch + 1 : epoch, active: owner };
  };

/** Closes the data before a sign-in, until the server has named the account. */
export const park: OwnerChange = ({ epoch, active, held }) => ({ epoch: epoch + 1, held: active ?? held });

/** Closes the data after a session that has ended without a sign-out. */
export const suspend: OwnerChange = ({ epoch, active, held }) => ({ epoch: epoch + 1, held: active ?? held ?? true });

export const signOut =
  (owner: string): OwnerChange =>
  ({ epoch, active }) =>
    active === undefined || active === owner ? { epoch: epoch + 1, held: true } : null;

/** Like `signOut`, but another account that uses the device stays signed in. */
export const forget =
  (owner: string): OwnerChange =>
  (state) =>
    signOut(owner)(state) ?? state;
