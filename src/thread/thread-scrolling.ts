import type { OpenThread } from "../chats/open-thread";
import { scrollToPlace } from "./chat-viewport";
import { historyOf } from "./shown-history";

const scrollKeys = new Set(["ArrowUp", "ArrowDown", "PageUp", "PageDown", "Home", "End", " "]);
const restMs = 180;

/** Follows the hand over the history: where it stops is the place to come back to. */
export function watchScrolling(thread: OpenThread, onScroll: () => void): void {
  const { life } = thread;
  const history = historyOf(thread);
  const list = thread.part("messages");
  const passive = { passive: true };
  keepLowerEdge(thread, list);
  let pause: ReturnType<typeof setTimeout> | undefined;
  life.own(() => clearTimeout(pause));
  const follow = () => {
    clearTimeout(pause);
    pause = setTimeout(() => history.session?.save(), restMs);
    onScroll();
  };
  life.listen(list, "scroll", follow, passive);
  const gesture = () => history.session?.interact();
  life.listen(list, ["wheel", "touchstart", "pointerdown"], gesture, passive);
  life.listen(list, "keydown", (event) => scrollKeys.has(event.key) && gesture(), passive);
}

/** Keyboard and composer take their room from above: what was last in view stays last in view. */
function keepLowerEdge({ life }: OpenThread, list: HTMLElement): void {
  let edge = 0;
  let isAtEnd = false;
  const remember = () => {
    edge = list.scrollTop + list.clientHeight;
    isAtEnd = list.scrollHeight - edge < 2;
  };
  const restore = () => {
    // another width also makes other lines, and another height of all that stands above
    if (edge > 0) scrollToPlace(list, isAtEnd ? list.scrollHeight : edge - list.clientHeight);
    remember();
  };
  const observer = new ResizeObserver(restore);
  observer.observe(list);
  life.own(() => observer.disconnect());
  life.listen(list, "scroll", remember, { passive: true });
  // the buttons of a waiting message unfold below the end
  life.listen(list, "animationend", () => {
    if (isAtEnd) list.scrollTop = list.scrollHeight;
  });
}
