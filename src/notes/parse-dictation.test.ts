/*
 * Whole Russian sentences go through the parser against one fixed moment, and the resulting local
 * minute and warning are compared with a table. Two further tests cover a date that crosses into
 * the next year and the words that ask for the calendar.
 */
import { expect, test } from "vitest";
import { parseDictation } from "./parse-dictation";

// Wednesday, in the middle of a minute
const now = new Date(2026, 1, 18, 8, 47, 31, 200).getTime();
const noDay = "Проверьте дату: такой день не найден.";
const noTime = "Проверьте время.";
/**
 * Expected only with a calendar word: "купить корм в 10 магазинах" names no day either, yet gets
 * no warning.
 */
const nothingNamed = "Дата не названа: выбран сегодня. Проверьте время.";

/**
 * A row without a third item expects an empty warning. An impossible day rolls over: 30/02 becomes
 * 2 March.
 */
const sentences: [text: string, due: string, warning?: string][] = [
  // days
  ["Календарь завтра в 15:30 встреча", "2026-02-19 15:30"],
  ["напомни послезавтра в 7 утра", "2026-02-20 07:00"],
  ["Напомни сегодня в 9:30 позвонить", "2026-02-18 09:30"],
  ["напомни к завтраку купить хлеба", "2026-02-18 08:47", nothingNamed],
  ["календарь сегодня уборка", "2026-02-18 08:47"],
  ["календарь купить хлеба", "2026-02-18 08:47", nothingNamed],
  ["5/6/2027", "2027-06-05 08:47"],
  ["напомни 30/02 в 10:00", "2026-03-02 10:00", noDay],
  ["напомни 25.12, в 18:00", "2026-12-25 18:00"],
  ["5/01", "2026-01-05 08:47"],
  // times, with what people write around them
  ["напомни завтра в 10:00.", "2026-02-19 10:00"],
  ["завтра в 10 позвонить", "2026-02-19 10:00"],
  ["напомни в 10:15, встреча", "2026-02-18 10:15"],
  ["завтра в 9 30 позвонить", "2026-02-19 09:30"],
  ["купить корм в 10 магазинах", "2026-02-18 08:47"],
  ["10:15ч", "2026-02-18 08:47"],
  ["в 25:00", "2026-02-18 08:47", noTime],
  // a point stands in days and in times
  ["завтра в 15.30", "2026-02-19 15:30"],
  ["завтра в 12.05", "2026-02-19 12:05"],
  ["напомни 12.05 в 10.30", "2026-05-12 10:30"],
  ["завтра 15.30 врач", "2026-02-19 15:30"],
  // parts of the day
  ["в 3 часа дня", "2026-02-18 15:00"],
  ["в 9 30 вечера", "2026-02-18 21:30"],
  ["завтра вечером в 8 кино", "2026-02-19 20:00"],
  ["напомни в 10 утра заказать торт для вечера", "2026-02-18 10:00"],
  ["в 12 дня", "2026-02-18 12:00"],
  ["15:30 вечера", "2026-02-18 15:30"],
  ["напомни завтра в 10:00 о дне рождения, два дня до него", "2026-02-19 10:00"],
];

const minute = (ms: number) => {
  const time = new Date(ms);
  // toISOString prints UTC, so the offset is taken off first: at UTC+3 it is -180, which adds
  // three hours.
  const local = new Date(ms - time.getTimezoneOffset() * 60_000).toISOString();
  // The fixed moment has 31.2 seconds, so this fails if they are left in the result.
  expect(ms % 60_000).toBe(0);
  return local.slice(0, 16).replace("T", " ");
};

test.each(sentences)("«%s»", (text, due, warning = "") => {
  const found = parseDictation(text, now);
  expect([minute(found.due), found.warning]).toEqual([due, warning]);
});

// "завтра" moves 31 December to 1 January 2027 first, and 5/01 takes its year from there.
test("the year goes on with the day", () => {
  const lastDay = new Date(2026, 11, 31, 12).getTime();
  expect(minute(parseDictation("завтра 5/01", lastDay).due)).toBe("2027-01-05 12:00");
});

// "Напоминание" doesn't contain "напомни", so it needs its own match. A day and time alone don't
// ask for the calendar.
test("a word of the calendar counts in any form", () => {
  const asks = ["В календарь: врач", "напомнить о враче", "Напоминание", "завтра в 15:30 врач"];
  expect(asks.map((text) => parseDictation(text, now).calendar)).toEqual([true, true, true, false]);
});
