import { serveByEar } from "../forms/by-ear";
import type { Placement } from "./placement-quote";

const part = <Kind extends HTMLElement = HTMLInputElement>(id: string) => document.getElementById(id) as Kind;

/** Tells an advertiser the price while he chooses. `lineOf` says what it is, or what is wrong with the wish. */
export function openCalculator(lineOf: (wish: Placement) => string): void {
  function showPrice(): void {
    const format = part("format").value;
    part("durationLabel").hidden = format !== "video";
    const line = lineOf({ format, days: Number(part("days").value), duration: Number(part("duration").value) });
    // as a new text it also answers a press that changes nothing
    part("result").replaceChildren(line);
  }

  const form = part<HTMLFormElement>("quote");
  // the line of the price says what is wrong with a field, not the browser
  form.noValidate = true;
  form.oninput = showPrice;
  form.onsubmit = (event) => {
    event.preventDefault();
    showPrice();
  };
  showPrice();
  serveByEar();
}
