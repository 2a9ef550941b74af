import type { Api } from "../app/app";
import { type Listing, readListings } from "../model/listing";
import type { SearchFilter } from "../territory/search-preferences";

/**
 * The screen that shows listings, as dialogs opened from it see it: a detail finds its listing there, and changes it on the
 * card behind.
 */
export interface ListingScreen {
  owner: string;
  listings(): readonly Listing[];
  /** Shows a change at once, and takes it back when `write` fails. `apply` changes no row in place. */
  change(apply: (listings: readonly Listing[]) => readonly Listing[], write: () => Promise<unknown>): Promise<void>;
  /** Reads the listings from the server again. `filter` replaces the search of the screen until that is left. */
  refresh(filter?: SearchFilter): Promise<void>;
}

let screen: ListingScreen | null = null;

/** Makes this the screen of listings, until the function that it gives is called. */
export function showListings(next: ListingScreen): () => void {
  screen = next;
  return () => {
    if (screen === next) screen = null;
  };
}

export const shownListings = (owner: string): ListingScreen | null => (screen?.owner === owner ? screen : null);

/** Reads one listing from the server. Because of the limit the device doesn't keep a copy of each that is opened. */
export async function readListing(api: Api, owner: string, id: string): Promise<Listing | undefined> {
  const path = `listings?${new URLSearchParams({ listing: id, limit: "1" })}`;
  const rows = readListings(await api(path, undefined, owner, { serverFirst: true }));
  return rows.find((listing) => listing.id === id);
}
