/** The approved prices of the marketplace, and exact rules for sums. Whole kopecks; nothing is charged yet. */

/** A term in days and its price. */
type Rates<Days extends number> = Readonly<Record<Days, number>>;
const rates = <Days extends number>(prices: Record<Days, number>): Rates<Days> => Object.freeze(prices);

export const marketPricingPolicy = Object.freeze({
  version: "2026-10-16",
  /** How much cheaper than others for the same service. */
  discountPercent: 15,
  chargingEnabled: false,
  bookingCommissionBps: 1000,
  candidateResponseKopeks: 2_000,
  privateFreeLimit: 3,
  privateFreeWindow: "calendar-month-Europe/Moscow",
  autoSaleFreeLimit: 1,
  freeLimitStatus: "approved-not-enforced",
  privatePlacementKopeks: rates({ 15: 16_000, 30: 29_000 }),
  propertyPlacementKopeks: rates({ 15: 99_000, 30: 180_000 }),
  businessFromKopeks: 32_000,
  standardSubscriptionKopeks: 600_000,
  premiumSubscriptionKopeks: 2_500_000,
  subscriptionDays: 30,
  subscriptionListings: 30,
  tickerDailyKopeks: 15_000,
  tickerDailyCapacity: 50,
  tickerSlotSeconds: 10,
  beautyFeaturedKopeks: rates({ 1: 20_000, 3: 50_000 }),
  walletDiscountPercent: 3,
});

function needKopeks(sum: number, problem: string): bigint {
  if (!Number.isSafeInteger(sum) || sum < 0) throw new Error(problem);
  return BigInt(sum);
}

/** The price of others, less 15 %. */
export const discountedKopeks = (base: number): number =>
  Number((needKopeks(base, "Укажите неотрицательную цену в копейках") * 85n) / 100n);

/** The commission of others, less 15 %. */
export function discountedCommissionBps(base: number): number {
  if (!Number.isInteger(base) || base < 0 || base > 10_000) throw new Error("Проверьте комиссию");
  return Math.floor((base * 85) / 100);
}

/** The price for people who pay from the wallet: 3 % less, to the nearest kopeck. */
export const walletServiceKopeks = (base: number): number =>
  Number((needKopeks(base, "Проверьте сумму в копейках") * 97n + 50n) / 100n);

const placements: Record<string, Rates<15 | 30>> = {
  private: marketPricingPolicy.privatePlacementKopeks,
  property: marketPricingPolicy.propertyPlacementKopeks,
};

export function placementPriceKopeks({ tier, days }: { tier: string; days: number }): number {
  if (days !== 15 && days !== 30) throw new Error("Выберите 15 или 30 дней");
  const prices = Object.hasOwn(placements, tier) ? placements[tier] : undefined;
  if (!prices) throw new Error("Для этой категории точный тариф ещё не задан");
  return prices[days];
}

/** Two prices can be compared when all of these are the same. */
const subject = ["service", "category", "city", "period", "unit", "taxBasis"] as const;
export type QuoteContext = Record<(typeof subject)[number], string>;

/** The price that somebody else asks for a service. */
export interface BenchmarkQuote extends QuoteContext {
  /** Only a "verified" price is used. */
  status: string;
  source: string;
  checkedAt: string;
  expiresAt: string;
  amountKopeks: number;
}

/** Our price for what another service sells; null unless both sell exactly the same and that price is verified and valid. */
export function comparableQuote(benchmark: Partial<BenchmarkQuote>, context: QuoteContext, now = Date.now()) {
  const { status, source, checkedAt = "", expiresAt = "", amountKopeks: baseKopeks = Number.NaN } = benchmark;
  const isSame = subject.every((name) => benchmark[name] && benchmark[name] === context[name]);
  const isValid = Date.parse(checkedAt) <= now && Date.parse(expiresAt) > now;
  if (!isSame || status !== "verified" || !source || !isValid) return null;
  return { baseKopeks, amountKopeks: discountedKopeks(baseKopeks), currency: "RUB", source, chargeable: false };
}
