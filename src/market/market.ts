import { needOwner } from "../account/need-owner";
import { createOwnChanges } from "../forms/server-list";
import type { Lifetime } from "../kit/lifetime";
import { messageOf } from "../kit/records";
import type { App } from "../shell/app";
import type { SearchFilter } from "../territory/search-preferences";
import { openListingList } from "./listing-lists";
import { openMarketPage } from "./market-page";
import type { ListingPage, ListingPageOptions, Listings } from "./offered-listings";
import { openSentListing } from "./sent-listing";

/** The screens of listings. One of them stands at a time. */
export function openSection(app: App) {
  const { state, main, notice } = app;
  let standing: (ListingPage & { route: string }) | null = null;
  /** What this account has done: whoever likes something finds it liked on the next screen. */
  let own = createOwnChanges<Listings>();
  /** How far somebody had scrolled when he left a screen. */
  const places = new Map<string, number>();

  function leave(route: string): void {
    const page = standing;
    if (page?.route !== route || !page.isCurrent()) return;
    places.set(route, main.scrollTop);
    // the router names the next screen right after it has ended this one
    queueMicrotask(() => state.route !== route && page.life.end());
  }

  function screen(route: string, open: (options: ListingPageOptions) => ListingPage) {
    async function show(owner: string, more: Pick<ListingPageOptions, "place" | "filter">): Promise<void> {
      standing?.life.end();
      const reopen = (filter: SearchFilter) => show(owner, { filter });
      const page = open({ owner, own, reopen, ...more });
      standing = { ...page, route };
      await page.refresh();
    }

    return async (life: Lifetime, isReturn = false): Promise<void> => {
      const owner = needOwner(app);
      life.own(() => leave(route));
      if (standing?.owner !== owner) own = createOwnChanges();
      const stays = standing?.route === route && standing.owner === owner && standing.isCurrent();
      const shown = stays ? standing?.refresh() : show(owner, { place: isReturn ? places.get(route) : 0 });
      // what stands there can still be read
      await shown?.catch((error: unknown) => notice(messageOf(error)));
    };
  }

  const drawMarket = screen("market", (options) => openMarketPage(app, options));

  return {
    screens: {
      async market(life: Lifetime, isReturn?: boolean): Promise<void> {
        const sent = openSentListing(app, { owner: needOwner(app), isCurrent: () => !life.ended });
        sent.catch((error: unknown) => life.ended || notice(messageOf(error)));
        await drawMarket(life, isReturn);
      },
      jobs: screen("jobs", (options) => openListingList(app, "jobs", options)),
      suppliers: screen("suppliers", (options) => openListingList(app, "suppliers", options)),
      deals: screen("deals", (options) => openListingList(app, "deals", options)),
    },
  };
}
