import type { Markup } from "../kit/html";
import { patchList, reuseRows } from "../kit/keyed-list";
import type { Lifetime } from "../kit/lifetime";
import { type PhonebookWindow, phonebookWindow } from "./phonebook-window";

export interface LongListOptions<Row> {
  /** Takes the rows. With the role "list" each of them says its place among all, also those that aren't in the page. */
  list: HTMLElement;
  /** What scrolls the list: it has no scrolling of its own. */
  scroller: HTMLElement;
  /** In px, as a first guess: larger type makes larger rows. */
  rowHeight: number;
  /** The attribute of a row that holds its key. */
  attribute: string;
  key: (row: Row) => string;
  draw: (row: Row) => Markup;
  life: Lifetime;
}

/** How far the list has gone above the upper edge of what scrolls it. */
function scrollTopOf(list: Element, scroller: Element): number {
  // one that isn't shown stands nowhere
  if (!list.checkVisibility()) return 0;
  return Math.max(0, scroller.getBoundingClientRect().top + scroller.clientTop - list.getBoundingClientRect().top);
}

/** Beside the markup of the rows: a row that only moved up isn't drawn again. */
function tellPlaces(list: Element, { start, total }: { start: number; total: number }): void {
  for (const [index, row] of [...list.children].entries()) {
    const position = String(start + index + 1);
    const count = String(total);
    if (row.ariaPosInSet !== position) row.ariaPosInSet = position;
    if (row.ariaSetSize !== count) row.ariaSetSize = count;
  }
}

/** Equally high rows, however many: only those near the view are in the page. */
export function mountLongList<Row>({ list, scroller, attribute, key, draw, life, ...options }: LongListOptions<Row>) {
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
    patchList(list, shown.rows, attribute, key, draw);
    if (list.role === "list") tellPlaces(list, shown);
    list.style.paddingBlock = `${shown.top}px ${shown.bottom}px`;
    // who went on with the keyboard goes on from here
    if (focused && document.activeElement !== focused)
      (focused.isConnected ? focused : list).focus({ preventScroll: true });
  }

  function follow(scrollTop = scrollTopOf(list, scroller)): void {
    if (life.ended) return;
    drawRows(scrollTop);
    // the browser would have to lay everything out at once
    if (isMeasured) return;
    const height = list.firstElementChild?.getBoundingClientRect().height;
    isMeasured = height !== undefined && height > 0;
    if (!height || Math.abs(height - rowHeight) < 0.5) return;
    rowHeight = height;
    drawRows(scrollTop);
  }

  function schedule(): void {
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(() => follow());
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

  /** Whoever is typing waits only for what he sees: the rows beyond come when he pauses. */
  function drawFound(): void {
    const above = list.getBoundingClientRect().top - scroller.getBoundingClientRect().top;
    // something high may stand above it
    const height = Math.max(0, scroller.clientHeight - Math.max(0, above));
    const shown = phonebookWindow(rows, { height, rowHeight, overscan: 0 });
    // who stands on a row or presses it means the person in it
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
      else follow(wanted);
      if (wanted !== position) scroller.scrollTop += wanted - position;
    },
  };
}
