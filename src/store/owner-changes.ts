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
import { readSnapshotKey } from "./snapshot-keys";

export interface OwnerChangesOptions {
  database: OfflineDatabase;
  queue: Chain;
  /** Called after each change, to drop what this window remembers of the records. */
  onMove: () => void;
  /** Called when the records and the key of an owner are deleted. It mustn't fail. */
  onExit: () => Promise<void>;
  /**
   * The name of the storage key and of the channel by which other windows learn that the account has changed. The
   * channel is for changes by the worker, which can't write to the browser storage.
   */
  ownerStorageKey: string;
  /** Picks the records that stay when the session ends without a sign-out. By default all of them stay. */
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
export function createOwnerChanges({
  database,
  queue,
  onMove,
  onExit,
  ownerStorageKey,
  outlivesSession,
}: OwnerChangesOptions) {
  function announce(owner: string | null): void {
    try {
      if (owner === null) localStorage.removeItem(ownerStorageKey);
      else localStorage.setItem(ownerStorageKey, owner);
    } catch {
      // the worker has no such storage, and a page may be denied it
    }
  }

  /** Answers the new state; null when the epoch has moved on, or the change refuses. */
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
    onMove();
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
      void onExit();
      await transaction.objectStore("accounts").delete(owner);
      await deleteRecords(transaction, (other) => other === owner);
    };

  return {
    /**
     * Gives the device to an account. Answers the new epoch, which may be 0, or null for a refusal. Only an
     * authenticated activation, after the server has named this account, ends a hold or replaces another account.
     */
    async activateOfflineOwner(owner: string, epoch?: number, authenticated = false): Promise<number | null> {
      if (!isOwnerId(owner)) return null;
      const state = await move(epoch, activate(owner, authenticated));
      if (!state) return null;
      announce(owner);
      return state.epoch;
    },

    /** Closes the device before a sign-in or a switch of accounts. */
    async parkOfflineOwner(epoch?: number): Promise<boolean> {
      return queue(async () => (await move(epoch, park)) !== null);
    },

    /**
     * Closes the device when the session has ended without a sign-out. The data stays for the next sign-in of the same
     * owner.
     */
    async suspendSnapshots(epoch?: number): Promise<boolean> {
      const clean: Cleaning | undefined =
        outlivesSession && ((transaction) => deleteRecords(transaction, (_owner, path) => !outlivesSession(path)));
      return queue(() => close(epoch, suspend, clean));
    },

    /** Signs the owner out: deletes the key and all records. Refuses while another account uses the device. */
    async clearOfflineOwner(owner: string, epoch?: number): Promise<boolean> {
      return isOwnerId(owner) && queue(() => close(epoch, signOut(owner), cleanOwner(owner)));
    },

    /**
     * Deletes the same when the user has asked for it: also while another account uses the device, and under any epoch.
     */
    async forgetOfflineOwner(owner: string): Promise<void> {
      if (!isOwnerId(owner)) return;
      const state = await queue(() => move(undefined, forget(owner), cleanOwner(owner)));
      if (state?.active === undefined) announce(null);
    },

    async clearSnapshots(epoch?: number): Promise<boolean> {
      const clean: Cleaning = (transaction) => {
        void onExit();
        return Promise.all([transaction.objectStore("accounts").clear(), transaction.objectStore("snapshots").clear()]);
      };
      return queue(() => close(epoch, (state) => ({ epoch: state.epoch + 1 }), clean));
    },
  };
}
