import { elementOf, html } from "./html";

/** The line has to be in its place for a moment before its text comes. */
const settleMs = 100;

/** Below an open dialog nothing is heard. */
const findPlace = () => [...document.querySelectorAll("dialog:modal")].at(-1) ?? document.body;

/**
 * Returns a function that says a sentence to those who don't see what has changed on the screen. Each voice has a line of
 * its own: in one line, of two sentences in the same moment only the second would be heard.
 */
export function createVoice(): (text: string) => void {
  /** One for all sentences: a new line would be silent, because assistive technology hears only changes. */
  let line: HTMLElement | undefined;
  let waiting: ReturnType<typeof setTimeout> | undefined;
  const clear = () => line?.replaceChildren();

  return function say(text) {
    line ??= elementOf(html`<p class="unseen" role="status"></p>`);
    const own = line;
    // the same words again would be no change
    clear();
    const place = findPlace();
    if (own.parentElement !== place) {
      place.append(own);
      // opened again, the dialog would repeat its last words
      place.addEventListener("close", clear, { once: true });
    }
    clearTimeout(waiting);
    waiting = setTimeout(() => {
      // a dialog may have opened or closed in the same moment
      if (findPlace() === own.parentElement) own.textContent = text;
      else say(text);
    }, settleMs);
  };
}

export const say = createVoice();

/** Says how much a search has found. `isWhole` is false when there is more than was counted. */
export const sayFound = (count: number, isWhole = true): void =>
  say(count === 0 ? "Ничего не найдено" : `Найдено: ${count}${isWhole ? "" : " или больше"}`);
