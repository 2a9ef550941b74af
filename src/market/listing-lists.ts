/*
 * Draws one screen of listings for a route: a heading, shortcuts, a search form and cards. The
 * filter and the fixed conditions of the route become a query; offerListings gets its path and
 * hands the listings found to a callback, which writes the count and passes them on to the cards.
 * A new search replaces the filter and refreshes the page. The closures share `filter` and
 * `count`, so the path, the comparison of filters and the spoken result work with the current
 * values.
 */
import type { App } from "../app/app";
import { type Choice, choiceField } from "../forms/choice-field";
import { mountNearCards } from "../forms/near-cards";
import { elementOf, html, type Markup } from "../kit/html";
import { partsOf } from "../kit/parts";
import { sayFound } from "../kit/say";
import { head, showEmpty } from "../kit/screen-parts";
import { type Listing, listingCategories, listingKinds, mostListings } from "../model/listing";
import { bindSearch, filterForm } from "../territory/search-form";
import { readFilter, type SearchFilter } from "../territory/search-preferences";
import { query as searchQuery } from "../territory/search-query";
import { listingStatus } from "../worker/listing-rows";
import { coverOf, placeOf, priceOf } from "./listing-card";
import { listingCount } from "./market-ui";
import { type ListingPageOptions, offerListings } from "./offered-listings";

/** Lists of listings near a place, found and ordered by the server: jobs, suppliers, deals. */

interface ListingList {
  title: string;
  /** Conditions of the list that the form can't change. */
  always: Record<string, string>;
  /** A remark behind the number of listings. */
  note?: string;
}

/**
 * `satisfies` checks the shape yet keeps the three keys, so ListRoute is exactly these names and
 * not any string.
 */
const listingLists = {
  jobs: { title: "Работа рядом", always: { category: "Доставка" } },
  suppliers: {
    title: "Витрина поставщиков",
    always: { kind: "Продаю" },
    note: "предложения продажи, проверка поставщиков ещё не подключена",
  },
  deals: { title: "Акции и предложения", always: {} },
} satisfies Record<string, ListingList>;
export type ListRoute = keyof typeof listingLists;

/**
 * Pairs of screen name and words. Names for which the app has no screen are filtered out before
 * the buttons are drawn.
 */
const shortcuts = [
  ["market", "Все объявления"],
  ["jobs", "Курьерская работа"],
  ["bookings", "Мои бронирования"],
  ["suppliers", "Витрина"],
  ["deals", "Акции и предложения"],
  ["stories", "Сторис"],
] as const;

const nothing = showEmpty("Пока ничего не найдено", "Измените территорию или разместите первое объявление.");

/**
 * A status without an entry gives undefined, which joined drops, so the tag then shows just type
 * and category.
 */
const statusNotes: Partial<Record<ReturnType<typeof listingStatus>, string>> = {
  pending_ad: "Заявка на рекламу",
  closed: "Закрыто",
  expired: "Истёк срок",
};

/**
 * Leaves out empty parts together with their separator: "Продаю", "Бьюти" and undefined give
 * «Продаю · Бьюти».
 */
const joined = (...parts: (string | false | undefined)[]): string => parts.filter(Boolean).join(" · ");

function listingRow(listing: Listing): Markup {
  const { id, kind, category, title, author, distance } = listing;
  // Tested by type because 0 is a valid distance: a check for truth would hide «0 км».
  const isNear = typeof distance === "number";
  return html`<article class="card listing-row" data-offer="${id}">${coverOf(listing)}<p class="tag">${joined(kind, category, statusNotes[listingStatus(listing)])}</p><h3 id="listing-${id}" dir="auto">${title}</h3><b class="price">${priceOf(listing)}</b><p>${joined(placeOf(listing), isNear && `${distance} км`)}</p><p dir="auto">${author}</p><button class="text-button" type="button" data-listing="${id}" aria-describedby="listing-${id}">Подробнее</button></article>`;
}

function filterChoices(filter: SearchFilter): Markup {
  const choice = (label: string, name: string, values: readonly Choice[]) =>
    choiceField(label, name, values, filter[name]);
  // The empty value stands first and means no restriction; the other values serve as their own
  // words.
  const all = (values: readonly string[]) => [["", "Все"] as const, ...values.map((value) => [value, value] as const)];
  const owners = [
    ["", "Все объявления"],
    ["1", "Мои объявления и заявки"],
  ] as const;
  return html`${choice("Чьи объявления", "mine", owners)}${choice("Тип объявления", "kind", all(listingKinds))}${choice("Категория", "category", all(listingCategories))}`;
}

const createButton = html`<button class="primary" type="button" data-icon="plus" data-create-listing><span class="glyph">＋ </span>Объявление</button>`;

export function openListingList(app: App, route: ListRoute, options: ListingPageOptions) {
  const { main, state } = app;
  const { owner } = options;
  const { title, always, note }: ListingList = listingLists[route];
  // A function, so that each query is built with the profile of that moment, not the one present
  // at opening.
  const profile = () => state.me?.profile ?? null;
  // A filter handed over by the caller goes before the one read for this owner and route.
  let filter = options.filter ?? readFilter(owner, route);
  const links = shortcuts.filter(([name]) => app.hasScreen(name));
  const root = elementOf(html`<section class="listing-list">${head(title, createButton)}
    <nav class="chat-filters" aria-label="Объявления">${links.map(([name, words]) => html`<button type="button" data-route="${name}"${name === route && html` class="active" aria-current="page"`}>${words}</button>`)}</nav>
    ${filterForm({ scope: route, filter, profile: profile(), choices: filterChoices(filter) })}
    <p class="count"></p>
    <h2 class="unseen">Найдено</h2>
    <div class="offers"></div>
    <div class="market-rest"></div>
    <p class="hint closing">Пробный запуск: размещение и отклики бесплатные. Реальные платежи и продвижение пока не подключены.</p></section>`);
  const part = partsOf(root);
  const query = (wanted: SearchFilter): string =>
    String(new URLSearchParams([...searchQuery(route, wanted, profile()), ...Object.entries(always)]));

  let count = 0;
  const listings = offerListings({
    app,
    page: options,
    root,
    rest: part(".market-rest"),
    // Built when called, so a refresh after a search asks with the new filter.
    path: () => `listings?${query(filter)}`,
    // Filters are compared through their queries: two that differ as objects but ask the server
    // the same thing don't count as different.
    isOther: (wanted) => query(wanted) !== query(filter),
    show(found) {
      const order = filter.radius ? "сначала ближайшие" : "сначала новые";
      count = found.length;
      part(".count").textContent =
        `${listingCount(found.length)} · ${joined(order, `до ${mostListings} последних`, note)}`;
      // `cards` is declared further down, so `show` must not run before offerListings has returned
      // and the cards are mounted; an earlier call would throw.
      cards.set(found);
      // Gives the empty-screen message for no listings and false otherwise.
      return found.length === 0 && nothing;
    },
  });
  const { life, refresh } = listings.page;
  // Centres the active shortcut sideways in its row; "nearest" avoids vertical scrolling when the
  // row is already in view.
  part(".chat-filters > .active").scrollIntoView({ block: "nearest", inline: "center" });
  const cards = mountNearCards<Listing>({
    root: part(".offers"),
    scroller: main,
    attribute: "data-offer",
    life,
    key: ({ id }) => id,
    card: listingRow,
  });
  bindSearch(part("#searchForm"), {
    app,
    scope: route,
    owner,
    life,
    async redraw(wanted) {
      // Must be set before the refresh, because the path reads it.
      filter = wanted;
      return refresh();
    },
    // Reads the count when called, so it tells the number from the latest `show`.
    sayResult: () => sayFound(count),
  });
  return listings.page;
}
