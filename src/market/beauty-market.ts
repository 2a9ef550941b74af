/*
 * Draws the paid strip and the goods into a host element and keeps both up to date. The listings,
 * the chosen group and the place in the strip live in the closure of `mountBeautyMarket`;
 * `renderBanner` and `renderProducts` draw the page from them. Clicks, a timer and the returned
 * `update` change that state and then call the renderer concerned. The button for the price takes
 * another path: it asks the service for the reader's own listings and opens a dialog only if there
 * are some. The listener and the timer belong to `life`.
 */
import type { CurrentAccount, PageApp } from "../app/app";
import { mountNearCards } from "../forms/near-cards";
import { openDialog } from "../kit/dialogs";
import { fill, html, type Markup } from "../kit/html";
import { patchList } from "../kit/keyed-list";
import { awaitPhotos } from "../kit/late-photos";
import type { Lifetime } from "../kit/lifetime";
import { money } from "../kit/money";
import { partsOf } from "../kit/parts";
import { messageOf } from "../kit/records";
import { serverNow } from "../kit/server-time";
import { type Listing, readListings } from "../model/listing";
import { coverOf, photoAddress } from "./listing-card";

/** What suppliers offer to masters and salons: a paid strip that turns, and below it their goods by groups. */

const turnMs = 10_000;

/**
 * The ids are also the values of `data-group`, and apart from `all` and `promotions` they are
 * compared with `product_group`. `Group` is derived from this list, so a new row extends the type
 * as well.
 */
const groups = [
  ["all", "Все"],
  ["consumables", "Расходники"],
  ["preparations", "Препараты"],
  ["equipment", "Оборудование"],
  ["promotions", "Акции"],
] as const;
type Group = (typeof groups)[number][0];

/**
 * Promotions cut across the groups: a consumable with a promotion text is found under
 * `consumables`, `promotions` and `all`. A listing whose group has no button here still shows
 * under `all`.
 */
function isOf(group: Group, { product_group, promotion_text }: Listing): boolean {
  if (group === "all") return true;
  return group === "promotions" ? Boolean(promotion_text) : product_group === group;
}

/** One element of the strip: the card, its buttons, or the note that there is none. */
interface Part {
  /**
   * The key by which `patchList` tells the parts apart: the id of a listing, or the fixed `steps`
   * or `none`.
   */
  id: string;
  markup: Markup;
}

const featuredCard = ({ id, title, price, author, photos: [photo] }: Listing): Markup =>
  html`<button class="featured-card" type="button" data-listing="${id}">${photo ? html`<img src="${photoAddress(photo)}" alt="">` : html`<span class="no-photo" data-icon="photo"></span>`}<small>Платное размещение</small><b>${title}</b><span class="price">${money(price)}</span><small>${author}</small></button>`;

/**
 * `index` counts from 0, the text from 1. The click handler adds the number in `data-step` to the
 * index.
 */
const stepButtons = (index: number, count: number): Markup =>
  html`<div class="photo-steps"><button class="icon-only" type="button" data-icon="back" data-step="-1" aria-label="Предыдущее предложение">‹</button><span>${index + 1} / ${count} · смена каждые 10 секунд</span><button class="icon-only" type="button" data-icon="next" data-step="1" aria-label="Следующее предложение">›</button></div>`;

/**
 * All the order buttons read the same, so each is described by the title of its listing. An empty
 * promotion text leaves out the paragraph, and an empty author or city leaves no stray dot.
 */
const goodsCard = (listing: Listing): Markup => {
  const { id, title, price, author, city, promotion_text: promotion } = listing;
  return html`<article class="listing" data-goods="${id}"><div class="listing-cover">${coverOf(listing)}</div><b id="goods-${id}" class="listing-title">${title}</b><b class="price">${money(price)}</b><small>${[author, city].filter(Boolean).join(" · ")}</small>${
    promotion && html`<p>Акция: ${promotion}</p>`
  }<button class="secondary" type="button" data-listing="${id}" aria-describedby="goods-${id}">Заказать / уточнить</button></article>`;
};

/**
 * The frame is filled in once; the empty elements get their content from the renderers.
 * `mountBeautyMarket` finds them by these classes and by their nesting, so a change here has to be
 * matched there.
 */
const showcase = html`<section class="featured"><header><h2>Предложения Beauty</h2><button class="text-button" type="button" data-quote>В ленту · 500 ₽ / 3 дня</button></header><div></div></section>
  <details class="beauty-order"><summary></summary>
    <p class="hint">Здесь объявления с выбранной бьюти-аудиторией. Заказ и условия обсуждаются с продавцом в QUILBA.</p>
    <div class="chips" role="group" aria-label="Раздел товаров">${groups.map(
      ([id, name]) => html`<button type="button" data-group="${id}" aria-pressed="false">${name}</button>`,
    )}</div>
    <div class="goods"></div><p class="lead" hidden>В этом разделе пока нет предложений.</p></details>`;

const quoteForm = (own: readonly Listing[]): Markup => html`<dialog class="sheet" aria-label="Верхняя лента Beauty">
  <h2>Верхняя лента Beauty</h2>
  <p>500 ₽ за 3 дня. Карточки сменяются каждые 10 секунд. Это дополнительная услуга к размещению объявления.</p>
  <form><label>Моё объявление<select name="listing">${own.map(({ id, title }) => html`<option value="${id}">${title}</option>`)}</select></label>
    <button class="primary" type="submit">Проверить размещение</button><p role="status"></p></form>
  <button type="button" data-close aria-label="Закрыть">Закрыть</button></dialog>`;

/** What the paid strip costs, and that it can't be bought yet. */
function openQuote(api: PageApp["api"], own: readonly Listing[]): void {
  const dialog = openDialog(quoteForm(own));
  const form = dialog.querySelector("form") as HTMLFormElement;
  // The elements come in document order, whatever the order in the selector: the button has to
  // stand before the status line in `quoteForm`.
  const [submit, line] = [...form.querySelectorAll("[type=submit], [role=status]")] as [HTMLButtonElement, HTMLElement];
  form.onsubmit = async (event) => {
    event.preventDefault();
    if (submit.disabled) return;
    submit.disabled = true;
    line.textContent = "";
    try {
      // The content of the reply isn't used. That the request succeeds is enough for the fixed
      // text, and a refusal shows its own message in the same line.
      await api("listings/beauty-featured-quote", { id: new FormData(form).get("listing") });
      line.textContent =
        "Стоимость: 500 ₽ за 3 дня. Оплата этой услуги ещё не подключена; платный показ не активирован.";
    } catch (error) {
      line.textContent = messageOf(error);
    } finally {
      submit.disabled = false;
    }
  };
}

export interface BeautyMarketOptions {
  host: HTMLElement;
  /** Scrolls the screen that the host stands on. */
  scroller: HTMLElement;
  items?: readonly Listing[];
  featured?: readonly Listing[];
  life: Lifetime;
  me: Pick<CurrentAccount, "id">;
  api: PageApp["api"];
  notice: PageApp["notice"];
}

export function mountBeautyMarket({
  host,
  scroller,
  life,
  items = [],
  featured = [],
  me,
  api,
  notice,
}: BeautyMarketOptions) {
  let group: Group = "all";
  let index = 0;
  host.classList.add("beauty-market");
  fill(host, showcase);
  awaitPhotos(host, life);
  const part = partsOf(host);
  const [strip, summary, nothing] = [part(".featured > div"), part("summary"), part(".beauty-order > .lead")];
  const goods = mountNearCards<Listing>({
    root: part(".goods"),
    scroller,
    life,
    attribute: "data-goods",
    blockName: "listings",
    key: ({ id }) => id,
    card: goodsCard,
  });

  function renderBanner(): void {
    const now = serverNow();
    // Listings whose time is over are dropped for good, until `update` brings new ones; one
    // without `feature_expires` counts as over. This happens at each drawing, so the timer clears
    // the strip even when no new data comes.
    featured = featured.filter(({ feature_expires = 0 }) => feature_expires > now);
    // Brings the index back into range after the strip has shrunk: 2 of three cards becomes 0 when
    // two are left. An empty strip is handled apart, as a remainder by 0 is `NaN`.
    index = featured.length > 0 ? index % featured.length : 0;
    const row = featured[index];
    const parts: Part[] = row
      ? [
          { id: row.id, markup: featuredCard(row) },
          { id: "steps", markup: stepButtons(index, featured.length) },
        ]
      : [{ id: "none", markup: html`<p class="hint">Платных предложений пока нет.</p>` }];
    const [keyOf, draw] = [({ id }: Part) => id, ({ markup }: Part) => markup];
    // The buttons keep the key `steps` from card to card, so that their element, and the focus in
    // it, can outlast a turn.
    patchList(strip, parts, "data-listing", keyOf, draw);
  }

  function renderProducts(): void {
    const rows = items.filter((row) => isOf(group, row));
    // Counts all goods, not just those of the chosen group.
    summary.textContent = `Заказать · товары поставщиков (${items.length})`;
    goods.set(rows);
    nothing.hidden = rows.length > 0;
    for (const button of host.querySelectorAll<HTMLElement>("[data-group]"))
      button.ariaPressed = String(button.dataset.group === group);
  }

  function turnBy(by: number): void {
    // Adding the length keeps a step back from going below 0: with three cards, (0 − 1 + 3) % 3 is
    // 2. The `|| 1` prevents a division by 0 when the strip is empty.
    index = (index + by + featured.length) % (featured.length || 1);
    renderBanner();
  }

  /** The reader's own listings, read anew: the goods on the screen are the newest of all suppliers, and may lack his. */
  async function offerQuote(button: HTMLButtonElement): Promise<void> {
    // `aria-disabled` doesn't stop clicks by itself, so a second click during the request has to
    // be turned away here.
    if (button.ariaDisabled) return;
    button.ariaDisabled = "true";
    try {
      const own = readListings(await api(`listings?${new URLSearchParams({ audience: "beauty", owner: me.id })}`));
      // The screen may have been left during the request; a dialog must not open over the next
      // one. The button is released in any case by `finally`.
      if (life.ended) return;
      if (own.length > 0) openQuote(api, own);
      else notice("Сначала опубликуйте объявление и выберите бьюти-аудиторию");
    } catch (error) {
      notice(messageOf(error));
    } finally {
      button.ariaDisabled = null;
    }
  }

  // One listener on the host serves the buttons of cards that are drawn later, too.
  life.listen(host, "click", ({ target }) => {
    const button = target instanceof Element && target.closest("button");
    if (!button) return;
    const { quote, step: by, group: chosen } = button.dataset;
    // `data-quote` has no value and reads as an empty string, so only a comparison with
    // `undefined` tells that it is there.
    if (quote !== undefined) void offerQuote(button);
    if (by) turnBy(Number(by));
    if (chosen) {
      group = groups.find(([id]) => id === chosen)?.[0] ?? "all";
      renderProducts();
    }
  });

  // A hidden page stays at its card. With one card or none the step is 0, which moves nothing but
  // still redraws, so that a last card whose time is over disappears.
  const timer = setInterval(() => document.hidden || turnBy(featured.length > 1 ? 1 : 0), turnMs);
  life.own(() => clearInterval(timer));
  renderBanner();
  renderProducts();

  return {
    update(next: Pick<BeautyMarketOptions, "items" | "featured">): void {
      // A list that is left out becomes empty; it doesn't keep its old rows. The chosen group and
      // the index stay as they are.
      ({ items = [], featured = [] } = next);
      renderBanner();
      renderProducts();
    },
  };
}
