import type { App } from "../app/app";
import { createListRest } from "../forms/list-rest";
import { createServerList, type OwnChanges } from "../forms/server-list";
import type { Markup } from "../kit/html";
import { awaitPhotos } from "../kit/late-photos";
import { createLifetime } from "../kit/lifetime";
import { keepSame } from "../kit/same-data";
import { loading } from "../kit/screen-parts";
import { type Listing, readListings } from "../model/listing";
import type { SearchFilter } from "../territory/search-preferences";
import { type ListingScreen, showListings } from "./shown-listings";

export type Listings = readonly Listing[];

export interface Beginning {
  /** How far the screen was scrolled when somebody comes back to it. */
  place?: number;
  /** The screen searches with this filter instead of the last one. */
  filter?: SearchFilter;
}

/** What a screen of listings is opened with. */
export interface ListingPageOptions extends Beginning {
  owner: string;
  /** Changes that the account has made on these screens. */
  own: OwnChanges<Listings>;
  /** Opens the screen anew with this filter. */
  reopen: (filter: SearchFilter) => Promise<void>;
}

export interface OfferedListingsOptions {
  app: Pick<App, "api" | "getOwner" | "main">;
  page: ListingPageOptions;
  root: HTMLElement;
  /** The element that stands for the listings while there are none. */
  rest: HTMLElement;
  /** The path of the current search, below /api/. */
  path: () => string;
  /** Shows the listings. Answers with the markup for an empty list, or false. */
  show: (listings: Listings) => Markup | false;
  /** Whether this filter searches for something else than the current one. */
  isOther?: (filter: SearchFilter) => boolean;
}

/** Puts `root` on the screen, reads its listings, and offers them to what is opened from it (`shown-listings`). */
export function offerListings({
  app: { api, getOwner, main },
  page: { owner, own, place = 0, reopen },
  root,
  rest,
  path,
  show,
  isOther = () => false,
}: OfferedListingsOptions) {
  const life = createLifetime();
  const isCurrent = () => !life.ended && root.isConnected && getOwner() === owner;
  let shown: Listings | null = null;
  let placeToFind = place;

  /** Before the first answer there is nothing to draw. */
  function drawListings(): void {
    if (!shown) return;
    offers.show(show(shown));
    if (placeToFind) main.scrollTop = placeToFind;
    placeToFind = 0;
  }

  const list = createServerList<Listings>({
    api,
    owner,
    own,
    path,
    isCurrent,
    read: (reply) => keepSame(shown ?? [], readListings(reply)),
    show(listings) {
      shown = listings;
      drawListings();
    },
  });

  main.replaceChildren(root);
  const offers = createListRest({
    place: rest,
    loading: loading("Загружаем объявления…"),
    read: list.refresh,
    isCurrent,
  });
  const { refresh } = offers;

  const screen: ListingScreen = {
    owner,
    listings: () => shown ?? [],
    async refresh(filter) {
      await (filter && isOther(filter) ? reopen(filter) : refresh());
    },
    async change(apply, write) {
      await list.change(apply, write);
    },
  };
  awaitPhotos(root, life);
  life.own(showListings(screen));
  return { ...screen, draw: drawListings, page: { owner, life, isCurrent, refresh } };
}
