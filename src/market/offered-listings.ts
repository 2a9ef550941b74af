import { createServerList, type OwnChanges } from "../forms/server-list";
import type { Lifetime } from "../kit/lifetime";
import { keepSame } from "../kit/same-data";
import type { App } from "../shell/app";
import { type Listing, readListings } from "./listing";
import { type ListingScreen, showListings } from "./shown-listings";

export type Listings = readonly Listing[];

export interface OfferedListingsOptions {
  api: App["api"];
  owner: string;
  /** What is asked for now, below /api/. */
  path: () => string;
  show: (listings: Listings) => void;
  isCurrent: () => boolean;
  /** What was done on these screens. */
  own: OwnChanges<Listings>;
  life: Lifetime;
}

/** The listings of a screen, as long as it stands: also for what is opened from it. */
export function offerListings({ show, life, ...options }: OfferedListingsOptions): ListingScreen {
  let shown: Listings = [];
  const list = createServerList<Listings>({
    ...options,
    read: (reply) => keepSame(shown, readListings(reply)),
    show(listings) {
      shown = listings;
      show(listings);
    },
  });
  const screen: ListingScreen = {
    owner: options.owner,
    listings: () => shown,
    refresh: list.refresh,
    async change(apply, write) {
      await list.change(apply, write);
    },
  };
  life.own(showListings(screen));
  return screen;
}
