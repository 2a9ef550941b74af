/** What an advertising placement costs. Whole kopecks; nothing is ordered or paid by it. */

const advertisingFormats = ["video", "text", "photo", "link", "voice"] as const;

export interface AdvertisingQuote {
  format: (typeof advertisingFormats)[number];
  /** Days of 24 hours. */
  days: number;
  dailyKopecks: number;
  totalKopecks: number;
  durationMs: number;
  paymentConnected: false;
}

export interface AdvertisingWish {
  format: string;
  days: number;
  /** The length of a video. */
  durationSeconds?: number;
}

/** The price of a placement in the common feed, for 24 hours. */
export const dailyKopecksOf = (format: string): number => (format === "video" ? 10_000 : 6_000);

/** Fails with a sentence for the advertiser. */
export function advertisingQuote({ format: wanted, days, durationSeconds = 0 }: AdvertisingWish): AdvertisingQuote {
  const format = advertisingFormats.find((known) => known === wanted);
  if (!format) throw new Error("Выберите формат рекламы");
  if (!Number.isSafeInteger(days) || days < 1) throw new Error("Укажите целое число суток от 1");
  if (format === "video" && !(durationSeconds > 0 && durationSeconds <= 60))
    throw new Error("Видео должно быть не длиннее 60 секунд");
  const dailyKopecks = dailyKopecksOf(format);
  const totalKopecks = dailyKopecks * days;
  const durationMs = days * 86_400_000;
  if (![totalKopecks, durationMs].every(Number.isSafeInteger)) throw new Error("Слишком большой срок");
  return { format, days, dailyKopecks, totalKopecks, durationMs, paymentConnected: false };
}
