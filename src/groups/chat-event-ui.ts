/*
 * Draws an event as a card and turns clicks on its buttons into calls of the given `respond` and
 * `cancel`. One listener on the card tells from the data attributes which button was pressed and
 * hands the call to the card action, which draws the returned event. Whether the event is over is
 * read from the server's clock, once for the text and again at each check of the lock, so a card
 * left open stops taking answers.
 */
import { dateWithYear } from "../kit/formats";
import { elementOf, html } from "../kit/html";
import { uuid } from "../kit/ids";
import { serverNow } from "../kit/server-time";
import { type EventAnswer, eventAnswers } from "../model/conversation-cards";
import { createCardAction } from "./card-action";
import type { ChatEvent } from "./chat-event-records";

export { chatEventCreateForm } from "./event-create-form";

export interface EventCardOptions {
  respond: (id: string, status: EventAnswer | null) => Promise<ChatEvent>;
  cancel: (id: string) => Promise<ChatEvent>;
  canCancel?: boolean;
  isCurrent?: () => boolean;
  online?: boolean;
  /** Draws the changed card; by default another card with these options. */
  draw?: (changed: ChatEvent) => HTMLElement;
}

const answers: Record<EventAnswer, string> = { going: "Пойду", maybe: "Возможно", declined: "Не пойду" };

/**
 * The order decides: a cancelled event that has also ended reads as cancelled, and the connection
 * matters only while an answer is still possible.
 */
function stateOf({ cancelled }: ChatEvent, hasEnded: boolean, online: boolean): string {
  if (cancelled) return "Мероприятие отменено";
  if (hasEnded) return "Мероприятие завершено";
  return online
    ? "Ответ «Пойду» добавляет мероприятие в личный календарь."
    : "Сохранено на устройстве. Ответить можно после подключения.";
}

/** The card of an event, with buttons for answering it. */
export function chatEventCard(event: ChatEvent, options: EventCardOptions): HTMLElement {
  const { respond, cancel, canCancel = false, isCurrent = () => true, online = navigator.onLine } = options;
  const { id, title, startsAt, endsAt, location, description, cancelled, counts, response } = event;
  // An event whose end is this very millisecond counts as over.
  const hasEnded = () => endsAt <= serverNow();
  const isOver = cancelled || hasEnded();
  const state = stateOf(event, hasEnded(), online);
  // the same event may be on the page twice
  const name = `event-${uuid()}`;
  // Ties each button to the title, so that assistive technology can tell equal buttons of
  // different cards apart.
  const about = html`aria-describedby="${name}"`;
  const card = elementOf(
    html`<section class="chat-card chat-event-card${isOver && html` ended`}" data-guest tabindex="-1" aria-label="Мероприятие"><h2 dir="auto"><span class="glyph">▦ </span><span id="${name}">${title}</span></h2><p><span>${dateWithYear(startsAt)} —</span> <span>${dateWithYear(endsAt)}</span></p>${
      location && html`<p dir="auto">${location}</p>`
    }${description && html`<p dir="auto">${description}</p>`}<p class="hint">${state}</p><div class="answers">${eventAnswers.map(
      (status) =>
        html`<button type="button" data-answer="${status}" aria-pressed="${response === status}" ${about}>${answers[status]}<span class="glyph"> · </span><b>${counts[status]}</b></button>`,
    )}</div><div class="chat-card-actions">${
      response && !isOver && html`<button type="button" data-withdraw ${about}>Отозвать ответ</button>`
    }${canCancel && !cancelled && html`<button class="danger" type="button" data-cancel ${about}>Отменить мероприятие</button>`}</div><p role="status"></p></section>`,
  );

  const run = createCardAction<ChatEvent>(card, {
    isCurrent: () => isCurrent() && online,
    draw: options.draw ?? ((changed) => chatEventCard(changed, options)),
    // Offline or after a cancellation every button is locked. After the end only the answers are:
    // `dataset.cancel` is undefined on them, but defined on the cancel button even though its
    // attribute has no value.
    isLocked: ({ dataset }) => !online || cancelled || (hasEnded() && dataset.cancel === undefined),
  });
  // A click may land on the count or the glyph inside a button, hence `closest`.
  card.addEventListener("click", ({ target }) => {
    const button = target instanceof Element ? target.closest("button") : null;
    const { answer, withdraw } = button?.dataset ?? {};
    if (!button) return;
    if (answer !== undefined) return void run(() => respond(id, answer as EventAnswer));
    if (withdraw !== undefined) return void run(() => respond(id, null));
    // The button with neither attribute is the one that cancels. It concerns all guests, so a
    // question comes first.
    return void run(() => cancel(id), {
      title: "Отменить мероприятие для всех участников?",
      text: title,
      yes: "Отменить мероприятие",
      no: "Вернуться",
      isHarmful: true,
    });
  });
  return card;
}
