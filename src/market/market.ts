import type { App } from "../app/app";
import { needOwner } from "../app/need-owner";
import { createOwnChanges } from "../forms/server-list";
import { createStandingScreens } from "../forms/standing-screens";
import type { Lifetime } from "../kit/lifetime";
import { messageOf } from "../kit/records";
import { type ListRoute, openListingList } from "./listing-lists";
import { openMarketPage } from "./market-page";
import type { Beginning, ListingPageOptions, Listings } from "./offered-listings";
import { openSentListing } from "./sent-listing";

/** The screens of listings. */
export function openSection(app: App) {
  /** What this account has done: whoever likes something finds it liked on the next screen. */
  let done = { owner: "", own: createOwnChanges<Listings>() };

  const pages = createStandingScreens(app, {
    open(beginning: Beginning = {}, route: ListRoute | "market") {
      const owner = needOwner(app);
      if (done.owner !== owner) done = { owner, own: createOwnChanges() };
      const options: ListingPageOptions = {
        ...done,
        ...beginning,
        reopen: async (filter) => void (await pages.begin(route, { filter }).refresh()),
      };
      return route === "market" ? openMarketPage(app, options) : openListingList(app, route, options);
    },
    placeOf: (): Beginning => ({ place: app.main.scrollTop }),
  });

  return {
    screens: {
      async market(life: Lifetime, isReturn?: boolean): Promise<void> {
        const sent = openSentListing(app, { owner: needOwner(app), isCurrent: () => !life.ended });
        sent.catch((error: unknown) => life.ended || app.notice(messageOf(error)));
        await pages.screen("market")(life, isReturn);
      },
      jobs: pages.screen("jobs"),
      suppliers: pages.screen("suppliers"),
      deals: pages.screen("deals"),
    },
  };
}
