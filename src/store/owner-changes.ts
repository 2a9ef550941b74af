import type { Chain } from "../kit/chain";
import type { OfflineDatabase, WriteTransaction } from "./offline-database";
import {
  activate,
  forget,
  isOwnerId,
  type OwnerChange,
  type OwnerState,
  park,
  readOwnerState,
  signOut,
  suspend,
  writeOwnerState,
} from "./owner-state";
import { readSnapshotKey } from "./sealed-records";

export interface OwnerChangesOptions {
  database: OfflineDatabase;
  queue: Chain;
  /**
   * Under this name other windows learn that the account has changed: a key of the browser storage, and a channel for
   * what the worker changes, which has no such storage.
   */
  ownerStorageKey: string;
  /** Records at other paths go when the session ends without a sign-out; by default all stay. */
  outlivesSession?: (path: string) => boolean;
}

type Cleaning = (transaction: WriteTransaction) => Promise<unknown>;

async function deleteRecords(transaction: WriteTransaction, goes: (owner: string, path: string) => boolean) {
  const snapshots = transaction.objectStore("snapshots");
  const keys = (await snapshots.getAllKeys()).filter((key) => {
    const parts = readSnapshotKey(key);
    return parts !== null && goes(...parts);
  });
  await Promise.all(keys.map((key) => snapshots.delete(key)));
}

/** The transitions between accounts. Each is one transaction, and ends what was begun under an older epoch. */
export function createOwnerChanges({ database, queue, ownerStorageKey, outlivesSession }: OwnerChangesOptions) {
  function announce(owner: string | null): void {
    try {
      if (owner === null) localStorage.removeItem(ownerStorageKey);
      else localStorage.setItem(ownerStorageKey, owner);
    } catch {
      // the worker has no such storage, and a page may be denied it
    }
  }

  /** Null: the epoch has moved, or the change refuses. */
  async function move(epoch: number | undefined, change: OwnerChange, clean?: Cleaning): Promise<OwnerState | null> {
    let before = epoch;
    const next = await database.write(async (transaction) => {
      const state = await readOwnerState(transaction);
      before = state.epoch;
      const changed = epoch === undefined || epoch === state.epoch ? change(state) : null;
      if (!changed) return null;
      await clean?.(transaction);
      await writeOwnerState(transaction, changed);
      return changed;
    });
    if (next && next.epoch !== before) {
      const channel = new BroadcastChannel(ownerStorageKey);
      channel.postMessage(next.active ?? null);
      channel.close();
    }
    return next;
  }

  async function close(epoch: number | undefined, change: OwnerChange, clean?: Cleaning): Promise<boolean> {
    if (!(await move(epoch, change, clean))) return false;
    announce(null);
    return true;
  }

  const cleanOwner =
    (owner: string): Cleaning =>
    async (transaction) => {
      await transaction.objectStore("accounts").delete(owner);
      await deleteRecords(transaction, (other) => other === owner);
    };

  return {
    /**
     * The epoch now current (0 is one), or null when refused. Only an authenticated activation, after the server has
     * named this account, ends a hold or takes the device over from another account.
     */
    async activateOfflineOwner(owner: string, epoch?: number, authenticated = false): Promise<number | null> {
      if (!isOwnerId(owner)) return null;
      const state = await move(epoch, activate(owner, authenticated));
      if (!state) return null;
      announce(owner);
      return state.epoch;
    },

    /** Before a sign-in or a switch. */
    async parkOfflineOwner(epoch?: number): Promise<boolean> {
      return queue(async () => (await move(epoch, park)) !== null);
    },

    /** The session has ended without a sign-out: the data stays, closed, until the same owner signs in. */
    async suspendSnapshots(epoch?: number): Promise<boolean> {
      const clean: Cleaning | undefined =
        outlivesSession && ((transaction) => deleteRecords(transaction, (_owner, path) => !outlivesSession(path)));
      return queue(() => close(epoch, suspend, clean));
    },

    /** Sign-out: deletes the key and every record of this owner. Refuses while somebody else uses the device. */
    async clearOfflineOwner(owner: string, epoch?: number): Promise<boolean> {
      return isOwnerId(owner) && queue(() => close(epoch, signOut(owner), cleanOwner(owner)));
    },

    /** The same for an exit that somebody asked for: it counts whoever uses the device, and under any epoch. */
    async forgetOfflineOwner(owner: string): Promise<void> {
      if (!isOwnerId(owner)) return;
      const state = await queue(() => move(undefined, forget(owner), cleanOwner(owner)));
      if (state?.active === undefined) announce(null);
    },

    async clearSnapshots(epoch?: number): Promise<boolean> {
      const clean: Cleaning = (transaction) =>
        Promise.all([transaction.objectStore("accounts").clear(), transaction.objectStore("snapshots").clear()]);
      return queue(() => close(epoch, (state) => ({ epoch: state.epoch + 1 }), clean));
    },
  };
}
