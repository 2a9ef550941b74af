import { showListFailure } from "../forms/list-failure";
import { createServerList, type OwnChanges } from "../forms/server-list";
import { fill, html, type Markup } from "../kit/html";
import { createLifetime, type Lifetime } from "../kit/lifetime";
import { keepSame } from "../kit/same-data";
import { awaitPhotos } from "../media/late-photos";
import type { App } from "../shell/app";
import type { SearchFilter } from "../territory/search-preferences";
import { type Listing, readListings } from "./listing";
import { type ListingScreen, showListings } from "./shown-listings";

export type Listings = readonly Listing[];

/** What a screen of listings begins with. */
export interface ListingPageOptions {
  owner: string;
  /** What was done on these screens. */
  own: OwnChanges<Listings>;
  /** How far somebody had scrolled who comes back to it. */
  place?: number;
  /** Looks for this, whatever was looked for last. */
  filter?: SearchFilter;
  /** Shows the screen anew, with what `filter` finds. */
  reopen: (filter: SearchFilter) => Promise<void>;
}

/** A screen of listings, as long as it stands. Drawn anew, it is only brought up to date. */
export interface ListingPage {
  owner: string;
  life: Lifetime;
  isCurrent(): boolean;
  refresh(): Promise<void>;
}

export interface OfferedListingsOptions {
  app: Pick<App, "api" | "getOwner" | "main">;
  page: ListingPageOptions;
  root: HTMLElement;
  /** Stands in the place of the listings while there are none. */
  rest: HTMLElement;
  /** What is asked for now, below /api/. */
  path: () => string;
  /** Answers what stands in their place. */
  show: (listings: Listings) => Markup;
  /** Other ones are looked for with this than now. */
  isOther?: (filter: SearchFilter) => boolean;
}

const loading = html`<div aria-busy="true"><p role="status">Загружаем объявления…</p></div>`;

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
  let told: Markup | null = null;
  let placeToFind = place;

  function tell(markup: Markup): void {
    if (markup.text !== told?.text) fill(rest, markup);
    told = markup;
  }

  /** Without any yet it goes on waiting. */
  function draw(): void {
    if (!shown) return;
    tell(show(shown));
    if (placeToFind) main.scrollTop = placeToFind;
    placeToFind = 0;
  }

  const list = createServerList<Listings>({
    ...{ api, owner, own, path, isCurrent },
    read: (reply) => keepSame(shown ?? [], readListings(reply)),
    show(listings) {
      shown = listings;
      draw();
    },
  });

  /** The newest that the service has. Its failure is told in the place of the list, as long as there is none. */
  async function refresh(): Promise<void> {
    try {
      await list.refresh();
    } catch (error) {
      if (shown || !isCurrent()) throw error;
      told = null;
      showListFailure(rest, error, () => {
        tell(loading);
        void refresh();
      });
    }
  }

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
  main.replaceChildren(root);
  tell(loading);
  awaitPhotos(root, life);
  life.own(showListings(screen));
  return { ...screen, draw, page: { owner, life, isCurrent, refresh } satisfies ListingPage };
}
