import type { Markup } from "../kit/html";
import { patchList } from "../kit/keyed-list";
import type { Lifetime } from "../kit/lifetime";

export interface NearCardsOptions<Item> {
  root: HTMLElement;
  /** The element that scrolls the list, which has no scrolling of its own: a part of the page, or its root. */
  scroller: HTMLElement;
  /** The attribute that carries the key of a card. */
  attribute: string;
  key: (item: Item) => string;
  /** The class of the blocks that the cards stand in. */
  blockName?: string;
  /** `tbody` for the rows of a table. */
  blockTag?: "div" | "tbody";
  card: (item: Item) => Markup;
  /** The last card is near the view. */
  onEnd?: () => void;
  life: Lifetime;
}

/** A block fills whole rows in one, two, three and four columns. */
const blockSize = 12;

/**
 * A long list of cards of any height: only those near the view are in the page. They stand in blocks; two empty places
 * are as high as all the others, by what has been seen of them.
 */
export function mountNearCards<Item>({
  root,
  scroller,
  attribute,
  key,
  card,
  life,
  blockName = "cards",
  blockTag = "div",
  onEnd,
}: NearCardsOptions<Item>) {
  const [above, below] = [document.createElement(blockTag), document.createElement(blockTag)];
  root.tabIndex = -1;
  root.replaceChildren(above, below);
  /** The blocks in the page, by their place. */
  const blocks = new Map<number, HTMLElement>();
  let heights: number[] = [];
  let usual = 0;
  let width = scroller.clientWidth;
  let items: readonly Item[] = [];
  let frame = 0;
  let pause: ReturnType<typeof setTimeout> | undefined;
  const isPage = scroller === document.documentElement;

  const heightOf = (place: number) => heights[place] ?? usual;

  function remove(place: number): void {
    const block = blocks.get(place);
    // the focused card is too far away for the page: the keyboard goes on from the list
    if (place * blockSize < items.length && block?.contains(document.activeElement))
      root.focus({ preventScroll: true });
    block?.remove();
    blocks.delete(place);
  }

  function drawBlock(place: number, size = blockSize): void {
    let block = blocks.get(place);
    if (!block) {
      block = document.createElement(blockTag);
      block.className = blockName;
      const next = [...blocks.keys()].filter((other) => other > place);
      root.insertBefore(block, blocks.get(Math.min(...next)) ?? below);
      blocks.set(place, block);
    }
    patchList(block, items.slice(place * blockSize, place * blockSize + size), attribute, key, card);
  }

  function measure(): void {
    for (const [place, block] of blocks) {
      heights[place] = block.offsetHeight;
      usual ||= block.offsetHeight;
    }
  }

  function drawNearView(): void {
    // a list that isn't shown has no heights
    if (life.ended || !root.checkVisibility()) return;
    measure();
    const count = Math.ceil(items.length / blockSize);
    const view = isPage ? { top: 0, height: innerHeight } : scroller.getBoundingClientRect();
    // half a screen ahead in both directions
    const from = view.top - root.getBoundingClientRect().top - view.height / 2;
    let [start, top] = [0, 0];
    while (start < count - 1 && top + heightOf(start) < from) top += heightOf(start++);
    let [end, bottom] = [start, top];
    while (end < count && bottom < from + 2 * view.height) bottom += heightOf(end++);
    let rest = 0;
    for (let place = end; place < count; place += 1) rest += heightOf(place);
    for (const place of [...blocks.keys()]) if (place < start || place >= end) remove(place);
    for (let place = start; place < end; place += 1) if (!blocks.has(place)) drawBlock(place);
    above.style.height = `${top}px`;
    below.style.height = `${rest}px`;
    if (end === count) onEnd?.();
  }

  function schedule(): void {
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(drawNearView);
  }

  life.listen(isPage ? document : scroller, "scroll", schedule, { passive: true });
  // a fold above the list moves it without any scrolling
  life.listen(scroller, "toggle", schedule, { capture: true });
  const size = new ResizeObserver(() => {
    // another width may mean another number of columns, and blocks of another height
    if (width !== scroller.clientWidth) [heights, usual] = [[], 0];
    width = scroller.clientWidth;
    schedule();
  });
  size.observe(scroller);
  life.own(() => {
    size.disconnect();
    cancelAnimationFrame(frame);
    clearTimeout(pause);
  });

  /** Draws only the first cards, so that typing in a search stays fast; the others follow after a pause. */
  function drawFound(): void {
    const inView = Math.ceil((blockSize * scroller.clientHeight) / (usual || scroller.clientHeight)) + 1;
    if (scroller.scrollTop > 0) scroller.scrollTop = 0;
    for (const place of [...blocks.keys()]) if (place > 0) remove(place);
    heights = [];
    above.style.height = "0";
    drawBlock(0, Math.min(inView, blockSize));
    clearTimeout(pause);
    pause = setTimeout(() => {
      drawBlock(0);
      drawNearView();
    }, 200);
  }

  return {
    /** Cards that stay keep their place, photos and focus. With `isOther`, as after a search, the list begins at its top. */
    set(next: readonly Item[], { isOther = false } = {}): void {
      if (life.ended) return;
      if (isOther) {
        items = next;
        drawFound();
        return;
      }
      if (next !== items) {
        items = next;
        for (const place of [...blocks.keys()]) if (place * blockSize < items.length) drawBlock(place);
        if (blocks.size === 0 && items.length > 0) drawBlock(0);
      }
      drawNearView();
    },

    /** Goes to a card, however far away it is. */
    reveal(item: Item): void {
      const index = items.indexOf(item);
      if (index < 0) return;
      let top = root.getBoundingClientRect().top - (isPage ? 0 : scroller.getBoundingClientRect().top);
      for (let place = 0; place < Math.floor(index / blockSize); place += 1) top += heightOf(place);
      scroller.scrollTop += top;
      drawNearView();
      root.querySelector(`[${attribute}="${CSS.escape(key(item))}"]`)?.scrollIntoView({ block: "center" });
    },
  };
}
