import { distrustRows } from "../kit/keyed-list";

const lookMs = 60_000;

/**
 * The chat list and the open conversation stay on the screen for days, and write each time by the clock of this place.
 * Whoever travels with them gets all of their rows anew; the browser itself tells of no other time zone.
 */
export function followTimeZone(main: Element, redraw: () => void): void {
  const offset = () => new Date().getTimezoneOffset();
  let drawnAt = offset();

  function look(): void {
    if (document.hidden || offset() === drawnAt) return;
    drawnAt = offset();
    for (const list of main.querySelectorAll("#inboxList, #messages")) distrustRows(list);
    redraw();
  }
  document.addEventListener("visibilitychange", look);
  setInterval(look, lookMs);
}
