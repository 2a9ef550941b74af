import { withDeadline } from "../kit/deadline";
import { hasUnsavedForm } from "../kit/edited-forms";
import { orElse, unheard } from "../kit/faults";
import { readFresh } from "../kit/fresh-read";
import { isRecord } from "../kit/records";
import * as offlineStore from "../store/offline-store";

export interface AccountDepartureOptions {
  getOwner: () => string | null;
  store?: Pick<offlineStore.OfflineStore, "offlineIdentity" | "suspendSnapshots">;
  leave?: (address: string) => void;
  /** Asks the server itself who is signed in; the device then follows. */
  readAccount?: () => Promise<unknown>;
}

/**
 * A page can outlive its account: another window signed out, or Back revives the page as it was. What it shows must not
 * stay for whoever holds the phone now, with or without a network.
 */
export function createAccountDeparture({
  getOwner,
  store = offlineStore,
  leave = (address) => location.replace(address),
  readAccount = () => readFresh("me", null),
}: AccountDepartureOptions) {
  let isAsking = false;
  let isLeaving = false;

  function depart(): void {
    isLeaving = true;
    document.body.hidden = true;
    const { search } = location;
    // A listing that somebody was sent doesn't go with the account. Without a change before its fragment the address would
    // load nothing.
    leave(search.startsWith("?listing=") ? `/${search}&#market` : "/");
  }

  async function closeDevice(): Promise<void> {
    const { owner, epoch } = await store.offlineIdentity();
    if (owner === getOwner()) await store.suspendSnapshots(epoch);
  }

  return {
    /** From then on the page notes nothing more of its account on the device. */
    hasBegun: () => isLeaving,

    /** The session has ended. Without a network the next page would open the chats from the device. */
    async signedOut(): Promise<void> {
      document.body.hidden = true;
      await withDeadline(1_000, closeDevice, () => new Error("too late")).catch(unheard);
      depart();
    },

    /**
     * The answer to a sign-in may have got lost, and on a slow line the page then begins with the copy of the account
     * before: nothing could ever load for that one.
     */
    async otherAccount(): Promise<void> {
      if (isAsking) return;
      isAsking = true;
      const owner = getOwner();
      const account = await readAccount().catch(orElse(null));
      isAsking = false;
      const isOther = isRecord(account) && typeof account.id === "string" && account.id !== owner;
      if (isOther && getOwner() === owner && !hasUnsavedForm(document)) depart();
    },

    /** For the moments at which the page comes back into view. */
    async check(): Promise<void> {
      const owner = getOwner();
      if (!owner || document.hidden) return;
      // a device without a store tells nothing: the server will
      const holder = await store.offlineIdentity().then(
        (identity) => identity.owner,
        () => owner,
      );
      if (holder !== owner && getOwner() === owner) depart();
    },
  };
}
