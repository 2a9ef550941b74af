import { priceOf } from "../kit/money";
import { messageOf } from "../kit/records";
import { advertisingQuote } from "./advertising-quote";
import { openCalculator } from "./calculator";

/** The page that tells an advertiser the price while he chooses. */

openCalculator(({ format, days, duration }) => {
  try {
    const quote = advertisingQuote({ format, days, durationSeconds: duration });
    return `Итого: ${priceOf(quote.totalKopecks)} · ${quote.days} суток по ${priceOf(quote.dailyKopecks)} за 24 часа`;
  } catch (error) {
    return messageOf(error);
  }
});
