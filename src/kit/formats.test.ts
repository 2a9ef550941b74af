/*
 * Compares the texts built by hand with those of `Intl.DateTimeFormat`, which serves as the
 * reference, and checks word forms, rounding and the year with fixed examples.
 */
import { expect, test } from "vitest";
import { clock, date, dayName, decimal, fullDate, inSeconds, shortDate, weekday } from "./formats";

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
    // `Date` carries surplus days over: day 31 gives 1 February. Steps of 7 hours modulo 24 reach
    // each hour within 24 days.
    const time = new Date(2025, 0, 1 + day, (day * 7) % 24, day % 60).getTime();
    for (const [own, format] of pairs) expect(own(time)).toBe(format.format(time));
  }
});

test("numbers take the form of their word, and days the year that isn't this one", () => {
  // The last digits decide, except in the teens: 41 goes like 1, but 11 like 5.
  expect([1, 2, 5, 11, 41].map(inSeconds)).toEqual(["1 секунду", "2 секунды", "5 секунд", "11 секунд", "41 секунду"]);
  expect([decimal(1.5), decimal(0.084, 2)]).toEqual(["1,5", "0,08"]);
  expect(dayName("2020-01-03")).toBe("3 янв. 2020 г.");
  expect(dayName(`${new Date().getFullYear()}-12-30`)).toBe("30 дек.");
});
