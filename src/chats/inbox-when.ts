import { html, type Markup } from "../kit/html";

/** When a conversation was last active: the weekday in this week, else the date. */

const weekdayFormat = new Intl.DateTimeFormat("ru-RU", { weekday: "short" });
const dayFormat = new Intl.DateTimeFormat("ru-RU", { day: "2-digit", month: "2-digit", year: "numeric" });
const timeFormat = new Intl.DateTimeFormat("ru-RU", { hour: "2-digit", minute: "2-digit" });
const fullFormat = new Intl.DateTimeFormat("ru-RU", { dateStyle: "full", timeStyle: "short" });

/** Local midnight of this week's Monday. */
export function startOfWeek(now: number): number {
  const day = new Date(now);
  return new Date(day.getFullYear(), day.getMonth(), day.getDate() - ((day.getDay() + 6) % 7)).getTime();
}

export function inboxWhen(time: number, isThisWeek: boolean): Markup | null {
  if (!(time > 0) || !Number.isFinite(time)) return null;
  const day = (isThisWeek ? weekdayFormat : dayFormat).format(time);
  return html`<time datetime="${new Date(time).toISOString()}" title="${fullFormat.format(time)}"><span>${day}</span><span>${timeFormat.format(time)}</span></time>`;
}
