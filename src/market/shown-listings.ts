import type { Api } from "../app/app";
import { type Listing, readListings } from "../model/listing";
import type { SearchFilter } from "../territory/search-preferences";

/**
 * A screen that shows listings, for what is opened from it: a detail finds its row there, and what is done in it is seen
 * on the card behind.
 */
export interface ListingScreen {
  owner: string;
  listings(): readonly Listing[];
  /** Seen at once, and taken back when `write` fails. `apply` changes no row in place. */
  change(apply: (listings: readonly Listing[]) => readonly Listing[], write: () => Promise<unknown>): Promise<void>;
  /** What the service has now. A list that was searched by something finds by `filter` instead, until it is left. */
  refresh(filter?: SearchFilter): Promise<void>;
}

let screen: ListingScreen | null = null;

/** Called by a screen when it stands; the function that it gets takes it away again. */
export function showListings(next: ListingScreen): () => void {
  screen = next;
  return () => {
    if (screen === next) screen = null;
  };
}

export const shownListings = (owner: string): ListingScreen | null => (screen?.owner === owner ? screen : null);

/** As the service has it now. With a limit the device keeps no copy of each that is opened. */
export async function readListing(api: Api, owner: string, id: string): Promise<Listing | undefined> {
  const path = `listings?${new URLSearchParams({ listing: id, limit: "1" })}`;
  const rows = readListings(await api(path, undefined, owner, { serverFirst: true }));
  return rows.find((listing) => listing.id === id);
}
