/*
 * Runs the quote through tables of accepted and refused wishes. The accepted ones pin down the
 * rounding and the exact arithmetic, the refused ones the sentence that the owner reads.
 */
import { expect, test } from "vitest";
import { discountCampaignQuote } from "./discount-quote";

const quote = (mode: string, value: number, priceKopeks = 100_000, recipients = 3) =>
  discountCampaignQuote({ mode, value, priceKopeks, recipients });

// Parts of a kopeck are dropped: 10% of 999 is 99.9 and gives 99. The largest safe integer shows
// that big prices lose no digits. The total is 15 000 for three recipients whatever the discount.
test.each([
  ["percent", 10, 999, 99],
  ["percent", 100, 999, 999],
  ["percent", 0.07, 100_000, 70],
  ["percent", 33.33, 9_007_199_254_740_991, 3_002_099_511_605_172],
  ["rubles", 9.99, 999, 999],
  ["rubles", 1.1, 999, 110],
])("%s, %d of %d kopecks: %d less", (mode, value, price, discount) => {
  const { discountKopeks, newPriceKopeks, totalKopeks } = quote(mode, value, price);
  expect([discountKopeks, newPriceKopeks, totalKopeks]).toEqual([discount, price - discount, 15_000]);
});

// The order of the checks shows here: "gift" with a price of 0 is refused for the price, before
// its mode is looked at.
test.each([
  ["percent", 0.01, 50, 0, "Скидка должна быть больше нуля и не больше цены"],
  ["percent", 100.01, 999, 0, "Скидка должна быть от 0,01 до 100%"],
  ["percent", 12.345, 999, 0, "Скидка должна быть от 0,01 до 100%"],
  ["rubles", 12.345, 9999, 0, "Укажите скидку с точностью до копейки"],
  ["rubles", 10, 999, 0, "Скидка должна быть больше нуля и не больше цены"],
  ["gift", 10, 999, 0, "Выберите проценты или рубли"],
  ["gift", 10, 0, 0, "Проверьте цену и размер скидки"],
  ["percent", Number.NaN, 999, 0, "Проверьте цену и размер скидки"],
  ["percent", 10, 999, -1, "Проверьте цену и размер скидки"],
  ["percent", 10, 999, 2_000_000_000_000, "Слишком много получателей"],
])("%s, %d of %d kopecks for %d people: refused", (mode, value, price, recipients, text) => {
  expect(() => quote(mode, value, price, recipients)).toThrow(text);
});
