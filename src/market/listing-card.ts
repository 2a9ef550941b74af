import { date } from "../kit/formats";
import { html, type Markup } from "../kit/html";
import { money } from "../kit/money";
import type { Listing } from "../model/listing";

/** How all lists of the market show an offer: card, price, place and cover. */

export const photoAddress = (photo: string): string => `/api/files/${encodeURIComponent(photo)}`;

const periods: Record<string, string> = { daily: " / ночь", monthly: " / месяц" };

export const priceOf = ({ price, rental_period: period }: Pick<Listing, "price" | "rental_period">): string =>
  `${money(price)}${periods[period] ?? ""}`;

export const placeOf = ({ city, district }: Pick<Listing, "city" | "district">): string =>
  [city, district].filter(Boolean).join(", ");

/** The first photo, or a note that there is none. It is for the eye only: the title beside it names the listing. */
export const coverOf = ({ photos: [photo] }: Pick<Listing, "photos">): Markup =>
  photo
    ? html`<img src="${photoAddress(photo)}" loading="lazy" alt="">`
    : html`<span class="no-photo" data-icon="photo" aria-hidden="true"><span class="glyph">▧</span>Фото не добавлено</span>`;

export const listingCard = (listing: Listing): Markup => {
  const { id, title, liked, created } = listing;
  const heart = liked
    ? html`data-icon="heart-on" aria-pressed="true" aria-label="Убрать из избранного">♥`
    : html`data-icon="heart" aria-pressed="false" aria-label="В избранное">♡`;
  return html`<article class="listing" data-offer="${id}"><div class="listing-cover">${coverOf(listing)}</div><button class="listing-title" type="button" dir="auto" data-listing="${id}"><span id="title-${id}">${title}</span></button><button class="icon-only" type="button" data-market-like="${id}" aria-describedby="title-${id}" ${heart}</button><b class="price">${priceOf(listing)}</b><small>${placeOf(listing) || "Место не указано"}</small><small>${date(created)}</small></article>`;
};
