import { showListFailure } from "../forms/list-failure";
import { mountNearCards } from "../forms/near-cards";
import type { OwnChanges } from "../forms/server-list";
import { elementOf, fill, html, type Markup } from "../kit/html";
import { createLifetime } from "../kit/lifetime";
import { onDemand } from "../kit/on-demand";
import { messageOf } from "../kit/records";
import type { App } from "../shell/app";
import { readFilter, savePreference } from "../territory/search-preferences";
import { listingStatus } from "../worker/listing-rows";
import type { Listing } from "./listing";
import { listingCard } from "./listing-card";
import { openMarketFilters } from "./market-filters";
import {
  loading,
  type MarketState,
  type MarketTab,
  marketFrame,
  marketStates,
  marketTabs,
  nothingFound,
  sellerCabinet,
} from "./market-frame";
import { findListings, listingCount, type MarketFilters, selectListings } from "./market-ui";
import { type Listings, offerListings } from "./offered-listings";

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

export interface MarketPageOptions {
  owner: string;
  own: OwnChanges<Listings>;
  /** How far somebody had scrolled who comes back to it. */
  place?: number;
}

/** "Rozo-vozide". All that is looked for is found on the device, among the listings that the screen has. */
export function openMarketPage(app: App, { owner, own, place = 0 }: MarketPageOptions) {
  const { main, api, notice, state } = app;
  const life = createLifetime();
  const root = elementOf(marketFrame());
  const part = <Kind extends HTMLElement>(selector: string) => root.querySelector(selector) as Kind;
  const search = part<HTMLFormElement>("#marketSearch");
  const [states, results, offers, rest, cabinet] = [
    part(".chat-filters"),
    part(".results-head"),
    part(".offers"),
    part(".market-rest"),
    part(".cabinet"),
  ];
  const isCurrent = () => !life.ended && root.isConnected && app.getOwner() === owner;
  let view: MarketView = readFilter(owner, "market");
  let placeToFind = place;
  let told: Markup | undefined;
  let isLoaded = false;

  main.replaceChildren(root);
  const cards = mountNearCards<Listing>({
    ...{ root: offers, scroller: main, attribute: "data-offer", blockName: "listings", life },
    key: ({ id }) => id,
    card: listingCard,
  });
  const listings = offerListings({
    ...{ api, owner, own, isCurrent, life },
    path: () => "listings?mine=all",
    show() {
      isLoaded = true;
      rest.ariaBusy = null;
      draw();
    },
  });

  /** In the place of the listings. */
  function tell(markup: Markup): void {
    if (markup.text !== told?.text) fill(rest, markup);
    told = markup;
  }

  function drawCabinet(all: Listings): void {
    const active = all.filter((one) => one.owner === owner && listingStatus(one) === "active").length;
    const liked = all.filter((one) => one.liked).length;
    if (state.me) fill(cabinet, sellerCabinet(state.me, { active, liked }));
  }

  function drawStates(all: Listings): void {
    const own = all.filter((one) => one.owner === owner).map((one) => listingStatus(one));
    for (const button of states.querySelectorAll("button")) {
      const name = button.dataset.marketStatus as MarketState;
      say(button, `${marketStates[name]} · ${own.filter((status) => status === name).length}`);
      button.ariaPressed = String(name === stateOf(view));
    }
  }

  /** The head, and what somebody has chosen: known before there are any listings. */
  function drawTools(tab: MarketTab): void {
    const isCabinet = tab === "profile";
    say(part("h1"), marketTabs[tab]);
    for (const one of [search, part(".chips"), results, offers, rest]) one.hidden = isCabinet;
    states.hidden = tab !== "mine";
    cabinet.hidden = !isCabinet;
    for (const button of root.querySelectorAll<HTMLElement>("[data-category]"))
      button.ariaPressed = String(button.dataset.category === view.category);
    for (const button of root.querySelectorAll<HTMLElement>(".section-bar [data-market-tab]"))
      button.ariaCurrent = button.dataset.marketTab === tab ? "page" : null;
    say(
      part(".results-head p"),
      [view.city, view.district, view.category].filter(Boolean).join(" · ") || "Все города и категории",
    );
  }

  function draw(): void {
    const tab = tabOf(view);
    drawTools(tab);
    const all = listings.listings();
    if (tab === "profile") drawCabinet(all);
    if (tab === "mine") drawStates(all);
    if (!isLoaded || tab === "profile") return;
    const found = selectListings(inView(all, view, owner), view);
    say(part(".results-head h2"), listingCount(found.length));
    tell(found.length > 0 ? html`` : nothingFound(tab));
    cards.set(found);
    if (placeToFind) main.scrollTop = placeToFind;
    placeToFind = 0;
  }

  function look(next: MarketView): void {
    view = next;
    savePreference(owner, "market", view);
    draw();
    main.scrollTop = 0;
  }

  /** The newest that the service has. Its failure is told in the place of the list, as long as there is none. */
  async function refresh(): Promise<void> {
    try {
      await listings.refresh();
    } catch (error) {
      if (isLoaded || !isCurrent()) throw error;
      rest.ariaBusy = null;
      showListFailure(rest, error, () => {
        rest.ariaBusy = "true";
        fill(rest, loading);
        void refresh();
      });
    }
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
      if (isCurrent()) notice(messageOf(error));
    } finally {
      liking.delete(id);
    }
  }

  const { q = "" } = view;
  const words = search.elements.namedItem("q") as HTMLInputElement;
  words.defaultValue = q;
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
    const count = (filters: MarketFilters) =>
      listingCount(findListings(inView(listings.listings(), view, owner), filters).length);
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
  draw();

  return { owner, life, isCurrent, refresh };
}

export type MarketPage = ReturnType<typeof openMarketPage>;
