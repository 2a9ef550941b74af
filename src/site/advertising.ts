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
    const total = (quote.totalKopecks / 100).toLocaleString("ru-RU");
    return `Итого: ${total} ₽ · ${quote.days} суток по ${quote.dailyKopecks / 100} ₽ за 24 часа`;
  } catch (error) {
    return messageOf(error);
  }
}

function draw(): void {
  const format = part("format").value;
  part("durationLabel").hidden = format !== "video";
  const line = lineOf(format);
  // it is read aloud: only when it says something new
  if (part("result").textContent !== line) part("result").textContent = line;
}

// what is wrong with a field stands in the place of the price
form.noValidate = true;
form.oninput = draw;
form.onsubmit = (event) => {
  event.preventDefault();
  draw();
};
draw();
