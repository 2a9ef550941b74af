import { priceOf } from "../kit/money";
import { dailyKopecksOf } from "./advertising-quote";

export interface Placement {
  format: string;
  days: number;
  /** The length of a video in seconds. */
  duration: number;
}

/** The line below the calculator: what a placement in the common feed will cost, or what is wrong with the wish. */
export function quotePlacement({ format, days, duration }: Placement): string {
  if (!Number.isInteger(days) || days < 1 || days > 365) return "Укажите целое количество суток от 1 до 365.";
  if (format === "video" && !(duration > 0 && duration <= 60))
    return "Длительность видео должна быть больше 0 и не больше 60 секунд.";
  const price = dailyKopecksOf(format);
  return `Итого: ${priceOf(price * days)} · ${days} сут. × ${priceOf(price)}`;
}
