/*
 * Runs the marketplace screen on the listings that the device already holds. One `view` object
 * keeps the open tab, the state of the reader's own listings and the filters. A search, tab, chip
 * or filter goes through openView, which replaces the view, saves it for the owner and draws
 * again. Drawing the list leads to showFound, which narrows the listings by tab, then by filters,
 * and hands them to the cards. A like leaves the view alone and changes the listings themselves.
 */
import type { App } from "../app/app";
import { mountNearCards } from "../forms/near-cards";
import { unheard } from "../kit/faults";
import { elementOf, fill, type Markup } from "../kit/html";
import { onDemand } from "../kit/on-demand";
import { partsOf } from "../kit/parts";
import { messageOf } from "../kit/records";
import { failureText } from "../kit/request-json";
import { sayFound } from "../kit/say";
import type { Listing } from "../model/listing";
import { readFilter, savePreference } from "../territory/search-preferences";
import { listingStatus } from "../worker/listing-rows";
import { openHotline } from "./hotline-ui";
import { listingCard } from "./listing-card";
import { openMarketFilters } from "./market-filters";
import {
  type MarketState,
  type MarketTab,
  marketFrame,
  marketStates,
  marketTabs,
  nothingFound,
  sellerCabinet,
} from "./market-frame";
import { findListings, listingCount, type MarketFilters, selectListings } from "./market-ui";
import { type ListingPageOptions, type Listings, offerListings } from "./offered-listings";

/** What the screen shows and looks for. It opens the same way the next time. */
interface MarketView extends MarketFilters {
  /**
   * A plain string, as are the stored names it comes from; read it through tabOf, which turns an
   * unknown name into a real tab.
   */
  viewTab?: string;
  viewStatus?: string;
}

/**
 * Object.hasOwn keeps inherited names out: "toString" would pass an `in` check, but here it gives
 * "feed", as does a view without a tab.
 */
const tabOf = ({ viewTab = "" }: MarketView): MarketTab =>
  Object.hasOwn(marketTabs, viewTab) ? (viewTab as MarketTab) : "feed";
const stateOf = ({ viewStatus = "" }: MarketView): MarketState =>
  Object.hasOwn(marketStates, viewStatus) ? (viewStatus as MarketState) : "active";

/** The listings of the open tab, before anything is searched in them. */
function inView(listings: Listings, view: MarketView, owner: string): Listing[] {
  const tab = tabOf(view);
  // Liked listings stay whatever their status, so one that has been closed or has expired still
  // shows here.
  if (tab === "saved") return listings.filter(({ liked }) => liked);
  if (tab === "mine") return listings.filter((one) => one.owner === owner && listingStatus(one) === stateOf(view));
  // The feed, and also the profile tab, whose list drawTools hides.
  return listings.filter((one) => listingStatus(one) === "active");
}

/**
 * Leaves an equal text alone, since drawTools runs at each draw and writing textContent replaces
 * the nodes inside.
 */
function setText(place: Element, text: string): void {
  if (place.textContent !== text) place.textContent = text;
}

/** The screen "Rozo-vozide". It searches on the device, among the listings that it has. */
export function openMarketPage(app: App, options: ListingPageOptions) {
  const { main, api, notice, state } = app;
  const { owner } = options;
  const root = elementOf(marketFrame());
  const part = partsOf(root);
  const search = part<HTMLFormElement>("#marketSearch");
  const words = search.elements.namedItem("q") as HTMLInputElement;
  const [states, cabinet, rest] = [part(".chat-filters"), part(".cabinet"), part(".market-rest")];
  let view: MarketView = readFilter(owner, "market");
  // The text of the cabinet last drawn; undefined makes drawCabinet fill it again.
  let drawnCabinet: string | undefined;
  /** The listings have been read: until then nothing is counted. */
  let isKnown = false;
  /** Somebody has searched, and waits to hear what was found. */
  let isAwaited = false;
  // A default value shows in the field until somebody types there.
  words.defaultValue = view.q ?? "";

  // showFound uses `listings` and `cards`, which are both assigned from here on, so a call of
  // `show` before offerListings has returned would throw.
  const listings = offerListings({ app, page: options, root, rest, path: () => "listings?mine=all", show: showFound });
  const { life, isCurrent } = listings.page;
  const cards = mountNearCards<Listing>({
    root: part(".offers"),
    scroller: main,
    attribute: "data-offer",
    blockName: "listings",
    life,
    key: ({ id }) => id,
    card: listingCard,
  });

  function drawCabinet(all: Listings): void {
    // Counted over all the listings, not over those that the filters leave.
    const active = all.filter((one) => one.owner === owner && listingStatus(one) === "active").length;
    const liked = all.filter((one) => one.liked).length;
    const markup = state.me && sellerCabinet(state.me, isKnown ? { active, liked } : null);
    // An equal cabinet isn't filled again, so a focused button in it keeps its focus.
    if (markup && markup.text !== drawnCabinet) fill(cabinet, markup);
    drawnCabinet = markup?.text;
  }

  function drawStates(all: Listings): void {
    const own = all.filter((one) => one.owner === owner).map((one) => listingStatus(one));
    for (const button of states.querySelectorAll("button")) {
      const name = button.dataset.marketStatus as MarketState;
      const count = own.filter((status) => status === name).length;
      // Before the listings are read the label stands alone; a "· 0" would claim that there are
      // none.
      setText(button, isKnown ? `${marketStates[name]} · ${count}` : marketStates[name]);
      button.ariaPressed = String(name === stateOf(view));
    }
  }

  /** Draws all but the listings, so it doesn't wait for them. */
  function drawTools(): void {
    const tab = tabOf(view);
    const all = listings.listings();
    if (tab === "profile") drawCabinet(all);
    if (tab === "mine") drawStates(all);
    setText(part("h1"), marketTabs[tab]);
    // The profile tab shows the cabinet in place of search, chips and results. The states belong
    // to "mine" and the hotline to "feed".
    for (const name of ["#marketSearch", ".chips", ".results-head", ".offers", ".market-rest"])
      part(name).hidden = tab === "profile";
    states.hidden = tab !== "mine";
    cabinet.hidden = tab !== "profile";
    part(".hotline-place").hidden = tab !== "feed";
    for (const button of root.querySelectorAll<HTMLElement>("[data-category]"))
      button.ariaPressed = String(button.dataset.category === view.category);
    for (const button of root.querySelectorAll<HTMLElement>(".section-bar [data-market-tab]"))
      button.ariaCurrent = button.dataset.marketTab === tab ? "page" : null;
    // Empty parts drop out: the city "Казань" without a district and with the category "Бьюти"
    // gives "Казань · Бьюти".
    const place = [view.city, view.district, view.category].filter(Boolean);
    setText(part(".results-head p"), place.join(" · ") || "Все города и категории");
  }

  // Called with the listings once they are there. isKnown must be set before drawTools, or the
  // counts would stay dashes. The answer is the markup for an empty result, or false when
  // something was found. isAwaited is cleared after one announcement, so later redraws are silent.
  function showFound(all: Listings): Markup | false {
    isKnown = true;
    drawTools();
    const found = selectListings(inView(all, view, owner), view);
    setText(part(".results-head h2"), listingCount(found.length));
    cards.set(found);
    if (isAwaited) sayFound(found.length);
    isAwaited = false;
    return found.length === 0 && nothingFound(tabOf(view));
  }

  function openView(next: MarketView): void {
    // another tab tells its own name
    isAwaited = tabOf(next) === tabOf(view);
    // The view must be replaced before anything is drawn, because drawTools and showFound read it
    // from here.
    view = next;
    savePreference(owner, "market", view);
    drawTools();
    listings.draw();
    main.scrollTop = 0;
  }

  // Ids whose like is still being sent. A second click on the same heart is ignored until then, so
  // two opposite requests can't overtake each other.
  const liking = new Set<string>();
  async function like(id: string): Promise<void> {
    if (liking.has(id)) return;
    // The wanted state is worked out once and sent as such, not as a toggle, so sending it twice
    // would ask for the same thing.
    const active = !listings.listings().find((one) => one.id === id)?.liked;
    liking.add(id);
    try {
      await listings.change(
        (all) => all.map((one) => (one.id === id ? { ...one, liked: active } : one)),
        () => api("listing-like", { listing: id, active }, owner),
      );
    } catch (error) {
      if (!isCurrent()) return;
      notice(failureText(error));
      // the change may have arrived all the same
      listings.page.refresh().catch(unheard);
    } finally {
      liking.delete(id);
    }
  }

  async function showPrices(): Promise<void> {
    try {
      const { showMarketPricing } = await onDemand(import("./market-pricing"));
      await showMarketPricing();
    } catch (error) {
      notice(messageOf(error));
    }
  }

  search.onsubmit = (event) => {
    event.preventDefault();
    words.defaultValue = words.value;
    openView({ ...view, q: words.value.trim() });
  };
  // Builds a new view instead of spreading the old one: tab and state stay, words, place and
  // category go.
  part("#marketReset").onclick = () => {
    words.value = words.defaultValue = "";
    openView({ viewTab: tabOf(view), viewStatus: stateOf(view) });
  };
  part("#marketFilters").onclick = () => {
    // the words don't change in this dialog: they are searched once, and each change looks through what they have found
    let found: Listings = [];
    let searched: Listings | null = null;
    const count = (filters: MarketFilters): string => {
      const all = listings.listings();
      // Compared by identity: the words are searched again when listings() returns another array.
      if (all !== searched) found = findListings(inView(all, view, owner), { q: view.q ?? "" });
      searched = all;
      return listingCount(findListings(found, { ...filters, q: "" }).length);
    };
    // `view` is read again at the moment of applying, so the tab and the state survive the dialog.
    const dialog = openMarketFilters({ filters: view, count, apply: (filters) => openView({ ...view, ...filters }) });
    life.own(() => dialog.close());
  };
  // One listener on the root also serves cards and cabinet buttons that are drawn later. closest()
  // is needed because the click often lands on a glyph inside the button.
  root.addEventListener("click", ({ target }) => {
    const button = target instanceof Element ? target.closest("button") : null;
    // data-market-prices has no value and reads as "", hence the test against undefined below,
    // where the others are tested for a non-empty text.
    const { marketTab, marketStatus, marketLike, marketPrices, category } = button?.dataset ?? {};
    if (marketTab) openView({ ...view, viewTab: marketTab });
    else if (marketStatus) openView({ ...view, viewStatus: marketStatus });
    else if (category) openView({ ...view, category: category === view.category ? "" : category });
    else if (marketLike) void like(marketLike);
    else if (marketPrices !== undefined) void showPrices();
  });
  drawTools();
  // A saved state may lie outside the visible part of the row. drawTools has to run first, as it
  // marks the pressed button.
  states.querySelector("[aria-pressed=true]")?.scrollIntoView({ block: "nearest", inline: "center" });
  void openHotline(app, part(".hotline-place"), life);
  return listings.page;
}
