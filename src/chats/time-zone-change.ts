import { distrustRows } from "../kit/keyed-list";

const lookMs = 60_000;

/**
 * Redraws the chat list and the open conversation when the time zone changes, because both can stay on the screen for
 * days and show local times. Browsers have no event for that, so this looks every minute.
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
