import { clock, shortDate, weekday, weekdayName } from "../kit/formats";

/** The words by which the search knows a time: date, weekday and hour. */
export function inboxDateSearch(time: number): string {
  if (!(time > 0) || !Number.isFinite(time)) return "";
  return `${shortDate(time)} ${weekdayName(time)} ${weekday(time)} ${clock(time)}`;
}

const dayMs = 86_400_000;
const weekdays = Array.from({ length: 7 }, (_, day) => `${weekdayName(day * dayMs)} ${weekday(day * dayMs)}`);

/** Whether a text can be a part of such words. Most texts name no day, and then no message needs its words made. */
export function mayNameDate(text: string): boolean {
  const letters = text.replace(/[\d.:\s]+/g, " ").trim();
  return weekdays.some((names) => names.includes(letters));
}
