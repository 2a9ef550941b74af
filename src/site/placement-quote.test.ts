/*
 * Compares the line that quotePlacement returns, either a price or a complaint, at the limits of
 * days and video length and just beyond them.
 */
import { expect, test } from "vitest";
import { quotePlacement } from "./placement-quote";

const days = "Укажите целое количество суток от 1 до 365.";
const duration = "Длительность видео должна быть больше 0 и не больше 60 секунд.";

test.each([
  ["video", 1, 60, "Итого: 100 ₽ · 1 сут. × 100 ₽"],
  ["photo", 365, 60, "Итого: 21 900 ₽ · 365 сут. × 60 ₽"],
  ["text", 2, 99, "Итого: 120 ₽ · 2 сут. × 60 ₽"],
  ["photo", 0, 60, days],
  ["photo", 366, 60, days],
  ["photo", 1.5, 60, days],
  ["video", 1, 60.5, duration],
  ["video", 1, 0, duration],
])("%s for %d days, %d seconds", (format, count, seconds, line) => {
  const quote = quotePlacement({ format, days: count, duration: seconds });
  // \s also matches no-break spaces, so the expected lines can be typed with ordinary ones.
  expect(quote.replace(/\s/g, " ")).toBe(line);
});
