/*
 * Turns the detail panel of a listing into the one of the marketplace, with sharing, the seller,
 * similar listings and press handlers. `decorateMarketDetail` sets this up once and returns a
 * function that the caller runs with the current activity to draw the buttons: tools for the
 * owner, contacts for others. Who the viewer is gets settled once, by comparing the owner of the
 * listing with that of the panel. The dialogs for editing, discount and republishing are imported
 * at the press that needs them.
 */
import { createProfileNeed } from "../account/profile-need";
import type { App } from "../app/app";
import type { Panel } from "../forms/panel";
import { date } from "../kit/formats";
import { elementOf, elementsOf, html, type Markup } from "../kit/html";
import { money } from "../kit/money";
import { onDemand } from "../kit/on-demand";
import { isAbort } from "../kit/records";
import { isRental, type Listing, recipientKopeks } from "../model/listing";
import { listingStatus } from "../worker/listing-rows";
import { type DetailPart, drawParts } from "./detail-parts";
import type { ListingActivity } from "./listing-activity";
import { photoAddress, priceOf } from "./listing-card";
import { propertyRoles } from "./market-property";
import { bindPresses } from "./panel-presses";

/** What the marketplace adds to the detail of a listing: a gallery, the seller, similar listings. */

/** The link to a listing: it opens the marketplace, and then the listing, for people with an account. */
export function listingLink(id: string, origin = location.origin): string {
  // Starting from `/` drops whatever path the page is on; `chair` gives `/?listing=chair#market`,
  // and `searchParams` escapes the id.
  const address = new URL("/", origin);
  address.searchParams.set("listing", id);
  address.hash = "market";
  return address.href;
}

/**
 * Falls from the share sheet of the system to the clipboard, and from there to showing the bare
 * link as a notice.
 */
async function shareListing(listing: Listing, notice: (text: string) => void): Promise<void> {
  const { id, title } = listing;
  const url = listingLink(id);
  // some browsers have neither of the two, and none has them on a page without HTTPS
  const { clipboard }: Partial<Navigator> = navigator;
  try {
    if ("share" in navigator) await navigator.share({ title, text: `${title} — ${priceOf(listing)}`, url });
    else if (clipboard) {
      await clipboard.writeText(url);
      notice("Ссылка на объявление скопирована");
    } else notice(url);
  } catch (error) {
    // Closing the share sheet without a choice rejects with an abort, which is no failure to
    // report.
    if (!isAbort(error)) notice("Не удалось поделиться объявлением");
  }
}

const sellers: Record<string, string> = { business: "Компания", personal: "Частный продавец" };

/**
 * The owner comes first, then the property role, then the kind of seller. A property role that
 * `propertyRoles` doesn't know ends in the general label and doesn't fall back to `seller_type`;
 * an absent or `unspecified` one does.
 */
function sellerRole({ category, property_role: role, seller_type: type }: Listing, isOwner: boolean): string {
  if (isOwner) return "Ваше объявление";
  if (category === "Недвижимость" && role && role !== "unspecified")
    return propertyRoles.find(([id]) => id === role)?.[1] ?? "Продавец QUILBA";
  return sellers[type] ?? "Продавец QUILBA";
}

/**
 * `money` is given rubles here, hence the division: 5000 kopecks would go in as 50.
 */
const discountText = `Скидка для избранного · ${money(recipientKopeks / 100)} / чел.`;

const ownerTools = (listing: Listing): DetailPart[] => {
  const status = listingStatus(listing);
  const isActive = status === "active";
  const tool = (key: string, icon: string, attribute: Markup, text: string) => ({
    key,
    content: html`<button class="choice" type="button" data-icon="${icon}" ${attribute}>${text}</button>`,
  });
  // Each optional tool is a list of one or none, spread in place, so the order stays fixed. An
  // active listing gets edit and discount, with the calendar first if it is a rental; an expired
  // one gets edit and republish; any other status leaves edit alone.
  return [
    ...(isActive && isRental(listing)
      ? [tool("rental", "calendar", html`data-rental="${listing.id}"`, "Управлять календарём")]
      : []),
    tool("edit", "edit", html`data-listing-edit`, "Редактировать"),
    ...(isActive ? [tool("discount", "discount", html`data-listing-discount`, discountText)] : []),
    ...(status === "expired"
      ? [tool("republish", "refresh", html`data-listing-republish`, "Опубликовать повторно")]
      : []),
  ];
};

function contacts(listing: Listing, { closed }: ListingActivity): DetailPart[] {
  const { id, owner, title, allow_messages, allow_calls } = listing;
  const buttons: DetailPart[] = [];
  if (allow_messages && !closed)
    buttons.push({
      key: "chat",
      content: html`<button class="primary" type="button" data-peer="${owner}" data-about="${title}" data-about-listing="${id}">Написать в QUILBA</button>`,
    });
  if (allow_calls && !closed)
    buttons.push({
      key: "call",
      content: html`<button class="icon-only" type="button" data-icon="call" title="Позвонить в QUILBA" data-listing-call>Позвонить в QUILBA</button>`,
    });
  // This button doesn't look at `closed`: a closed activity takes away chat and call, while an
  // active rental keeps its dates.
  if (isRental(listing) && listingStatus(listing) === "active")
    buttons.push({
      key: "rental",
      content: html`<button class="secondary" type="button" data-icon="calendar" data-rental="${id}">Даты и бронирование</button>`,
    });
  return buttons;
}

const mostRelated = 6;

/**
 * The filter runs before the cut, so the limit counts only fitting listings. They keep the order
 * that the screen behind has.
 */
const relatedTo = ({ id, category }: Listing, items: readonly Listing[]): readonly Listing[] =>
  items
    .filter((item) => item.id !== id && item.category === category && listingStatus(item) === "active")
    .slice(0, mostRelated);

const relatedEntry = (listing: Listing): Markup => {
  const {
    id,
    title,
    city,
    photos: [photo],
  } = listing;
  return html`<button type="button" data-listing="${id}">${
    photo
      ? html`<img src="${photoAddress(photo)}" loading="lazy" alt="">`
      : html`<span class="no-photo" data-icon="photo" aria-hidden="true"><span class="glyph">▧</span></span>`
  }<span dir="auto">${title}</span><b>${priceOf(listing)}</b><small>${city}</small></button>`;
};

function detailEnd(listing: Listing, items: readonly Listing[]): Markup {
  const related = relatedTo(listing, items);
  return html`${
    related.length > 0 &&
    html`<section class="related"><h3>Похожие объявления</h3><div>${related.map(relatedEntry)}</div></section>`
  }<p class="hint">Объявление №${listing.id} · ${date(listing.created)}</p>`;
}

export interface MarketDetailOptions {
  app: App;
  panel: Panel;
  listing: Listing;
  /** All listings of the screen behind the dialog. */
  items: readonly Listing[];
  /** Shows the listing again after it was edited. */
  reopen: () => Promise<void>;
}

/** Answers with a function that draws the buttons that are possible now. */
export function decorateMarketDetail({ app, panel, listing, items, reopen }: MarketDetailOptions) {
  const { notice, press } = app;
  const { root, owner: me } = panel;
  const { owner, author } = listing;
  const isOwner = owner === me;
  root.parentElement?.classList.add("market-detail");
  // The second argument makes `toggle` also remove the class, so a parent used before for a
  // listing with photos doesn't keep it.
  root.parentElement?.classList.toggle("with-photos", listing.photos.length > 0);
  root.previousElementSibling?.before(
    elementOf(
      html`<button class="icon-only" type="button" data-icon="share" title="Поделиться" data-listing-share>Поделиться</button>`,
    ),
  );
  // Spreading the name splits it by code points, so an emoji at the start isn't cut in half; a
  // blank name gives `?`. The empty `div` at the end is the place that the returned function
  // fills.
  const seller = elementOf(
    html`<section class="seller"><div class="person-line"><span class="avatar" data-peer-avatar="${owner}" aria-hidden="true">${[...author.trim()][0] ?? "?"}</span><b dir="auto">${author}</b><small>${sellerRole(listing, isOwner)}</small></div><div class="${isOwner ? "owner-tools" : "action-bar"}"></div></section>`,
  );
  root.prepend(seller);
  root.querySelector(".listing-end")?.before(...elementsOf(detailEnd(listing, items)));

  bindPresses(panel, notice, {
    listingShare: () => shareListing(listing, notice),
    async listingCall() {
      const call = () => press({ audioCall: owner, callName: author });
      // `call` is handed over as well as run below; on a falsy answer the handler stops with the
      // panel still open.
      if (!createProfileNeed(app).needProfile(call)) return;
      panel.close();
      await call();
    },
    async listingEdit() {
      const { editMarketListing } = await onDemand(import("./market-edit"));
      // The import takes time, in which the user may have left this panel, so the check has to
      // come after it. The two handlers below keep the same order.
      if (panel.isCurrent()) await editMarketListing(app, { listing, owner: me, saved: reopen });
    },
    async listingDiscount() {
      const { openDiscountCampaign } = await onDemand(import("./market-discount"));
      if (panel.isCurrent()) await openDiscountCampaign(app, { listing, owner: me });
    },
    async listingRepublish() {
      const { showRepublish } = await onDemand(import("./listing-publication-ui"));
      if (panel.isCurrent()) showRepublish({ listing });
    },
  });

  return (activity: ListingActivity): void => {
    // `lastElementChild` is the bar for the buttons, so nothing may be put behind it in the seller
    // section. The owner's tools don't depend on `activity`.
    drawParts(seller.lastElementChild as Element, isOwner ? ownerTools(listing) : contacts(listing, activity));
  };
}
