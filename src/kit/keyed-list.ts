import { elementOf, elementsOf, Markup } from "./html";

interface Drawn {
  id: string;
  /** Undefined: it tells nothing any more of what the row should show. */
  item: unknown;
  text: string;
}

/** What each row was drawn from. */
const drawn = new WeakMap<Element, Drawn>();

/** What the rows show has changed without their items: the next drawing goes through all of them. */
export function distrustRows(list: Element): void {
  for (const row of list.children) {
    const old = drawn.get(row);
    if (old) old.item = undefined;
  }
}

/** A part that somebody else has put into a row: it stays where it is, whatever the row becomes. */
const isGuest = (part: Node): boolean => part instanceof Element && part.hasAttribute("data-guest");

/**
 * Gives `row` what `fresh` has and the drawing before it had not. Parts that are the same in both drawings stay as they
 * are, with everything that came to them since: a photo, a progress, a playing sound.
 */
function takeOver(row: Element, before: Element, fresh: Element): void {
  for (const name of before.getAttributeNames()) if (!fresh.hasAttribute(name)) row.removeAttribute(name);
  for (const { name, value } of fresh.attributes) if (row.getAttribute(name) !== value) row.setAttribute(name, value);
  const parts = [...row.childNodes].filter((part) => !isGuest(part));
  const old = before.childNodes.length === parts.length ? [...before.childNodes] : parts;
  const wanted = [...fresh.childNodes];
  /** The part that `fresh` takes the place of: of its kind, with nothing added to it and not needed further down. */
  function replacedBy(part: Node, index: number): Element | null {
    const there = parts[index];
    const isFree = there instanceof Element && there.nodeName === part.nodeName && old[index]?.isEqualNode(there);
    return isFree && !wanted.some((other) => other.isEqualNode(there)) ? there : null;
  }
  let next = 0;
  for (const part of wanted) {
    const same = old.findIndex((node, index) => index >= next && node.isEqualNode(part));
    const there = same < 0 ? replacedBy(part, next) : null;
    if (there) {
      // whoever is just pressing a button in it, or stands on one, keeps it
      takeOver(there, there, part as Element);
      next += 1;
    } else if (same < 0) row.insertBefore(part, parts[next] ?? null);
    else {
      for (const gone of parts.slice(next, same)) gone.remove();
      next = same + 1;
    }
  }
  for (const gone of parts.slice(next)) gone.remove();
}

/** The values in markup: of attributes, and texts. */
const valuesIn = /(?<==")[^"]+|(?<=>)[^<]+/g;

/** Changes the values in a row that was drawn from `old` into those of `text`; false: they differ in more than that. */
function refill(row: Element, old: string, text: string): boolean {
  // what markup writes otherwise than the page holds it is left to the browser
  if (text.includes("&") || old.replace(valuesIn, "_") !== text.replace(valuesIn, "_")) return false;
  const before = old.match(valuesIn) ?? [];
  const after = text.match(valuesIn) ?? [];
  const holders: Node[] = [];
  const nodes = document.createTreeWalker(row, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT);
  for (let node: Node | null = row; node; node = nodes.nextNode())
    // others came to the row since
    for (const holder of node instanceof Element ? node.attributes : [node])
      if (holder.nodeValue === before[holders.length]) holders.push(holder);
  if (holders.length < before.length) return false;
  for (const [index, holder] of holders.entries())
    if (after[index] !== before[index]) holder.nodeValue = after[index] ?? "";
  return true;
}

/**
 * Gives the rows that stand there to the first `items`, whomever they were drawn for: what all rows have in common the
 * browser then need not make anew. `patchList` does the rest. Not for rows that somebody stands on or presses.
 */
export function reuseRows<Item>(
  list: Element,
  items: readonly Item[],
  key: (item: Item) => string,
  draw: (item: Item) => Markup,
): void {
  for (const [index, row] of [...list.children].slice(0, items.length).entries()) {
    const item = items[index] as Item;
    const { text } = draw(item);
    const old = drawn.get(row);
    if (old && old.text !== text && refill(row, old.text, text)) drawn.set(row, { id: key(item), item, text });
  }
}

/**
 * Makes the children of `list` follow `items`; answers whether anything changed. A row is touched only when its markup
 * changed, and then only in the parts that did; it is moved only when its neighbours changed. So scrolling place, focus,
 * selection and playing media survive. With `isSame` an unchanged item costs that comparison alone.
 */
export function patchList<Item>(
  list: Element,
  items: readonly Item[],
  attribute: string,
  key: (item: Item) => string,
  draw: (item: Item) => Markup,
  isSame: (drawn: Item, item: Item) => boolean = () => false,
): boolean {
  /** The row was drawn from such an item. */
  function holds(row: Element, item: Item | undefined): boolean {
    const old = drawn.get(row);
    return old?.item !== undefined && item !== undefined && old.id === key(item) && isSame(old.item as Item, item);
  }

  /** Follows a changed item; answers whether that is to be seen. */
  function update(row: Element, item: Item): boolean {
    if (holds(row, item)) return false;
    const old = drawn.get(row);
    const markup = draw(item);
    drawn.set(row, { id: key(item), item, text: markup.text });
    if (old?.text === markup.text) return false;
    takeOver(row, old ? elementOf(new Markup(old.text)) : row, elementOf(markup));
    return true;
  }

  // most often nothing or little changed: what is right at both ends stays out of it
  let start = 0;
  let next = list.firstElementChild;
  while (next && holds(next, items[start])) {
    next = next.nextElementSibling;
    start += 1;
  }
  let end = items.length;
  let after: Element | null = null;
  while (end > start && next !== after) {
    const row: Element | null = after ? after.previousElementSibling : list.lastElementChild;
    if (!row || !holds(row, items[end - 1])) break;
    after = row;
    end -= 1;
  }
  if (start === end && next === after) return false;

  const middle = items.slice(start, end);
  const wanted = new Set(middle.map(key));
  const rows = new Map<string, Element>();
  let changed = false;
  // what goes leaves first: the rows behind it then keep their places and need no move, which would stop their media
  for (let row = next; row && row !== after; ) {
    const following: Element | null = row.nextElementSibling;
    const id = drawn.get(row)?.id ?? row.getAttribute(attribute);
    if (id !== null && wanted.has(id) && !rows.has(id)) rows.set(id, row);
    else {
      if (row === next) next = following;
      row.remove();
      changed = true;
    }
    row = following;
  }

  for (const item of middle) {
    const row = rows.get(key(item));
    if (row && update(row, item)) changed = true;
  }
  const missing = middle
    .filter((item) => !rows.has(key(item)))
    .map((item) => ({ id: key(item), item, text: draw(item).text }));
  const fresh = missing.length > 0 ? elementsOf(new Markup(missing.map(({ text }) => text).join(""))) : [];
  for (const [index, row] of fresh.entries()) {
    const from = missing[index];
    if (!from) throw new Error("a row is more than one element");
    drawn.set(row, from);
    rows.set(from.id, row);
  }

  for (const item of middle) {
    const row = rows.get(key(item));
    if (!row) throw new Error("a row without an element");
    if (next && row === next.nextElementSibling) {
      // one row went further down: it leaves, so that not all others have to move up
      next.remove();
      next = row;
      changed = true;
    }
    if (row === next) next = row.nextElementSibling;
    else {
      list.insertBefore(row, next);
      changed = true;
    }
  }
  return changed;
}
