/*
 * Runs advertisingQuote on a table of accepted wishes, comparing price and running time, and on a
 * table of refused ones, comparing the sentence that is thrown.
 */
import { expect, test } from "vitest";
import { advertisingQuote } from "./advertising-quote";

/** The longest placement whose milliseconds can still be counted. */
const longest = Math.floor(Number.MAX_SAFE_INTEGER / 86_400_000);

// Only a video has its length checked, so a photo without one and a text of 0 seconds pass. Twenty
// days of text cost 20 × 6,000 = 120,000 kopecks.
test.each([
  ["video", 3, 60, 30_000],
  ["photo", 1, undefined, 6_000],
  ["text", 20, 0, 120_000],
  ["video", longest, 1, longest * 10_000],
])("%s for %d days", (format, days, durationSeconds, total) => {
  const quote = advertisingQuote({ format, days, durationSeconds });
  expect(quote).toMatchObject({ totalKopecks: total, durationMs: days * 86_400_000, paymentConnected: false });
});

// One day beyond the longest placement still has a countable price; its milliseconds are what
// leave the safe integer range.
test.each([
  ["poster", 1, 5, "Выберите формат рекламы"],
  ["text", 0, 5, "Укажите целое число суток от 1"],
  ["text", 1.5, 5, "Укажите целое число суток от 1"],
  ["video", 1, 60.5, "Видео должно быть не длиннее 60 секунд"],
  ["video", 1, 0, "Видео должно быть не длиннее 60 секунд"],
  ["video", longest + 1, 5, "Слишком большой срок"],
])("%s for %d days, %d seconds: refused", (format, days, durationSeconds, text) => {
  expect(() => advertisingQuote({ format, days, durationSeconds })).toThrow(text);
});
