/*
 * Works out a discount and the cost of announcing it, without sending or charging anything.
 * `discountCampaignQuote` checks the raw numbers first, because `discountOf` turns the price into
 * a BigInt, which throws on fractions.
 */
import { recipientKopeks } from "../model/listing";

/** What it costs to offer a discount to those who saved a listing. Whole kopecks. */
export interface DiscountQuote {
  priceKopeks: number;
  discountKopeks: number;
  newPriceKopeks: number;
  recipients: number;
  /** The price for one recipient. */
  unitKopeks: number;
  totalKopeks: number;
  paymentAvailable: false;
  sent: false;
}

export interface DiscountWish {
  priceKopeks: number;
  recipients: number;
  /** "percent" or "rubles". */
  mode: string;
  value: number;
}

function discountOf({ priceKopeks, mode, value }: DiscountWish): number {
  if (mode === "percent") {
    // Share in hundredths of a percent. 0.07 * 100 isn't exactly 7, so a tiny error is tolerated,
    // while 12.345 is half a step off and is refused.
    const share = Math.round(value * 100);
    if (value > 100 || Math.abs(value * 100 - share) > 1e-7) throw new Error("Скидка должна быть от 0,01 до 100%");
    // Price times share can pass the safe integer range, hence BigInt. Its division cuts the
    // remainder: 999 * 1000 / 10000 gives 99.
    return Number((BigInt(priceKopeks) * BigInt(share)) / 10000n);
  }
  if (mode !== "rubles") throw new Error("Выберите проценты или рубли");
  const kopeks = Math.round(value * 100);
  if (Math.abs(kopeks / 100 - value) > 1e-7) throw new Error("Укажите скидку с точностью до копейки");
  return kopeks;
}

/** Fails with a sentence for the owner of the listing. */
export function discountCampaignQuote(wish: DiscountWish): DiscountQuote {
  const { priceKopeks, recipients, value } = wish;
  const isPrice = Number.isSafeInteger(priceKopeks) && priceKopeks > 0;
  if (!isPrice || !Number.isSafeInteger(recipients) || recipients < 0 || !Number.isFinite(value) || value <= 0)
    throw new Error("Проверьте цену и размер скидки");
  const discountKopeks = discountOf(wish);
  // Catches a discount that was cut down to 0, such as 0.01% of 50 kopecks, and rubles above the
  // price. A discount equal to the price is allowed.
  if (discountKopeks <= 0 || discountKopeks > priceKopeks)
    throw new Error("Скидка должна быть больше нуля и не больше цены");
  const totalKopeks = recipients * recipientKopeks;
  if (!Number.isSafeInteger(totalKopeks)) throw new Error("Слишком много получателей");
  return {
    priceKopeks,
    discountKopeks,
    newPriceKopeks: priceKopeks - discountKopeks,
    recipients,
    unitKopeks: recipientKopeks,
    totalKopeks,
    paymentAvailable: false,
    sent: false,
  };
}
