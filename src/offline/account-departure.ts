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
  /** Asks the server who is signed in. The worker then switches the device to that account. */
  readAccount?: () => Promise<unknown>;
}

/**
 * Leaves a page whose account is no longer signed in: another window has signed out, or Back has revived the page. Its
 * content must not stay visible for whoever holds the phone now, with or without a network.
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
    // A shared listing stays in the address, since it belongs to no account. The "&" is needed because an address that
    // differs only in its fragment wouldn't reload the page.
    leave(search.startsWith("?listing=") ? `/${search}&#market` : "/");
    // Back, pressed before the next page is there, would keep this one, which shows nothing any more
    window.addEventListener("popstate", depart, { once: true });
  }

  async function closeDevice(): Promise<void> {
    const { owner, epoch } = await store.offlineIdentity();
    if (owner === getOwner()) await store.suspendSnapshots(epoch);
  }

  return {
    /** Whether the page is being left. From then on it stores nothing more for its account. */
    hasBegun: () => isLeaving,

    /**
     * Closes the device after the session has ended, so that the next page can't show the chats without a network. Then
     * leaves.
     */
    async signedOut(): Promise<void> {
      document.body.hidden = true;
      await withDeadline(1_000, closeDevice, () => new Error("too late")).catch(unheard);
      depart();
    },

    /**
     * Leaves a page that shows another account than the one signed in. The answer to a sign-in may have been lost: on a
     * slow line the page then starts with the copy of the previous account, for which nothing can load.
     */
    async otherAccount(): Promise<void> {
      if (isAsking) return;
      isAsking = true;
      const owner = getOwner();
      const account = await readAccount().catch(orElse(null));
      isAsking = false;
      const isOther = isRecord(account) && typeof account.id === "string" && account.id !== owner;
      // what is being sent will be refused, and then it stands in its form again
      const holdsText = hasUnsavedForm(document) || document.querySelector("form[data-sending]");
      if (isOther && getOwner() === owner && !holdsText) depart();
    },

    /** Leaves if the account has changed. To be called whenever the page comes back into view. */
    async check(): Promise<void> {
      const owner = getOwner();
      if (!owner || document.hidden) return;
      // without a working device store the server has to tell
      const holder = await store.offlineIdentity().then(
        (identity) => identity.owner,
        () => owner,
      );
      if (holder !== owner && getOwner() === owner) depart();
    },
  };
}
