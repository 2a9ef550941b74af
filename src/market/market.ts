import type { App } from "../app/app";
import { needOwner } from "../app/need-owner";
import { createOwnChanges } from "../forms/server-list";
import { createStandingScreens } from "../forms/standing-screens";
import { readFresh } from "../kit/fresh-read";
import type { Lifetime } from "../kit/lifetime";
import { messageOf } from "../kit/records";
import { readListings } from "../model/listing";
import { type ListRoute, openListingList } from "./listing-lists";
import { openMarketPage } from "./market-page";
import type { Beginning, ListingPageOptions, Listings } from "./offered-listings";

/** Opens the listing that the address of the page names: somebody was sent its link. */
async function openSentListing(
  { state, notice, press }: Pick<App, "state" | "notice" | "press">,
  { owner, isCurrent }: { owner: string; isCurrent: () => boolean },
): Promise<void> {
  const address = new URL(location.href);
  const id = address.searchParams.get("listing");
  // a newcomer fills in his profile first; then the screen is drawn anew
  if (!id || !state.me?.profile) return;
  // a copy on the device may not have the listing yet
  const rows = readListings(await readFresh(`listings?${new URLSearchParams({ listing: id })}`, owner));
  if (!isCurrent()) return;
  address.searchParams.delete("listing");
  history.replaceState(history.state, "", address);
  if (rows.some((row) => row.id === id)) await press({ listing: id });
  else notice("Объявление снято с публикации или недоступно");
}

/** The marketplace and the lists of jobs, suppliers and deals. */
export function openSection(app: App) {
  /**
   * Changes that this account has made: a heart given on one screen is there on the next, before the server's list has it.
   */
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
        const owner = needOwner(app);
        const openSent = () =>
          openSentListing(app, { owner, isCurrent: () => !life.ended }).catch(
            (error: unknown) => life.ended || app.notice(messageOf(error)),
          );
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
