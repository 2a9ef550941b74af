import type { App } from "../app/app";
import { unheard } from "../kit/faults";
import { elementOf, fill, html, type Markup } from "../kit/html";
import { localDay } from "../kit/local-time";
import { isRecord } from "../kit/records";
import { createRounds } from "../kit/rounds";
import { readEntries } from "./calendar-entries";

const minuteMs = 60_000;

/** The reminder in the header on a day on which somebody arrives or leaves, for people who have switched it on. */
export function openSection({ api, getOwner }: App): object {
  const badge = elementOf(html`<button id="calendarNotice" type="button" data-route="calendar" hidden></button>`);
  document.querySelector(".header-actions")?.before(badge);
  let checkedAt = 0;
  let shown = "";

  /** The text of the reminder; empty when there is nothing to say. */
  async function readNotice(owner: string): Promise<Markup> {
    const preferences = await api("calendar-preferences", undefined, owner);
    if (!isRecord(preferences) || preferences.enabled !== true) return html``;
    const today = localDay();
    const kinds = readEntries(await api("events", undefined, owner)).flatMap((entry) =>
      "day" in entry && entry.day === today ? entry.kind : [],
    );
    if (kinds.length === 0) return html``;
    const arrivals = kinds.filter((kind) => kind === "checkin").length;
    return html`Сегодня: <span>заездов ${arrivals},</span> <span>выездов ${kinds.length - arrivals}</span>`;
  }

  const refresh = createRounds(async () => {
    const owner = getOwner();
    if (!owner || document.hidden) return;
    checkedAt = Date.now();
    const notice = await readNotice(owner);
    if (getOwner() !== owner || notice.text === shown) return;
    shown = notice.text;
    fill(badge, notice);
    badge.hidden = !shown;
  });

  /** Without an answer the reminder stays as it is. */
  const refreshCalendarNotice = () => void refresh().catch(unheard);

  refreshCalendarNotice();
  setInterval(refreshCalendarNotice, minuteMs);
  // timers stand still while a phone sleeps
  document.addEventListener("visibilitychange", () => {
    if (Date.now() - checkedAt > minuteMs) refreshCalendarNotice();
  });
  window.addEventListener("quilba-calendar-changed", refreshCalendarNotice);
  return {};
}
