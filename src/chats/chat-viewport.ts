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

/** Answers whether the place itself was found; otherwise the old scroll offset has to do. */
export function restoreChatViewport(element: Element, position: ChatViewport | null | undefined): boolean {
  if (!position) return false;
  if (position.atBottom) {
    element.scrollTop = element.scrollHeight;
    if (position.toEnd) element.scrollTop -= position.toEnd;
    return true;
  }
  for (const { id, offset } of position.anchors) {
    const row = element.querySelector(`[data-message-id="${CSS.escape(id)}"]`);
    if (!row || !Number.isFinite(offset)) continue;
    element.scrollTop += row.getBoundingClientRect().top - element.getBoundingClientRect().top - offset;
    return true;
  }
  element.scrollTop = Number.isFinite(position.top) ? Math.max(0, position.top) : 0;
  return false;
}

/** What was last in view stays there while `change` takes room from above the history, or gives it back. */
export function holdLowerEdge(element: Element, change: () => void): void {
  const edge = element.scrollTop + element.clientHeight;
  change();
  element.scrollTop = edge - element.clientHeight;
}
