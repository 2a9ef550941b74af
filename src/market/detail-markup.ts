/*
 * Builds a listing's detail in two stages. `aboutListing` makes the part that comes from the
 * listing itself and leaves empty containers for actions, replies, comments and the closing
 * button. `drawAnswers` finds those containers by class and fills them from the activity, and it
 * can be run again whenever that changes. Both take the same viewer flags, which decide whether
 * owner or reader controls appear. The buttons have no handlers here: they carry data attributes
 * that say what is to be done.
 */
import { date } from "../kit/formats";
import { html, type Markup } from "../kit/html";
import { money } from "../kit/money";
import { isRental, type Listing, mostRubles } from "../model/listing";
import { type ReplyStatus, replyActions, replyDecisions } from "../model/listing-replies";
import { longestAnswer } from "../model/longest-texts";
import { listingStatus } from "../worker/listing-rows";
import { drawParts } from "./detail-parts";
import type { ListingActivity, ListingComment, ListingReply } from "./listing-activity";
import { photoAddress, placeOf, priceOf } from "./listing-card";

export interface DetailViewer {
  /** The reader has placed the listing himself. */
  isOwner: boolean;
  /** On the marketplace the buttons for writing and calling stand beside the seller (`market-detail`). */
  isMarket: boolean;
}

const sellerTypes: Record<string, string> = { business: "Бизнес", personal: "Личная продажа" };

/** What the owner of a listing has written, with empty places for what others say. */
export function aboutListing(listing: Listing, { isOwner, isMarket }: DetailViewer): Markup {
  const { id, photos, city, district, body, author, created, seller_type: type, item_condition } = listing;
  const place = placeOf(listing);
  // Encoding keeps a character such as & or # in a place name inside the `text` parameter instead
  // of cutting it short.
  const map = `${__OPERATOR__.mapSearch}?text=${encodeURIComponent(`${city} ${district}`)}`;
  // The first photo loads at once because it is seen first, and the later ones wait until they are
  // near the view. An unknown seller type falls back to a neutral text. The class names of the
  // empty containers at the end must match the selectors in `drawAnswers`, which skips a container
  // that it can't find.
  return html`${
    photos.length > 0 &&
    html`<div class="photo-strip">${photos.map((photo, index) => html`<img src="${photoAddress(photo)}"${index > 0 && html` loading="lazy"`} alt="Фото объявления">`)}</div>`
  }<h3 class="price">${priceOf(listing)}</h3>
  ${place && html`<p class="place" dir="auto">${place}</p><a class="text-button" data-icon="map" href="${map}" target="_blank" rel="noopener noreferrer">Район на Яндекс Картах</a>`}
  <p class="description" dir="auto">${body}</p>
  <p class="hint">${author} · ${date(created)} · ${sellerTypes[type] ?? "Тип продавца не указан"}${item_condition === "used" && " · Б/у"}</p>
  ${listing.status === "pending_ad" && html`<p class="banner">Рекламная заявка: не опубликована, ОРД ещё не подключён.</p>`}
  ${!isMarket && isRental(listing) && listingStatus(listing) === "active" && html`<button class="secondary" type="button" data-icon="calendar" data-rental="${id}">Календарь и бронирование</button>`}
  <div class="listing-actions"></div>
  <h3>${isOwner ? "Отклики" : "Мой отклик"}</h3><div class="listing-replies"></div>
  <h3>Комментарии</h3><div class="listing-comments"></div>
  <div class="listing-end"></div>`;
}

/**
 * `satisfies` makes the compiler demand a text for every `ReplyStatus`, while the wider declared
 * type still lets the table be read with a plain string.
 */
const replyStates: Record<string, string> = {
  pending: "Ожидает решения",
  selected: "Исполнитель выбран",
  completed: "Выполнено",
  declined: "Отклонён",
  withdrawn: "Отозван",
} satisfies Record<ReplyStatus, string>;

type ReplyAction = (typeof replyActions)[number];

/**
 * Typed by the action list, so an action added to `replyActions` doesn't compile until it has a
 * text here.
 */
const actionTexts: Record<ReplyAction, string> = {
  select: "Выбрать",
  decline: "Отклонить",
  complete: "Подтвердить выполнение",
  withdraw: "Отозвать отклик",
};

/** Can't be taken back: it looks so, and stands apart from the rest. */
const isFinal = (action: ReplyAction): boolean => ["decline", "withdraw"].includes(action);

/**
 * One entry serves both sides: the owner sees the steps open to him and a button for writing to
 * the author, and the author sees only his own steps.
 */
function replyEntry({ id, author, name, price, body, status }: ListingReply, title: string, isOwner: boolean): Markup {
  const reader = isOwner ? "owner" : "author";
  // An action is offered only if it belongs to this reader's role and starts from the reply's
  // present status. A reply with an empty id gets no action at all, as its buttons would have
  // nothing to name.
  const actions = replyActions.filter((action) => {
    const { by, from } = replyDecisions[action];
    return id && by === reader && from === status;
  });
  const about = html`aria-describedby="reply-${id}"`;
  // Takes the look first and the action second, so that `button("secondary")` can be handed
  // straight to `map`.
  const button = (kind: string) => (action: ReplyAction) =>
    html`<button class="${kind}" type="button" data-reply="${id}" data-reply-action="${action}" ${about}>${actionTexts[action]}</button>`;
  // Split off so that the final steps get a row of their own; for an author with nothing left to
  // withdraw the row is left out.
  const final = actions.filter(isFinal);
  return html`<article class="reply"><b id="reply-${id}" dir="auto">${name} · ${money(price)}</b><p dir="auto">${body}</p><small class="state" data-state="${status}">${replyStates[status]}</small>${
    isOwner &&
    html`<div class="card-actions">${actions.filter((one) => !isFinal(one)).map(button("secondary"))}<button class="icon-only" type="button" data-icon="chats" title="Переписка" data-peer="${author}" data-about="${title}" ${about}>Переписка</button></div>`
  }${final.length > 0 && html`<div class="card-actions">${final.map(button("text-button danger"))}</div>`}</article>`;
}

const commentEntry = ({ name, body, created }: ListingComment): Markup =>
  html`<article class="entry"><b dir="auto">${name}</b><p dir="auto">${body}</p><time>${date(created)}</time></article>`;

/**
 * The price field starts with the listing's own price, and a step of 0.01 allows kopecks. The
 * markup depends on the price alone, so a new like or comment gives the same form again and
 * `drawParts` leaves the typed text in place.
 */
const replyForm = (price: number): Markup => html`<form id="replyForm" data-draft><input type="hidden" name="requestId">
  <label>Ваше предложение<textarea name="body" required maxlength="${longestAnswer}" rows="2" autocomplete="off" dir="auto"></textarea></label>
  <label>Цена, ₽<input name="price" type="number" required min="0" max="${mostRubles}" step="0.01" inputmode="decimal" autocomplete="off" value="${price}"></label>
  <p class="hint">Тестовый режим: отклик бесплатный. Выбор и выполнение не списывают деньги.</p><p class="form-error" role="alert"></p><button type="submit">Отправить отклик</button></form>`;

/**
 * A constant, because nothing in it depends on the listing: each redraw passes the same content.
 */
const commentForm = html`<form id="commentForm" data-draft><input type="hidden" name="requestId">
  <label>Комментарий<textarea name="body" required maxlength="${longestAnswer}" rows="1" autocomplete="off" dir="auto"></textarea></label>
  <p class="form-error" role="alert"></p><button type="submit">Опубликовать комментарий</button></form>`;

/** Shows what people have said, and what this reader can say or do now. */
export function drawAnswers(
  root: Element,
  listing: Listing,
  { liked, likes, closed, replies, comments }: ListingActivity,
  { isOwner, isMarket }: DetailViewer,
): void {
  const { id, owner, title, price, allow_messages: takesMessages } = listing;
  // Governs the chat button and the reply form. Comments ask only whether the listing is closed,
  // so an owner can still comment, as can readers of a listing that takes no messages.
  const canAnswer = !isOwner && takesMessages && !closed;
  const drawPlace = (place: string, parts: Parameters<typeof drawParts>[1]) => {
    const list = root.querySelector(place);
    if (list) drawParts(list, parts);
  };
  // Conditions that don't hold leave `false` in the list, and `drawParts` drops it. The like
  // button stays for everybody, even on a closed listing; its content includes the count, so a
  // changed count redraws it.
  drawPlace(".listing-actions", [
    {
      key: "like",
      content: html`<button class="text-button" type="button" data-icon="${liked ? "heart-on" : "heart"}" aria-pressed="${String(liked)}" aria-label="В избранном · ${likes}" data-listing-like><span class="glyph">${liked ? "♥" : "♡"} </span>${likes}</button>`,
    },
    canAnswer &&
      !isMarket && {
        key: "chat",
        content: html`<button class="text-button" type="button" data-icon="chats" data-peer="${owner}" data-about="${title}" data-about-listing="${id}">Перейти в переписку</button>`,
      },
  ]);
  // The form disappears once there is a reply, so a reader who has answered sees that answer
  // instead of a second form. Rentals never get it, since they are booked through the calendar.
  drawPlace(".listing-replies", [
    ...replies.map((reply) => ({ key: reply.id, content: replyEntry(reply, title, isOwner) })),
    replies.length === 0 && { key: "none", content: html`<p>Откликов пока нет</p>` },
    canAnswer && replies.length === 0 && !isRental(listing) && { key: "form", content: replyForm(price) },
  ]);
  // Comments are keyed by their position, but the form has a fixed key, so a comment that arrives
  // while somebody types doesn't disturb the form.
  drawPlace(".listing-comments", [
    ...comments.map((comment, index) => ({ key: String(index), content: commentEntry(comment) })),
    comments.length === 0 && { key: "none", content: html`<p>Пока нет комментариев</p>` },
    !closed && { key: "form", content: commentForm },
  ]);
  // there is no way back, so it stands where nobody presses by mistake
  drawPlace(".listing-end", [
    isOwner && {
      key: "close",
      content: html`<button class="text-button danger" type="button" data-listing-close>Снять с публикации</button>`,
    },
  ]);
}
