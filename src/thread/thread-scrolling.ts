import type { OpenThread } from "../chats/open-thread";
import { scrollToPlace } from "./chat-viewport";
import { historyOf } from "./shown-history";

const scrollKeys = new Set(["ArrowUp", "ArrowDown", "PageUp", "PageDown", "Home", "End", " "]);
const restMs = 180;

/** Saves the reading place whenever the user stops scrolling. */
export function watchScrolling(thread: OpenThread, onScroll: () => void): void {
  const { life } = thread;
  const history = historyOf(thread);
  const list = thread.part("messages");
  const passive = { passive: true };
  keepLowerEdge(thread, list);
  let pause: ReturnType<typeof setTimeout> | undefined;
  life.own(() => clearTimeout(pause));
  const onMove = () => {
    clearTimeout(pause);
    pause = setTimeout(() => history.session?.save(), restMs);
    onScroll();
  };
  life.listen(list, "scroll", onMove, passive);
  const gesture = () => history.session?.interact();
  life.listen(list, ["wheel", "touchstart", "pointerdown"], gesture, passive);
  life.listen(list, "keydown", (event) => scrollKeys.has(event.key) && gesture(), passive);
}

/**
 * Keeps the lowest message in view when the keyboard or a growing composer makes the history lower. Until the user does
 * something, the restored place counts, which is that of the top: parts of the screen are still coming, and each start
 * would move the place by their height.
 */
function keepLowerEdge({ life, pane }: OpenThread, list: HTMLElement): void {
  let edge = 0;
  let isAtEnd = false;
  let isUsed = false;
  const remember = () => {
    edge = list.scrollTop + list.clientHeight;
    isAtEnd = list.scrollHeight - edge < 2;
  };
  const restore = () => {
    // a new width changes the line breaks, and so the height of all messages above
    if (edge > 0 && isAtEnd) scrollToPlace(list, list.scrollHeight);
    else if (edge > 0 && isUsed) scrollToPlace(list, edge - list.clientHeight);
    remember();
  };
  const observer = new ResizeObserver(restore);
  observer.observe(list);
  life.own(() => observer.disconnect());
  life.listen(list, "scroll", remember, { passive: true });
  life.listen(pane, ["pointerdown", "keydown", "wheel"], () => (isUsed = true), { capture: true, passive: true });
  // the buttons of a waiting message appear with an animation, which makes the end grow
  life.listen(list, "animationend", () => {
    if (isAtEnd) list.scrollTop = list.scrollHeight;
  });
}
