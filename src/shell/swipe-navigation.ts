/*
 * Turns a one-finger horizontal touch on the main element into a change of tab. The touch
 * listeners keep the beginning of the gesture in `start`; at its end they hand the measured
 * movement to `swipeDestination`, which decides without side effects, and pass its answer to
 * `route`. A successful swipe also sets `swallowUntil`, which the click listener reads.
 */
import type { App } from "../app/app";
import { unheard } from "../kit/faults";
import { phoneLayout } from "./phone-layout";

const swipedTabs = ["chats", "stories", "calls", "more"];

export interface Swipe {
  dx: number;
  dy: number;
  /** The duration of the touch, in ms. */
  elapsed: number;
  route: string;
  chatOpen: boolean;
  blocked?: boolean;
}

/** The tab to open after a swipe; null if the movement was too short, too slow or too steep. */
export function swipeDestination(
  { dx, dy, elapsed, route, chatOpen, blocked = false }: Swipe,
  tabs: readonly string[] = swipedTabs,
): string | null {
  if (blocked || chatOpen || elapsed > 700) return null;
  const distance = Math.abs(dx);
  // The movement must be at least 1.8 times as wide as it is high: with `dy` 50, `dx` has to reach
  // 90.
  if (distance < 70 || distance < 1.8 * Math.abs(dy)) return null;
  const place = tabs.indexOf(route);
  if (place < 0) return null;
  // A finger moving left goes to the next tab. Past either end the index finds nothing, and `??`
  // turns that into null.
  return tabs[place + (dx < 0 ? 1 : -1)] ?? null;
}

const ownGestures =
  "input,select,textarea,button,a,video,audio,canvas,[contenteditable],.message-form,.chat-filters,.chat-space,.map-area";

/** Opens the neighbouring tab after a swipe on a phone. */
export function openSection({ main, state, route, hasScreen }: Pick<App, "main" | "state" | "route" | "hasScreen">) {
  const tabs = swipedTabs.filter(hasScreen);
  let start: { x: number; y: number; at: number } | null = null;
  let swallowUntil = 0;

  main.addEventListener(
    "touchstart",
    (event) => {
      const touch = event.touches[0];
      const target = event.target instanceof Element ? event.target : null;
      // A chat row accepts swipes even where it is, or lies within, one of the excluded elements.
      const excluded = target?.closest(ownGestures) && !target.closest(".chat-row");
      start =
        event.touches.length === 1 && touch && !excluded
          ? { x: touch.clientX, y: touch.clientY, at: event.timeStamp }
          : null;
    },
    { passive: true },
  );
  main.addEventListener(
    "touchmove",
    (event) => {
      // A second finger ends the gesture for good; lifting it again does not restore `start`.
      if (event.touches.length !== 1) start = null;
    },
    { passive: true },
  );
  main.addEventListener("touchcancel", () => {
    start = null;
  });
  main.addEventListener(
    "touchend",
    (event) => {
      const from = start;
      const touch = event.changedTouches[0];
      // Cleared before the checks, so an early return leaves no old starting point behind.
      start = null;
      if (!from || !touch || !matchMedia(phoneLayout).matches) return;
      const swipe = {
        dx: touch.clientX - from.x,
        dy: touch.clientY - from.y,
        elapsed: event.timeStamp - from.at,
        route: state.route,
        chatOpen: state.chat !== null,
        blocked: document.querySelector("dialog[open]") !== null,
      };
      const next = swipeDestination(swipe, tabs);
      if (!next || next === state.route) return;
      // ignores the click that the browser may fire at the end of the swipe
      swallowUntil = performance.now() + 600;
      route(next).catch(unheard);
    },
    { passive: true },
  );
  // Listens in the capture phase, so the click is stopped before it reaches the elements inside
  // `main`.
  main.addEventListener(
    "click",
    (event) => {
      if (performance.now() > swallowUntil) return;
      event.preventDefault();
      event.stopPropagation();
    },
    { capture: true },
  );
  return {};
}
