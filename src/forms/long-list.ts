import type { Markup } from "../kit/html";
import { patchList, reuseRows } from "../kit/keyed-list";
import type { Lifetime } from "../kit/lifetime";

export interface LongListOptions<Row> {
  /** The element for the rows. If it has the role "list", each row tells a screen reader its place among all rows. */
  list: HTMLElement;
  /** The element that scrolls the list, which has no scrolling of its own. */
  scroller: HTMLElement;
  /** In px, until the first row has been measured: larger type makes higher rows. */
  rowHeight: number;
  /** The attribute of a row that holds its key. */
  attribute: string;
  key: (row: Row) => string;
  draw: (row: Row) => Markup;
  /** The last row is near the view. */
  onEnd?: () => void;
  life: Lifetime;
}

interface PhonebookWindow<Row> {
  total: number;
  /** The rows to draw: from `start` up to `end`. */
  start: number;
  end: number;
  /** The height of what isn't drawn above and below them, in px. */
  top: number;
  bottom: number;
  rows: Row[];
}

/** The part of a long list of equally high rows that is worth drawing. */
export function phonebookWindow<Row>(
  results: readonly Row[],
  { scrollTop = 0, height = 600, rowHeight = 72, overscan = 5 } = {},
): PhonebookWindow<Row> {
  if (!Number.isFinite(rowHeight) || rowHeight <= 0) throw new Error("Неверная высота строки");
  const total = results.length;
  const first = Math.floor(Math.max(0, scrollTop) / rowHeight) - overscan;
  const start = Math.max(0, Math.min(total, first));
  const end = Math.min(total, start + Math.ceil(height / rowHeight) + 2 * overscan);
  return {
    total,
    start,
    end,
    top: start * rowHeight,
    bottom: (total - end) * rowHeight,
    rows: results.slice(start, end),
  };
}

/** How far the list has gone above the upper edge of what scrolls it. */
function scrollTopOf(list: Element, scroller: Element): number {
  // a hidden list has no position
  if (!list.checkVisibility()) return 0;
  return Math.max(0, scroller.getBoundingClientRect().top + scroller.clientTop - list.getBoundingClientRect().top);
}

/** Tells each row its place. That isn't in the markup, so a row that has only moved isn't drawn again. */
function tellPlaces(list: Element, { start, total }: { start: number; total: number }): void {
  for (const [index, row] of [...list.children].entries()) {
    const position = String(start + index + 1);
    const count = String(total);
    if (row.ariaPosInSet !== position) row.ariaPosInSet = position;
    if (row.ariaSetSize !== count) row.ariaSetSize = count;
  }
}

/** Shows a list of equally high rows. However many there are, only those near the view are in the page. */
export function mountLongList<Row>({
  list,
  scroller,
  attribute,
  key,
  draw,
  life,
  onEnd,
  ...options
}: LongListOptions<Row>) {
  let rows: readonly Row[] = [];
  let { rowHeight } = options;
  let isMeasured = false;
  let frame = 0;
  let pause: ReturnType<typeof setTimeout> | undefined;

  function drawRows(scrollTop: number): void {
    drawWindow(phonebookWindow(rows, { scrollTop, height: scroller.clientHeight, rowHeight }));
  }

  function drawWindow(shown: PhonebookWindow<Row>): void {
    const focused = list.contains(document.activeElement) ? (document.activeElement as HTMLElement) : null;
    const name = focused?.closest(`[${attribute}]`)?.getAttribute(attribute);
    patchList(list, shown.rows, attribute, key, draw);
    if (list.role === "list") tellPlaces(list, shown);
    list.style.paddingBlock = `${shown.top}px ${shown.bottom}px`;
    if (focused && document.activeElement !== focused) {
      if (focused.isConnected) focused.focus({ preventScroll: true });
      // the focused row is too far away for the page: the keyboard goes on from the list
      else if (rows.some((row) => key(row) === name)) list.focus({ preventScroll: true });
    }
    if (shown.start + shown.rows.length >= shown.total) onEnd?.();
  }

  function drawNearView(scrollTop = scrollTopOf(list, scroller)): void {
    if (life.ended) return;
    drawRows(scrollTop);
    // measuring makes the browser lay out the page at once: only when the height may have changed
    if (isMeasured) return;
    const height = list.firstElementChild?.getBoundingClientRect().height;
    isMeasured = height !== undefined && height > 0;
    if (!height || Math.abs(height - rowHeight) < 0.5) return;
    rowHeight = height;
    drawRows(scrollTop);
  }

  function schedule(): void {
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(() => drawNearView());
  }

  life.listen(scroller, "scroll", schedule, { passive: true });
  const size = new ResizeObserver(() => {
    isMeasured = false;
    schedule();
  });
  size.observe(scroller);
  life.own(() => {
    size.disconnect();
    cancelAnimationFrame(frame);
    clearTimeout(pause);
  });

  /** Draws only the rows in view, so that typing in a search stays fast; the others follow after a pause. */
  function drawFound(): void {
    const above = list.getBoundingClientRect().top - scroller.getBoundingClientRect().top;
    // the list may begin below a high head
    const height = Math.max(0, scroller.clientHeight - Math.max(0, above));
    const shown = phonebookWindow(rows, { height, rowHeight, overscan: 0 });
    // a row that has the focus or is being pressed must not become another person
    if (!list.matches(":focus-within, :active")) reuseRows(list, shown.rows, key, draw);
    drawWindow(shown);
    clearTimeout(pause);
    pause = setTimeout(schedule, 200);
  }

  /** Where the list has to stand so that the reader keeps his place. */
  function placeAfter(before: readonly Row[], position: number): number {
    const anchor = before[Math.floor(position / rowHeight)];
    const id = anchor && key(anchor);
    const index = rows.findIndex((row) => key(row) === id);
    if (index >= 0) return index * rowHeight + (position % rowHeight);
    return Math.min(position, Math.max(0, rows.length * rowHeight - scroller.clientHeight));
  }

  return {
    /** Other rows begin at their top; the same ones, read anew, stay where the reader is. */
    set(next: readonly Row[], { isOther = false } = {}): void {
      if (life.ended) return;
      const before = rows;
      const position = scrollTopOf(list, scroller);
      rows = next;
      const wanted = position > 0 && !isOther ? placeAfter(before, position) : 0;
      if (isOther && isMeasured) drawFound();
      else drawNearView(wanted);
      if (wanted !== position) scroller.scrollTop += wanted - position;
    },
  };
}
