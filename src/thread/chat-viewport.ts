import type { ChatViewport, ReadingAnchor } from "./reading-position";

/** Finds out which messages are in view, and scrolls back to them later. */

const anchorLimit = 3;

export function captureChatViewport(element: Element, threshold = 90): ChatViewport {
  const top = element.scrollTop;
  const distance = Math.max(0, element.scrollHeight - element.clientHeight - top);
  const frame = element.getBoundingClientRect();
  const anchors: ReadingAnchor[] = [];
  const rows = [...element.querySelectorAll<HTMLElement>("[data-message-id]")];
  // a binary search finds the first row in view without measuring all rows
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

/** Scrolls unless the element is there already, because setting the same place would stop a smooth scroll. */
export function scrollToPlace(element: Element, top: number): void {
  const wanted = Math.min(top, element.scrollHeight - element.clientHeight);
  if (Math.abs(Math.max(0, wanted) - element.scrollTop) >= 1) element.scrollTop = top;
}

/** Returns whether the rows of the place were found. If not, this restores the old scroll offset. */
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

/** Keeps the lowest message in view while `change` shows or hides elements above the history. */
export function holdLowerEdge(element: Element, change: () => void): void {
  const edge = element.scrollTop + element.clientHeight;
  change();
  scrollToPlace(element, edge - element.clientHeight);
}
