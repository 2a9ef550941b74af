import { expect, test } from "vitest";
import { clock, date, fullDate, money, shortDate, weekday } from "./formats";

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

test("sums read as the platform writes them", () => {
  for (const sum of [0, 5, 999, 1000, 5999.97, 18_500, 1_234_567.5, 999_999_999_999.99, 0.1 + 0.2])
    expect(money(sum)).toBe(`${sum.toLocaleString("ru-RU")} ₽`);
});
