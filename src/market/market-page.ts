import type { App } from "../app/app";
import { mountNearCards } from "../forms/near-cards";
import { unheard } from "../kit/faults";
import { elementOf, fill, type Markup } from "../kit/html";
import { onDemand } from "../kit/on-demand";
import { messageOf } from "../kit/records";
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

/** Where the screen was left: what one sees of it, and what was looked for. */
interface MarketView extends MarketFilters {
  viewTab?: string;
  viewStatus?: string;
}

const tabOf = ({ viewTab = "" }: MarketView): MarketTab =>
  Object.hasOwn(marketTabs, viewTab) ? (viewTab as MarketTab) : "feed";
const stateOf = ({ viewStatus = "" }: MarketView): MarketState =>
  Object.hasOwn(marketStates, viewStatus) ? (viewStatus as MarketState) : "active";

/** What the tab shows of all listings, whatever is looked for. */
function inView(listings: Listings, view: MarketView, owner: string): Listing[] {
  const tab = tabOf(view);
  if (tab === "saved") return listings.filter(({ liked }) => liked);
  if (tab === "mine") return listings.filter((one) => one.owner === owner && listingStatus(one) === stateOf(view));
  return listings.filter((one) => listingStatus(one) === "active");
}

function say(place: Element, text: string): void {
  if (place.textContent !== text) place.textContent = text;
}

/** "Rozo-vozide". All that is looked for is found on the device, among the listings that the screen has. */
export function openMarketPage(app: App, options: ListingPageOptions) {
  const { main, api, notice, state } = app;
  const { owner } = options;
  const root = elementOf(marketFrame());
  const part = <Kind extends HTMLElement>(selector: string) => root.querySelector(selector) as Kind;
  const search = part<HTMLFormElement>("#marketSearch");
  const words = search.elements.namedItem("q") as HTMLInputElement;
  const [states, cabinet, rest] = [part(".chat-filters"), part(".cabinet"), part(".market-rest")];
  let view: MarketView = readFilter(owner, "market");
  let drawnCabinet: string | undefined;
  /** Before there is an answer nobody knows how many there are. */
  let isKnown = false;
  words.defaultValue = view.q ?? "";

  const listings = offerListings({ app, page: options, root, rest, path: () => "listings?mine=all", show });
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
    const active = all.filter((one) => one.owner === owner && listingStatus(one) === "active").length;
    const liked = all.filter((one) => one.liked).length;
    const markup = state.me && sellerCabinet(state.me, isKnown ? { active, liked } : null);
    if (markup && markup.text !== drawnCabinet) fill(cabinet, markup);
    drawnCabinet = markup?.text;
  }

  function drawStates(all: Listings): void {
    const own = all.filter((one) => one.owner === owner).map((one) => listingStatus(one));
    for (const button of states.querySelectorAll("button")) {
      const name = button.dataset.marketStatus as MarketState;
      const count = own.filter((status) => status === name).length;
      say(button, isKnown ? `${marketStates[name]} · ${count}` : marketStates[name]);
      button.ariaPressed = String(name === stateOf(view));
    }
  }

  /** All but the listings: it is there before them. */
  function drawTools(): void {
    const tab = tabOf(view);
    const all = listings.listings();
    if (tab === "profile") drawCabinet(all);
    if (tab === "mine") drawStates(all);
    say(part("h1"), marketTabs[tab]);
    for (const name of ["#marketSearch", ".chips", ".results-head", ".offers", ".market-rest"])
      part(name).hidden = tab === "profile";
    states.hidden = tab !== "mine";
    cabinet.hidden = tab !== "profile";
    part(".hotline-place").hidden = tab !== "feed";
    for (const button of root.querySelectorAll<HTMLElement>("[data-category]"))
      button.ariaPressed = String(button.dataset.category === view.category);
    for (const button of root.querySelectorAll<HTMLElement>(".section-bar [data-market-tab]"))
      button.ariaCurrent = button.dataset.marketTab === tab ? "page" : null;
    const place = [view.city, view.district, view.category].filter(Boolean);
    say(part(".results-head p"), place.join(" · ") || "Все города и категории");
  }

  function show(all: Listings): Markup | false {
    isKnown = true;
    drawTools();
    const found = selectListings(inView(all, view, owner), view);
    say(part(".results-head h2"), listingCount(found.length));
    cards.set(found);
    return found.length === 0 && nothingFound(tabOf(view));
  }

  function look(next: MarketView): void {
    view = next;
    savePreference(owner, "market", view);
    drawTools();
    listings.draw();
    main.scrollTop = 0;
  }

  const liking = new Set<string>();
  async function like(id: string): Promise<void> {
    if (liking.has(id)) return;
    const active = !listings.listings().find((one) => one.id === id)?.liked;
    liking.add(id);
    try {
      await listings.change(
        (all) => all.map((one) => (one.id === id ? { ...one, liked: active } : one)),
        () => api("listing-like", { listing: id, active }, owner),
      );
    } catch (error) {
      if (!isCurrent()) return;
      notice(messageOf(error));
      // it may have arrived all the same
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
    look({ ...view, q: words.value.trim() });
  };
  part("#marketReset").onclick = () => {
    words.value = words.defaultValue = "";
    look({ viewTab: tabOf(view), viewStatus: stateOf(view) });
  };
  part("#marketFilters").onclick = () => {
    // what the words have found stays the same while all else is chosen: a key waits for the rest alone
    let found: Listings = [];
    let searched: Listings | null = null;
    const count = (filters: MarketFilters): string => {
      const all = listings.listings();
      if (all !== searched) found = findListings(inView(all, view, owner), { q: view.q ?? "" });
      searched = all;
      return listingCount(findListings(found, { ...filters, q: "" }).length);
    };
    const dialog = openMarketFilters({ filters: view, count, apply: (filters) => look({ ...view, ...filters }) });
    life.own(() => dialog.close());
  };
  root.addEventListener("click", ({ target }) => {
    const button = target instanceof Element ? target.closest("button") : null;
    const { marketTab, marketStatus, marketLike, marketPrices, category } = button?.dataset ?? {};
    if (marketTab) look({ ...view, viewTab: marketTab });
    else if (marketStatus) look({ ...view, viewStatus: marketStatus });
    else if (category) look({ ...view, category: category === view.category ? "" : category });
    else if (marketLike) void like(marketLike);
    else if (marketPrices !== undefined) void showPrices();
  });
  drawTools();
  void openHotline(app, part(".hotline-place"), life);
  return listings.page;
}
