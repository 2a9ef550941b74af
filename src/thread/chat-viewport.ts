import type { ChatViewport, ReadingAnchor } from "./reading-position";

/** Geometry of the history element: which rows are in view, and how to bring them back there. */

const anchorLimit = 3;

export function captureChatViewport(element: Element, threshold = 90): ChatViewport {
  const top = element.scrollTop;
  const distance = Math.max(0, element.scrollHeight - element.clientHeight - top);
  const frame = element.getBoundingClientRect();
  const anchors: ReadingAnchor[] = [];
  const rows = [...element.querySelectorAll<HTMLElement>("[data-message-id]")];
  // rows follow one another downwards: halving finds the first one in view without measuring all
  let first = 0;
  for (let end = rows.length; first < end; ) {
    const middle = (first + end) >> 1;
    if ((rows[middle]?.getBoundingClientRect().bottom ?? 0) <= frame.top) first = middle + 1;
    else end = middle;
  }
  for (const row of rows.slice(first)) {
    const box = row.getBoundingClientRect();
    if (box.height <= 0 || box.bottom <= frame.top) continue;
    if (box.top >= frame.bottom) break;
    anchors.push({ id: row.dataset.messageId ?? "", offset: box.top - frame.top });
    if (anchors.length === anchorLimit) break;
  }
  return { top, atBottom: distance < threshold, toEnd: distance, anchors };
}

/** Where it stands already it is left alone: to set the same place again would end a smooth scroll that has just begun. */
export function scrollToPlace(element: Element, top: number): void {
  const wanted = Math.min(top, element.scrollHeight - element.clientHeight);
  if (Math.abs(Math.max(0, wanted) - element.scrollTop) >= 1) element.scrollTop = top;
}

/** Answers whether the place itself was found; otherwise the old scroll offset has to do. */
export function restoreChatViewport(element: Element, position: ChatViewport | null | undefined): boolean {
  if (!position) return false;
  if (position.atBottom) {
    scrollToPlace(element, element.scrollHeight - element.clientHeight - (position.toEnd ?? 0));
    return true;
  }
  for (const { id, offset } of position.anchors) {
    const row = element.querySelector(`[data-message-id="${CSS.escape(id)}"]`);
    if (!row || !Number.isFinite(offset)) continue;
    const moved = row.getBoundingClientRect().top - element.getBoundingClientRect().top - offset;
    scrollToPlace(element, element.scrollTop + moved);
    return true;
  }
  scrollToPlace(element, Number.isFinite(position.top) ? position.top : 0);
  return false;
}

/** What was last in view stays there while `change` takes room from above the history, or gives it back. */
export function holdLowerEdge(element: Element, change: () => void): void {
  const edge = element.scrollTop + element.clientHeight;
  change();
  scrollToPlace(element, edge - element.clientHeight);
}
