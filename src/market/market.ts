import { needOwner } from "../account/need-owner";
import { createOwnChanges } from "../forms/server-list";
import type { Lifetime } from "../kit/lifetime";
import { messageOf } from "../kit/records";
import type { App } from "../shell/app";
import { openMarketPage } from "./market-page";
import type { Listings } from "./offered-listings";

/** A screen of listings, as long as it stands. Drawn anew, it is only brought up to date. */
interface ListingPage {
  owner: string;
  life: Lifetime;
  isCurrent(): boolean;
  refresh(): Promise<void>;
}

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

  const screen =
    (route: string, open: typeof openMarketPage) =>
    async (life: Lifetime, isReturn = false): Promise<void> => {
      const owner = needOwner(app);
      life.own(() => leave(route));
      if (standing?.owner !== owner) own = createOwnChanges();
      if (standing?.route !== route || standing.owner !== owner || !standing.isCurrent()) {
        standing?.life.end();
        standing = { ...open(app, { owner, own, place: isReturn ? places.get(route) : 0 }), route };
      }
      // what stands there can still be read
      await standing.refresh().catch((error: unknown) => notice(messageOf(error)));
    };

  return {
    screens: {
      market: screen("market", openMarketPage),
    },
  };
}
