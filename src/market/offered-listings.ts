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
  /** How far somebody had scrolled who comes back to it. */
  place?: number;
  /** Looks for this, whatever was looked for last. */
  filter?: SearchFilter;
}

/** What a screen of listings begins with. */
export interface ListingPageOptions extends Beginning {
  owner: string;
  /** What was done on these screens. */
  own: OwnChanges<Listings>;
  /** Shows the screen anew, with what `filter` finds. */
  reopen: (filter: SearchFilter) => Promise<void>;
}

export interface OfferedListingsOptions {
  app: Pick<App, "api" | "getOwner" | "main">;
  page: ListingPageOptions;
  root: HTMLElement;
  /** Stands in the place of the listings while there are none. */
  rest: HTMLElement;
  /** What is asked for now, below /api/. */
  path: () => string;
  /** Answers what stands in their place when there are none. */
  show: (listings: Listings) => Markup | false;
  /** Other ones are looked for with this than now. */
  isOther?: (filter: SearchFilter) => boolean;
}

/** Puts `root` on the screen, with the listings that it shows: also for what is opened from it. */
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

  /** Without any yet it goes on waiting. */
  function draw(): void {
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
      draw();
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
  return { ...screen, draw, page: { owner, life, isCurrent, refresh } };
}
