import { createServerList, type ServerListOptions } from "../forms/server-list";
import type { Lifetime } from "../kit/lifetime";
import { keepSame } from "../kit/same-data";
import { readListings } from "../model/listing";
import type { Listings } from "./offered-listings";
import { showListings } from "./shown-listings";

export interface SideListingsOptions extends Omit<ServerListOptions<Listings>, "read" | "own"> {
  life: Lifetime;
  /** The listings of the last visit. They stand until newer ones come, so that nothing below them jumps. */
  last?: Listings;
}

/**
 * Shows listings on a screen that is about something else, and offers them to what is opened from it. Answers with a
 * function that reads them again.
 */
export function showSideListings({ show, life, last, ...options }: SideListingsOptions): () => Promise<void> {
  let shown: Listings = [];
  const { refresh, change } = createServerList<Listings>({
    ...options,
    read: (reply) => keepSame(shown, readListings(reply)),
    show(listings) {
      shown = listings;
      show(listings);
    },
  });
  const screen = {
    owner: options.owner,
    listings: () => shown,
    refresh: () => refresh(),
    async change(...[apply, write]: Parameters<typeof change>) {
      await change(apply, write);
    },
  };
  life.own(showListings(screen));
  if (last) {
    shown = last;
    show(last);
  }
  return refresh;
}
