/*
 * Draws the reviews of a listing together with the reader's own review form, and sends what is
 * written there. The function returned by mountListingReviews is called with each newer activity:
 * partsOf turns it into keyed parts, drawParts puts them into the list, and a form that hasn't
 * been seen yet gets its handlers. Before sending, an edited review is set against the newest one
 * on the server, so a change made on another device isn't lost.
 */
import { createChanges } from "../forms/changes";
import type { Panel } from "../forms/panel";
import { counted, date } from "../kit/formats";
import { readFresh } from "../kit/fresh-read";
import { elementOf, html, type Markup } from "../kit/html";
import type { Listing } from "../model/listing";
import { longestAnswer } from "../model/longest-texts";
import { type Answer, bindAnswerForm } from "./answer-form";
import { type DetailPart, drawParts } from "./detail-parts";
import { type ListingActivity, type ListingReview, readActivity } from "./listing-activity";

/** The reviews of a listing: one of each person. */

export const ratingCount = (count: number): string => counted(count, ["оценка", "оценки", "оценок"]);

/**
 * At most one decimal, with a Russian comma: 4.666 gives "4,7" and 5 gives "5".
 */
const average = (rating: number): string => rating.toLocaleString("ru-RU", { maximumFractionDigits: 1 });

const stars = [1, 2, 3, 4, 5];

/**
 * A rating of 3 gives ★★★☆☆. The label tells the same in words, since role="img" hides the single
 * stars from screen readers.
 */
const reviewEntry = ({ name, rating, body, updated }: ListingReview): Markup =>
  html`<article class="entry"><b dir="auto">${name}</b><span class="stars" role="img" aria-label="Оценка ${rating} из 5">${stars.map((star) => (star <= rating ? "★" : "☆"))}</span><p dir="auto">${body}</p><time>${date(updated)}</time></article>`;

/**
 * Without `own` the form is empty and publishes; with it, rating and text are filled in and it
 * updates. The line break after the opening textarea tag is dropped by the HTML parser, so a
 * review that itself begins with an empty line keeps it.
 */
const reviewForm = (
  own: ListingReview | undefined,
): Markup => html`<form id="reviewForm" data-draft><input type="hidden" name="requestId">
  <fieldset class="star-choice"><legend>${own ? "Изменить свою оценку" : "Оцените от 1 до 5 звёзд"}</legend>${stars.map(
    (star) =>
      html`<label><input type="radio" name="rating" value="${star}" required autocomplete="off"${star === own?.rating && html` checked`}>${star} ★</label>`,
  )}</fieldset>
  <label>Ваш отзыв<textarea name="body" required maxlength="${longestAnswer}" rows="3" autocomplete="off" dir="auto" placeholder="Расскажите о своём опыте общения или сделки">
${own?.body}</textarea></label>
  <p class="form-error" role="alert"></p><button type="submit">${own ? "Обновить отзыв" : "Опубликовать отзыв"}</button></form>`;

const findOwn = ({ reviews }: ListingActivity, me: string) => reviews.find(({ author }) => author === me);

/** A review as it stands in the fields. */
const answerOf = ({ rating, body }: ListingReview): Answer => ({ rating: String(rating), body });

function partsOf(activity: ListingActivity, me: string, isOwner: boolean) {
  const { reviews, ratingAverage, ratingCount: count, closed } = activity;
  const own = findOwn(activity, me);
  const parts: DetailPart[] = [
    {
      key: "rating",
      content: html`<p class="rating">${
        reviews.length > 0 ? html`<b>${average(ratingAverage)} из 5</b> · ${ratingCount(count)}` : "Оценок пока нет"
      }</p>`,
    },
    {
      key: "note",
      content: html`<p class="hint">Отзывы пользователей об этом объявлении. Подтверждение покупки не проводится.</p>`,
    },
    ...reviews.map((review) => ({ key: `by-${review.author}`, content: reviewEntry(review) })),
  ];
  // The seller gets a sentence in place of the form, and a closed listing gets neither for other
  // readers. The reviews above stay in both cases.
  if (isOwner) parts.push({ key: "own", content: html`<p>Своё объявление оценить нельзя.</p>` });
  // a saved review brings a new form, filled with it
  else if (!closed) parts.push({ key: `form-${own?.updated}`, content: reviewForm(own) });
  return parts;
}

export interface ListingReviewsOptions {
  panel: Panel;
  listing: Pick<Listing, "id" | "owner">;
  notice: (text: string) => void;
  send: (review: object) => Promise<void>;
  /** Reads everything again that people have said about the listing. */
  refresh: () => Promise<void>;
}

/** Puts the reviews at the end of the panel. Answers with a function that shows newer ones; the text in the form stays. */
export function mountListingReviews({ panel, listing, notice, send, refresh }: ListingReviewsOptions) {
  // panel.owner is the reader, listing.owner is the seller; the two are compared below to tell
  // whether this is the reader's own listing.
  const { owner: me, root } = panel;
  const section = elementOf(html`<section class="reviews"><h3>Отзывы и оценки</h3><div></div></section>`);
  const list = section.lastElementChild as HTMLElement;
  // The form that already has its handlers. Without this, each newer activity would bind the same
  // form again and one submit could send several times.
  let bound: HTMLFormElement | null = null;
  root.querySelector(".listing-end")?.before(section);

  return (activity: ListingActivity): void => {
    const parts = partsOf(activity, me, listing.owner === me);
    drawParts(list, parts);
    const form = list.querySelector("form");
    // No form for the seller or on a closed listing, and nothing to do when the form has stayed.
    if (!form || form === bound) return;
    bound = form;
    const own = findOwn(activity, me);
    // Remembers the review as it was when this form was filled; a first review has nothing to
    // compare with and is sent as it stands.
    const changesIn = own && createChanges(answerOf(own));

    /** The review as it will be: another device may have changed the rest of it. */
    async function reviewOf(answer: Answer): Promise<Answer> {
      if (!changesIn) return answer;
      const path = `listing-activity?${new URLSearchParams({ listing: listing.id })}`;
      // Read afresh at the moment of sending, not taken from `activity`, which may be old by then.
      // If the review is gone meanwhile, the answer goes out whole.
      const newest = findOwn(readActivity(await readFresh(path, me)), me);
      return newest ? changesIn(answerOf(newest), answer) : answer;
    }

    bindAnswerForm({
      panel,
      notice,
      form,
      target: `listing-review:${listing.id}`,
      async send(answer) {
        const { rating, body } = await reviewOf(answer);
        // The fields hold texts; the rating goes out as a number, "4" as 4.
        await send({ rating: Number(rating), body });
      },
      async onSent() {
        notice("Отзыв сохранён");
        await refresh();
      },
    });
  };
}
