/*
 * Draws a month as a grid of days and counts in YYYY-MM strings. A given month becomes UTC
 * midnight of its first day and is read back in UTC, so the device's time zone can't shift it.
 * Taken nights are found by comparing date strings.
 */
import { html, type Markup } from "../kit/html";
import type { NightRange } from "./rental-booking";

/** The grid of a month with its taken nights. Months are YYYY-MM, in the same time zone for everybody. */

const timeOf = (month: string): Date => new Date(`${month}-01T00:00:00Z`);

export const thisMonth = (): string => new Date().toISOString().slice(0, 7);

export function monthAfter(month: string, months: number): string {
  const time = timeOf(month);
  // The date stands on the 1st, so a shorter month can't make it skip one. The year carries over:
  // December (11) plus 1 is 12, the next January.
  time.setUTCMonth(time.getUTCMonth() + months);
  return time.toISOString().slice(0, 7);
}

/** "январь 2027 г." */
export const monthName = (month: string): string =>
  new Intl.DateTimeFormat("ru-RU", { month: "long", year: "numeric", timeZone: "UTC" }).format(timeOf(month));

const weekdays = ["Пн", "Вт", "Ср", "Чт", "Пт", "Сб", "Вс"];

export function monthCells(month: string, busy: readonly NightRange[]): Markup {
  const first = timeOf(month);
  // getUTCDay counts from Sunday, the grid from Monday: Sunday 0 becomes 6, Monday 1 becomes 0.
  const before = (first.getUTCDay() + 6) % 7;
  // Day 0 of the next month is the last day of this one.
  const days = new Date(Date.UTC(first.getUTCFullYear(), first.getUTCMonth() + 1, 0)).getUTCDate();
  const cells = Array.from({ length: days }, (_, index) => {
    const number = index + 1;
    const day = `${month}-${String(number).padStart(2, "0")}`;
    // Padded YYYY-MM-DD strings sort by date. The end is exclusive.
    return busy.some(({ start, end }) => start <= day && end > day)
      ? html`<span class="busy" title="Ночь занята">${number} ×</span>`
      : html`<span title="Ночь свободна">${number}</span>`;
  });
  return html`${weekdays.map((day) => html`<b>${day}</b>`)}${Array.from({ length: before }, () => html`<span></span>`)}${cells}`;
}
