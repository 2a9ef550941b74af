/*
 * Shows a strip of a few offers that the owner can switch on and off, and remembers that choice.
 * renderMarketPeek hides the strip or starts a read; the answer comes back through `show`, which
 * draws it. The path is built anew from the phone's point or, without one, from the city in the
 * profile. isCurrent ties all this to the same account, a living screen and a strip that is
 * switched on.
 */
import type { App } from "../app/app";
import { fill, html, type Markup } from "../kit/html";
import type { Lifetime } from "../kit/lifetime";
import { messageOf } from "../kit/records";
import type { Listing } from "../model/listing";
import { nearbyPoint } from "../territory/nearby-location";
import { readPreference, savePreference } from "../territory/search-preferences";
import { photoAddress, priceOf } from "./listing-card";
import type { Listings } from "./offered-listings";
import { showSideListings } from "./side-listings";

/** The strip of offers nearby, above the chats of people who have switched it on. */

const most = 6;
const usualRadius = "5";

/**
 * The first photo serves as the cover; a listing without photos gets a placeholder.
 */
const offerCard = (listing: Listing): Markup => {
  const [photo] = listing.photos;
  const cover = photo
    ? html`<img src="${photoAddress(photo)}" alt="">`
    : html`<span class="no-photo" data-icon="photo"></span>`;
  return html`<button type="button" data-listing="${listing.id}">${cover}<span>${listing.title}</span><b>${priceOf(listing)}</b></button>`;
};

const offers = (listings: Listings, city: string): Markup => html`<p>Новые объявления · ${city}</p>
  ${listings.length > 0 ? listings.slice(0, most).map(offerCard) : html`<p>Пока нет объявлений в этой локации</p>`}
  <button type="button" data-route="market">Все предложения и поиск</button>`;

export interface MarketPeekOptions {
  app: Pick<App, "api" | "getOwner" | "state">;
  owner: string;
  strip: HTMLElement;
  life: Lifetime;
}

export function createMarketPeek({ app, owner, strip, life }: MarketPeekOptions) {
  // Off unless exactly true was stored, so an owner who has never chosen sees no strip.
  let isShown = readPreference(owner, "marketPeek") === true;
  let hasOffers = false;
  let drawn = "";
  // Asked again after each wait: meanwhile the strip may have been switched off, the screen ended
  // or the account changed.
  const isCurrent = () => isShown && !life.ended && app.getOwner() === owner;

  function drawStrip(markup: Markup): void {
    // Equal markup isn't filled again, so its photos aren't built anew.
    if (markup.text !== drawn) fill(strip, markup);
    drawn = markup.text;
  }

  function offersPath(): string {
    const { radius, city = "" } = app.state.me?.profile ?? {};
    const query = new URLSearchParams({ limit: String(most), others: "1" });
    const point = nearbyPoint();
    // offers tell their place to about a kilometre, so a phone that doesn't move can ask for the same ones each time
    if (point) for (const [name, value] of Object.entries(point)) query.set(name, value.toFixed(2));
    // A missing or zero radius becomes 5. The point was rounded above, so 55.7963 is sent as
    // "55.80". Without a point the city goes instead, empty if the profile has none.
    if (point) query.set("radius", String(radius || usualRadius));
    else query.set("city", city);
    return `listings?${query}`;
  }

  const refresh = showSideListings({
    api: app.api,
    owner,
    path: offersPath,
    isCurrent,
    life,
    show(found) {
      hasOffers = true;
      drawStrip(offers(found, app.state.me?.profile?.city || "все города"));
    },
  });

  /** Draws the strip, or hides it. A hidden strip reads nothing. */
  async function renderMarketPeek(): Promise<void> {
    strip.hidden = !isShown;
    if (!isShown) return;
    // Offers drawn earlier stay in place while newer ones are read.
    if (!hasOffers) drawStrip(html`<p role="status">Загружаем предложения…</p>`);
    try {
      await refresh();
    } catch (error) {
      // older offers stay readable after a failure
      if (isCurrent() && !hasOffers) drawStrip(html`<p class="form-error error" role="alert">${messageOf(error)}</p>`);
    }
  }

  return {
    renderMarketPeek,
    async toggle(): Promise<void> {
      isShown = !isShown;
      // Saved before the read, so the choice holds even if the offers can't be loaded.
      savePreference(owner, "marketPeek", isShown);
      await renderMarketPeek();
    },
  };
}
