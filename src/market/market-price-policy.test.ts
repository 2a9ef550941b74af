/*
 * Pins down the arithmetic and the refusals of the price rules, with sums at the edges where
 * rounding or overflow would show.
 */
import { expect, test } from "vitest";
import {
  type BenchmarkQuote,
  comparableQuote,
  discountedCommissionBps,
  discountedKopeks,
  placementPriceKopeks,
  walletServiceKopeks,
} from "./market-price-policy";

test("sums are exact to the kopeck, however large", () => {
  const most = Number.MAX_SAFE_INTEGER;
  // Rounded down: 99 × 85 = 8415, so 84, and a single kopeck becomes 0. For the largest sum the
  // product no longer fits a safe integer, which is why the code multiplies with BigInt.
  expect([0, 1, 99, 100, most].map(discountedKopeks)).toEqual([0, 0, 84, 85, 7_656_119_366_529_842]);
  // Rounded to the nearest, halves up: 50 × 97 = 4850, plus 50 is 4900, so 49.
  expect([1, 50, 150, 1000, most].map(walletServiceKopeks)).toEqual([1, 49, 146, 970, 8_736_983_277_098_761]);
  expect([1000, 10_000].map(discountedCommissionBps)).toEqual([850, 8500]);
  for (const wrong of [-1, 1.5, most + 1]) {
    expect(() => discountedKopeks(wrong)).toThrow("Укажите неотрицательную цену в копейках");
    expect(() => walletServiceKopeks(wrong)).toThrow("Проверьте сумму в копейках");
    expect(() => discountedCommissionBps(wrong)).toThrow("Проверьте комиссию");
  }
});

test("a placement has a price for the terms and tiers that are set", () => {
  expect(placementPriceKopeks({ tier: "private", days: 15 })).toBe(16_000);
  expect(placementPriceKopeks({ tier: "property", days: 30 })).toBe(180_000);
  // The term is checked before the tier, so "business" with 14 days complains about the days.
  expect(() => placementPriceKopeks({ tier: "business", days: 14 })).toThrow("Выберите 15 или 30 дней");
  // "toString" exists on every plain object and must not pass for a tier.
  for (const tier of ["business", "toString"])
    expect(() => placementPriceKopeks({ tier, days: 30 })).toThrow("Для этой категории точный тариф ещё не задан");
});

test("the price of others counts for the same thing only, and while it is valid", () => {
  const context = {
    service: "Маникюр",
    category: "Бьюти",
    city: "Казань",
    period: "раз",
    unit: "услуга",
    taxBasis: "НДС",
  };
  // The same instant as checkedAt below: a price checked just now counts.
  const now = Date.parse("2026-12-01T12:00:00Z");
  const quote = (changes: Partial<BenchmarkQuote>) =>
    comparableQuote(
      {
        ...context,
        status: "verified",
        source: "прайс салона",
        amountKopeks: 10_000,
        checkedAt: "2026-12-01T12:00:00Z",
        expiresAt: "2026-12-02T12:00:00Z",
        ...changes,
      },
      context,
      now,
    );
  expect(quote({})).toEqual({
    baseKopeks: 10_000,
    amountKopeks: 8_500,
    currency: "RUB",
    source: "прайс салона",
    chargeable: false,
  });
  // One change each: a city in other letters, an empty unit, a date that can't be parsed, a check
  // one second ahead, and an expiry at exactly `now`.
  for (const changes of [
    { city: "казань" },
    { unit: "" },
    { status: "draft" },
    { source: "" },
    { checkedAt: "вчера" },
    { checkedAt: "2026-12-01T12:00:01Z" },
    { expiresAt: "2026-12-01T12:00:00Z" },
  ])
    expect(quote(changes)).toBeNull();
  // A negative sum is an error, not a price that can't be compared, so it throws instead of giving
  // null.
  expect(() => quote({ amountKopeks: -1 })).toThrow("Укажите неотрицательную цену в копейках");
});
