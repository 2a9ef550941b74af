import { expect, test } from "vitest";
import { clock, date, fullDate, shortDate, weekday } from "./formats";

test("times read as the platform writes them", () => {
  const platform = (options: Intl.DateTimeFormatOptions) => new Intl.DateTimeFormat("ru-RU", options);
  const minutes = { hour: "2-digit", minute: "2-digit" } as const;
  const pairs: [(ms: number) => string, Intl.DateTimeFormat][] = [
    [weekday, platform({ weekday: "short" })],
    [clock, platform(minutes)],
    [shortDate, platform({ day: "2-digit", month: "2-digit", year: "numeric" })],
    [date, platform({ day: "numeric", month: "short", ...minutes })],
    [fullDate, platform({ dateStyle: "full", timeStyle: "short" })],
  ];
  // every month and weekday, early and late hours
  for (let day = 0; day < 400; day += 1) {
    const time = new Date(2025, 0, 1 + day, (day * 7) % 24, day % 60).getTime();
    for (const [own, format] of pairs) expect(own(time)).toBe(format.format(time));
  }
});
