import { clock, fullDate, shortDate, weekday } from "../kit/formats";
import { html, type Markup } from "../kit/html";

/** When a conversation was last active: the weekday in this week, else the date. */

/** Local midnight of this week's Monday. */
export function startOfWeek(now: number): number {
  const day = new Date(now);
  return new Date(day.getFullYear(), day.getMonth(), day.getDate() - ((day.getDay() + 6) % 7)).getTime();
}

export function inboxWhen(id: string, time: number, isThisWeek: boolean): Markup | null {
  if (!(time > 0) || !Number.isFinite(time)) return null;
  const day = isThisWeek ? weekday(time) : shortDate(time);
  return html`<time id="${id}" datetime="${new Date(time).toISOString()}" title="${fullDate(time)}" aria-hidden="true"><span>${day}</span><span>${clock(time)}</span></time>`;
}
