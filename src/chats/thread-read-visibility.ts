/** Finds the messages that the user can really see: only those are reported to the server as read. */

export interface ThreadSight {
  documentObject?: Document;
  /** The history element. */
  element: Element | null;
  searching: boolean;
}

export interface SeenPart {
  width: number;
  height: number;
}

export function canAcknowledgeThread({ documentObject = document, element, searching }: ThreadSight): boolean {
  return (
    !searching &&
    !documentObject.hidden &&
    documentObject.hasFocus() &&
    element?.isConnected === true &&
    documentObject.querySelector("dialog[open]") === null &&
    element.getClientRects().length > 0
  );
}

/**
 * The ids of the wanted rows in view, in their order. A row that a bar, a menu or a toast covers doesn't count.
 * `isEnough` decides whether the visible part of a row is large enough.
 */
export function seenRows(
  sight: ThreadSight,
  isWanted: (id: string) => boolean,
  isEnough: (part: SeenPart, row: SeenPart) => boolean = () => true,
): string[] {
  const { documentObject = document, element } = sight;
  const view = documentObject.defaultView;
  if (!element || !view || !canAcknowledgeThread(sight)) return [];
  const frame = element.getBoundingClientRect();
  const area = {
    left: Math.max(0, frame.left),
    top: Math.max(0, frame.top),
    right: Math.min(view.innerWidth, frame.right),
    bottom: Math.min(view.innerHeight, frame.bottom),
  };
  const seen: string[] = [];
  for (const row of element.querySelectorAll<HTMLElement>("[data-message-id]")) {
    const id = row.dataset.messageId ?? "";
    if (!isWanted(id)) continue;
    const box = row.getBoundingClientRect();
    if (box.top >= area.bottom) break;
    const left = Math.max(area.left, box.left);
    const top = Math.max(area.top, box.top);
    const part = { width: Math.min(area.right, box.right) - left, height: Math.min(area.bottom, box.bottom) - top };
    if (part.width <= 0 || part.height <= 0 || !isEnough(part, box)) continue;
    const hit = documentObject.elementFromPoint(left + part.width / 2, top + part.height / 2);
    if (row.contains(hit)) seen.push(id);
  }
  return seen;
}
