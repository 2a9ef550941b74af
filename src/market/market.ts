import type { App } from "../app/app";
import { needOwner } from "../app/need-owner";
import { createOwnChanges } from "../forms/server-list";
import { createStandingScreens } from "../forms/standing-screens";
import { readFresh } from "../kit/fresh-read";
import type { Lifetime } from "../kit/lifetime";
import { loadStyle } from "../kit/load-style";
import { onDemand } from "../kit/on-demand";
import { messageOf } from "../kit/records";
import { untilDialogsClose } from "../kit/until-dialogs-close";
import { readListings } from "../model/listing";
import { type ListRoute, openListingList } from "./listing-lists";
import { openMarketPage } from "./market-page";
import type { Beginning, ListingPageOptions, Listings } from "./offered-listings";

/** Returns the function that opens the listing that the address of the page names: somebody was sent its link. */
function createSentListing(app: App) {
  /** Read already. It stays in the address until it opens, and in earlier steps of the history. */
  let taken = "";

  return async function openSentListing(life: Lifetime, owner: string): Promise<void> {
    const id = new URL(location.href).searchParams.get("listing");
    // a newcomer fills in his profile first; then the screen is drawn anew
    if (!id || id === taken || !app.state.me?.profile) return;
    // a copy on the device may not have the listing yet
    const rows = readListings(await readFresh(`listings?${new URLSearchParams({ listing: id })}`, owner));
    const [{ listingDetail }] = await onDemand(Promise.all([import("./listing-detail"), loadStyle("listing-detail")]));
    if (life.ended || id === taken) return;
    taken = id;
    await untilDialogsClose();
    const address = new URL(location.href);
    address.searchParams.delete("listing");
    history.replaceState(history.state, "", address);
    if (app.getOwner() !== owner) return;
    if (!rows.some((row) => row.id === id)) return app.notice("Объявление снято с публикации или недоступно");
    await listingDetail(app, id, { isSent: true }).catch((error: unknown) => app.notice(messageOf(error)));
  };
}

/** The marketplace and the lists of jobs, suppliers and deals. */
export function openSection(app: App) {
  /**
   * Changes that this account has made: a heart given on one screen is there on the next, before the server's list has it.
   */
  let done = { owner: "", own: createOwnChanges<Listings>() };

  const openSentListing = createSentListing(app);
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
        const owner = needOwner(app);
        const openSent = () =>
          openSentListing(life, owner).catch((error: unknown) => life.ended || app.notice(messageOf(error)));
        void openSent();
        life.listen(window, "quilba-online", openSent);
        await pages.screen("market")(life, isReturn);
      },
      jobs: pages.screen("jobs"),
      suppliers: pages.screen("suppliers"),
      deals: pages.screen("deals"),
    },
  };
}
