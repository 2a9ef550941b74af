/*
 * Builds the markup of the marketplace screen and attaches no handlers. The buttons carry data
 * attributes such as data-market-tab, data-market-status and data-category, and market-page.ts
 * reads these back when one is clicked. The frame comes with empty places: the heading, the state
 * buttons, the offers and the cabinet. The page fills them as its view changes. The keys of the
 * two label tables serve both as the values of those attributes and as the types that the page
 * narrows stored names to.
 */
import type { CurrentAccount } from "../app/app";
import { html, type Markup } from "../kit/html";
import { type Listing, listingCategories } from "../model/listing";
import type { listingStatus } from "../worker/listing-rows";

/** The markup round the listings of the marketplace: search, tabs, cabinet. */

export const marketTabs = {
  feed: "Rozo-vozide",
  saved: "Избранное",
  mine: "Мои объявления",
  profile: "Кабинет продавца",
};
/**
 * Taken from the keys of the table, so a tab added there joins the type by itself. The key is what
 * stands in data-market-tab and in the saved view; the label is free to change, while a renamed
 * key makes a saved view fall back to the feed.
 */
export type MarketTab = keyof typeof marketTabs;

/** The states among which the reader's own listings are sorted. */
export const marketStates = {
  active: "Активные",
  pending_ad: "Заявки на рекламу",
  closed: "Снятые",
  expired: "Истёк срок",
} satisfies Record<ReturnType<typeof listingStatus>, string>;
/**
 * Because of `satisfies`, the table must have a label for each value that listingStatus can
 * return, and no other keys: a status added there fails the type check here until it has one. The
 * order of the keys is the order of the buttons in the frame.
 */
export type MarketState = keyof typeof marketStates;

/**
 * Keyed by the category itself, so a category added to Listing doesn't compile until it has a pair
 * here. The first half of a pair goes into data-icon, the second is the character inside the
 * "glyph" span.
 */
const categorySigns: Record<Listing["category"], [icon: string, sign: string]> = {
  Бьюти: ["beauty", "✦"],
  Товары: ["goods", "▱"],
  Недвижимость: ["home", "⌂"],
  Автомобили: ["car", "◉"],
  Доставка: ["delivery", "◇"],
  Работа: ["work", "▤"],
  Другое: ["dots", "•••"],
};

/**
 * Each chip starts unpressed, whatever filter was saved. drawTools in market-page.ts sets
 * aria-pressed by comparing data-category with the view, so that attribute must hold the exact
 * category and not a label of it.
 */
const chip = (category: Listing["category"]): Markup => {
  const [icon, sign] = categorySigns[category];
  return html`<button type="button" data-icon="${icon}" data-category="${category}" aria-pressed="false"><span class="glyph">${sign} </span>${category}</button>`;
};

/**
 * The ids and classes in here are a contract with openMarketPage, which looks up "#marketSearch",
 * ".chips", ".offers", ".market-rest" and others in this root; rename them in both places. The
 * state buttons have no text of their own, since drawStates writes label and count together.
 */
export const marketFrame = (): Markup => html`<section class="market">
  <div class="page-head"><div><small>QUILBA · ОБЪЯВЛЕНИЯ</small><h1></h1></div><button class="icon-only" type="button" data-icon="shop" data-market-tab="profile" aria-label="Кабинет продавца">☰</button></div>
  <form id="marketSearch" role="search">
    <span data-icon="search" aria-hidden="true"><span class="glyph">⌕</span></span>
    <input name="q" maxlength="100" enterkeyhint="search" autocomplete="off" aria-label="Поиск объявлений" placeholder="Найти товары, услуги, жильё">
    <button id="marketFilters" class="icon-only" type="button" data-icon="tune" aria-label="Фильтры">☷</button>
    <button class="icon-only" type="submit" data-icon="send" aria-label="Искать">→</button>
  </form>
  <div class="chips" role="group" aria-label="Категории">${listingCategories.map(chip)}</div>
  <div class="chat-filters" role="group" aria-label="Состояние объявлений">${Object.keys(marketStates).map((state) => html`<button type="button" data-market-status="${state}"></button>`)}</div>
  <div class="hotline-place"></div>
  <header class="results-head"><div><h2>Объявления</h2><p></p></div><button id="marketReset" class="text-button" type="button">Сбросить</button></header>
  <div class="offers"></div>
  <div class="market-rest"></div>
  <div class="cabinet"></div>
  <nav class="section-bar" aria-label="Разделы Rozo-vozide">
    <button type="button" data-icon="home" data-market-tab="feed"><span class="glyph">⌂</span><small>Лента</small></button>
    <button type="button" data-icon="heart" data-market-tab="saved"><span class="glyph">♡</span><small>Избранное</small></button>
    <button type="button" data-icon="plus" data-create-listing><span class="glyph">＋</span><small>Разместить</small></button>
    <button type="button" data-icon="chats" data-route="chats"><span class="glyph">☏</span><small>Сообщения</small></button>
    <button type="button" data-icon="list" data-market-tab="mine"><span class="glyph">▤</span><small>Мои</small></button>
  </nav>
</section>`;

export const nothingFound = (tab: MarketTab): Markup => {
  // The saved tab alone has words of its own. An empty "mine" gets the same advice as an empty
  // feed: change the filters or place a listing.
  const [title, text] =
    tab === "saved"
      ? ["Здесь будут ваши находки", "Нажмите сердечко на понравившемся объявлении."]
      : ["Объявлений пока нет", "Измените фильтры или разместите своё объявление."];
  return html`<div class="empty"><span class="glyph">⌕</span><h2>${title}</h2><p>${text}</p><button class="secondary" type="button" data-create-listing>Разместить объявление</button></div>`;
};

/**
 * One piece of markup shared by the rows of the cabinet below that lead further.
 */
const further = html`<span class="glyph">›</span>`;

/** `counts` is null until the listings have been read. */
export const sellerCabinet = (
  { id, profile }: CurrentAccount,
  counts: { active: number; liked: number } | null,
): Markup => html`
  <div class="person-line"><span class="avatar" data-peer-avatar="${id}" aria-hidden="true">${profile?.name.slice(0, 1) || "К"}</span><b>${profile?.name || "Мой профиль"}</b><small>${profile?.city}</small></div>
  <div class="figures joined"><button type="button" data-market-tab="mine"><b>${counts?.active ?? "–"}</b>Активные объявления</button><button type="button" data-market-tab="saved"><b>${counts?.liked ?? "–"}</b>В избранном</button></div>
  <section class="card document-links"><h2>Работа с объявлениями</h2>
    <button type="button" data-icon="plus" data-create-listing><span class="glyph">＋ </span>Разместить объявление${further}</button>
    <button type="button" data-icon="calendar" data-route="bookings">Календарь и бронирования${further}</button>
    <button type="button" data-icon="list" data-market-tab="mine">Мои объявления и заявки${further}</button>
    <button type="button" data-icon="chats" data-route="chats">Общение с покупателями${further}</button></section>
  <section class="card document-links"><h2>Тарифы и продвижение</h2>
    <button type="button" data-icon="price" data-market-prices>Тарифы и расчёт стоимости${further}</button></section>
  <section class="card document-links"><h2>Профиль и настройки</h2>
    <button type="button" data-icon="lock" data-route="privacy">Контакты и приватность${further}</button>
    <a href="/legal.html" data-icon="help">Помощь и правила размещения</a></section>
  <p class="hint">Размещение и отклики сейчас бесплатные. Оплата, доставка и платное продвижение пока не подключены.</p>`;
