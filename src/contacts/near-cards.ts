import { elementOf, html, type Markup } from "../kit/html";
import { patchList } from "../kit/keyed-list";
import type { Lifetime } from "../kit/lifetime";

export interface NearCardsOptions<Item> {
  root: HTMLElement;
  /** What scrolls the list: it has no scrolling of its own. */
  scroller: HTMLElement;
  /** The attribute that carries the key of a card. */
  attribute: string;
  key: (item: Item) => string;
  card: (item: Item) => Markup;
  life: Lifetime;
}

/** Whole rows of one, two, three and four columns. */
const blockSize = 24;

/**
 * A long list of cards of any height: only those near the view are in the page. They stand in blocks, and a block that is
 * far away is an empty place as high as it was.
 */
export function mountNearCards<Item>({ root, scroller, attribute, key, card, life }: NearCardsOptions<Item>) {
  const blocks: HTMLElement[] = [];
  const drawn = new Set<HTMLElement>();
  let items: readonly Item[] = [];

  function draw(block: HTMLElement): void {
    const start = blocks.indexOf(block) * blockSize;
    drawn.add(block);
    patchList(block, items.slice(start, start + blockSize), attribute, key, card);
    block.style.height = "";
  }

  function clear(block: HTMLElement, height: number): void {
    // who went on with the keyboard goes on from here
    if (!drawn.has(block) || block.contains(document.activeElement)) return;
    drawn.delete(block);
    block.style.height = `${height}px`;
    block.replaceChildren();
  }

  const sight = new IntersectionObserver(
    (entries) => {
      for (const { target, isIntersecting, boundingClientRect } of entries) {
        const block = target as HTMLElement;
        if (!isIntersecting) clear(block, boundingClientRect.height);
        else if (!drawn.has(block) && block.isConnected) draw(block);
      }
    },
    // a screen ahead in both directions
    { root: scroller, rootMargin: "100% 0px" },
  );
  life.own(() => sight.disconnect());

  function addBlock(height: number | null): void {
    const block = elementOf(html`<div class="cards"></div>`);
    if (height !== null) block.style.height = `${height}px`;
    blocks.push(block);
    root.append(block);
  }

  return {
    /** Cards that stay keep their place, their photos and the focus. */
    set(next: readonly Item[]): void {
      if (life.ended || next === items) return;
      items = next;
      const count = Math.ceil(items.length / blockSize);
      for (const block of blocks.splice(count)) {
        sight.unobserve(block);
        drawn.delete(block);
        block.remove();
      }
      for (const block of drawn) draw(block);
      if (blocks.length === count) return;
      const known = blocks.length;
      if (known === 0) {
        addBlock(null);
        draw(blocks[0] as HTMLElement);
      }
      // the others are as high as the first, until they have been seen
      const height = blocks[0]?.offsetHeight ?? 0;
      while (blocks.length < count) addBlock(height);
      for (const block of blocks.slice(known)) sight.observe(block);
    },
  };
}
