import { elementOf, html } from "./html";

/** One line for all: a new one would be silent, because assistive technology hears only changes. */
let said: HTMLElement | undefined;
/** The line has to be on the page for a moment before its text comes. */
const settleMs = 100;
let waiting: ReturnType<typeof setTimeout> | undefined;

/** Says a sentence to those who don't see what has changed on the screen. */
export function say(text: string): void {
  said ??= elementOf(html`<p class="unseen" role="status"></p>`);
  const line = said;
  // below an open dialog nothing is heard
  const place = [...document.querySelectorAll("dialog:modal")].at(-1) ?? document.body;
  if (line.parentElement !== place) place.append(line);
  // the same words again would be no change
  line.textContent = "";
  clearTimeout(waiting);
  waiting = setTimeout(() => {
    line.textContent = text;
  }, settleMs);
}

/** Says how much a search has found. `isWhole` is false when there is more than was counted. */
export const sayFound = (count: number, isWhole = true): void =>
  say(count === 0 ? "Ничего не найдено" : `Найдено: ${count}${isWhole ? "" : " или больше"}`);
