import { priceOf } from "../kit/money";
import { messageOf } from "../kit/records";
import { advertisingQuote } from "./advertising-quote";

/** The page that tells an advertiser the price while he chooses. */

const part = <Kind extends HTMLElement = HTMLInputElement>(id: string) => document.getElementById(id) as Kind;
const form = part<HTMLFormElement>("quote");

function lineOf(format: string): string {
  try {
    const quote = advertisingQuote({
      format,
      days: Number(part("days").value),
      durationSeconds: Number(part("duration").value),
    });
    return `Итого: ${priceOf(quote.totalKopecks)} · ${quote.days} суток по ${priceOf(quote.dailyKopecks)} за 24 часа`;
  } catch (error) {
    return messageOf(error);
  }
}

function showPrice(): void {
  const format = part("format").value;
  part("durationLabel").hidden = format !== "video";
  const line = lineOf(format);
  // a screen reader reads every change aloud, so the text changes only when the price does
  if (part("result").textContent !== line) part("result").textContent = line;
}

// the line of the price says what is wrong with a field, not the browser
form.noValidate = true;
form.oninput = showPrice;
form.onsubmit = (event) => {
  event.preventDefault();
  showPrice();
};
showPrice();
