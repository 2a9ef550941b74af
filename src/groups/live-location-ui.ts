/*
 * Builds the card of a live location and the form that starts one, and works out when a card needs
 * drawing again. A card is a snapshot of one record at one `now`: it sets no timer, and a stop
 * leads to a new card drawn from the record that `stop` returns. `liveLocationChangesAt` relies on
 * the same end and the same freshness limit as the card, so these must change together. The form
 * only collects the hours and reports failures; closing after a success is left to whoever
 * supplies `start`.
 */
import { showStatus } from "../forms/status-line";
import { dateWithYear } from "../kit/formats";
import { elementOf, html } from "../kit/html";
import { partsOf } from "../kit/parts";
import { failureText } from "../kit/request-json";
import { serverNow } from "../kit/server-time";
import { isMapPoint, mapLink } from "../media/map-point";
import { sharingHours } from "../model/conversation-cards";
import { createCardAction } from "./card-action";
import type { LiveLocationSharing, ShownSharing } from "./live-location-records";

export interface LiveLocationCardOptions {
  /**
   * Without it the card has no stop button, even while the sharing runs.
   */
  canStop?: boolean;
  /** Returns the sharing as it is after the stop. */
  stop: (sharing: ShownSharing) => Promise<ShownSharing>;
  isCurrent?: () => boolean;
  /**
   * Defaults to what the browser reports. Offline, a running sharing is described as a saved point
   * and loses its "live" class.
   */
  online?: boolean;
  /**
   * Defaults to the server's time, so that a wrong device clock doesn't decide what is over.
   */
  now?: number;
  /**
   * Makes the card that follows a stop. By default that is the same kind of card with the same
   * options, but at the time of drawing.
   */
  draw?: (changed: ShownSharing) => HTMLElement;
}

/** After this time somebody may be far from the last point. */
const freshMs = 30_000;

/** A sharing ends at the latest with its message. */
const endOf = ({ endsAt, expires }: LiveLocationSharing) => Math.min(endsAt, expires ?? endsAt);

/** The next time at which the card changes by itself; null when it won't. */
export function liveLocationChangesAt(sharing: ShownSharing, now: number): number | null {
  const { active, stopped, updated } = sharing;
  if (!active || stopped) return null;
  // The extra millisecond matters: a point aged exactly 30 000 ms still counts as fresh. Without
  // it the caller would redraw an unchanged card at that moment, and the filter would then drop
  // the time as no longer ahead, so the card would not be told of its stale point.
  const times = [updated + freshMs + 1, endOf(sharing)].filter((time) => time > now);
  return times.length > 0 ? Math.min(...times) : null;
}

/**
 * The first match wins. A pending stop also makes the sharing inactive, so it must be asked before
 * `isActive`; being offline comes before age, because a saved point grows old anyway.
 */
function stateOf({ pendingStop, updated }: ShownSharing, isActive: boolean, online: boolean, now: number): string {
  if (pendingStop) return "Передача на этом устройстве остановлена. Подтверждение сервера ожидает подключения.";
  if (!isActive) return "Передача завершена";
  if (!online) return "Нет связи. Ниже сохранённая точка, она не обновляется.";
  if (now - updated > freshMs) return "Точка давно не обновлялась. Устройство отправителя может быть без связи.";
  return "Последняя полученная точка";
}

/** The card of a live location, shown in its message. */
export function liveLocationCard(sharing: ShownSharing, options: LiveLocationCardOptions): HTMLElement {
  const { canStop = false, stop, isCurrent = () => true, online = navigator.onLine, now = serverNow() } = options;
  const { active, stopped, updated, lat, lng } = sharing;
  const end = endOf(sharing);
  // A stopped sharing skips this even after its end, so a stop that still waits for the server
  // keeps saying so.
  if (!stopped && end <= now)
    return elementOf(
      html`<section class="chat-card chat-live-location-card" data-guest tabindex="-1" aria-label="Геопозиция"><p>Передача геопозиции завершена</p></section>`,
    );
  const isActive = active && !stopped;
  // The exact opposite of the age test in `stateOf`: at 30 000 ms the card is live, at 30 001 ms
  // it is stale.
  const isFresh = isActive && online && now - updated <= freshMs;
  const point = { lat, lng };
  // Only inserted while the sharing is active. The link also needs a valid point, since `lat` and
  // `lng` can be null.
  const more = html`<p><span>Обновлено: ${dateWithYear(updated)}</span><span class="glyph"> · </span><span>До ${dateWithYear(end)}</span></p>
    <div class="chat-card-actions">${
      isMapPoint(point) &&
      html`<a href="${mapLink(point)}" target="_blank" rel="noopener noreferrer">Посмотреть точку в Яндекс Картах</a>`
    }${canStop && html`<button class="danger" type="button">Остановить передачу</button>`}</div>`;
  const card = elementOf(
    html`<section class="chat-card chat-live-location-card ${isFresh ? "live" : isActive ? "" : "ended"}" data-guest data-live-expires="${end}" tabindex="-1" aria-label="Геопозиция"><h2>Геопозиция в реальном времени</h2><p>${stateOf(
      sharing,
      isActive,
      online,
      now,
    )}</p>${isActive && more}<p role="status"></p></section>`,
  );
  // `now` is cleared for the next card, as the old value would judge the changed record by the
  // time of the first drawing.
  const act = createCardAction<ShownSharing>(card, {
    isCurrent,
    draw: options.draw ?? ((changed) => liveLocationCard(changed, { ...options, now: undefined })),
    isLocked: () => false,
  });
  card.querySelector("button")?.addEventListener("click", () => void act(() => stop(sharing)));
  return card;
}

export interface LiveLocationFormOptions {
  /**
   * Gets the chosen hours as a number. A rejection is shown in the form, which can then be sent
   * again.
   */
  start: (hours: number) => Promise<unknown>;
  close: () => void;
  isCurrent?: () => boolean;
}

/** Asks for how long to share the location. */
export function liveLocationCreateForm({
  start,
  close,
  isCurrent = () => true,
}: LiveLocationFormOptions): HTMLFormElement {
  const form = elementOf(html`<form>
    <label>Как долго делиться геопозицией<select name="hours">${sharingHours.map(
      (hours) => html`<option value="${hours}">${hours} ч</option>`,
    )}</select></label>
    <p class="hint">Участники этой переписки будут видеть последнюю полученную точку до остановки или окончания срока. На этом этапе передача работает при открытом QUILBA; при блокировке телефона или закрытии приложения обновления могут приостанавливаться.</p>
    <p class="hint" role="status"></p>
    <button type="submit">Начать передачу геопозиции</button><button class="text-button" type="button">Закрыть</button></form>`) as HTMLFormElement;
  const part = partsOf(form);
  // The submit button has to stay ahead of the close button in the markup, because this takes the
  // first one.
  const submit = part<HTMLButtonElement>("button");
  const choice = part<HTMLSelectElement>("select");
  const status = part("[role=status]");
  const tellStatus = (text: string, isError = false) => showStatus(status, text, isError);
  form.querySelector<HTMLElement>(".text-button")?.addEventListener("click", close);
  form.onsubmit = async (event) => {
    event.preventDefault();
    // The disabled button doubles as the busy flag, which also stops submissions that don't come
    // from pressing it.
    if (!isCurrent() || submit.disabled) return;
    submit.disabled = true;
    choice.disabled = true;
    // closing the form takes back what it has begun: a question would only let that go on meanwhile
    for (const option of choice.options) option.defaultSelected = option.selected;
    tellStatus("Определяем точку и подключаем передачу…");
    try {
      // A disabled select still gives its value here; only form data would leave it out.
      await start(Number(choice.value));
    } catch (error) {
      // A form that is no longer current stays silent, though its controls are released all the
      // same.
      if (isCurrent()) tellStatus(failureText(error), true);
    } finally {
      submit.disabled = false;
      choice.disabled = false;
    }
  };
  return form;
}
