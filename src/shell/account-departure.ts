export interface AccountDepartureOptions {
  getOwner: () => string | null;
  /** Whose data the device opens now. */
  offlineOwner: () => Promise<string | null>;
  leave?: (address: string) => void;
}

/**
 * A page can outlive its account: another window signed out, or Back revives the page as it was. What it shows must not
 * stay for whoever holds the phone now, with or without a network.
 */
export function createAccountDeparture({
  getOwner,
  offlineOwner,
  leave = (address) => location.replace(address),
}: AccountDepartureOptions) {
  function depart(): void {
    document.body.hidden = true;
    leave("/");
  }

  /** For the moments at which the page comes back into view. */
  async function check(): Promise<void> {
    const owner = getOwner();
    if (!owner || document.hidden) return;
    // a device without a store tells nothing: the server will
    const holder = await offlineOwner().catch(() => owner);
    if (holder !== owner && getOwner() === owner) depart();
  }

  return { depart, check };
}
