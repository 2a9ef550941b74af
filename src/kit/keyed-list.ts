import { elementOf, elementsOf, Markup } from "./html";

interface Drawn {
  id: string;
  /** Undefined after `distrustRows`: the row must be drawn again, even for an equal item. */
  item: unknown;
  text: string;
}

/** The item and the markup that each row was last drawn from. */
const drawn = new WeakMap<Element, Drawn>();

/** Makes the next `patchList` draw all rows again. Needed when their markup depends on more than their items. */
export function distrustRows(list: Element): void {
  for (const row of list.children) {
    const old = drawn.get(row);
    if (old) old.item = undefined;
  }
}

/** Whether another module has inserted this part into a row. Such parts are never moved or removed. */
const isGuest = (part: Node): boolean => part instanceof Element && part.hasAttribute("data-guest");

/**
 * Changes `row` where the new drawing `fresh` differs from the last one, `before`. Equal parts are left alone, with
 * everything that was added to them since: a photo, a progress bar, a playing sound.
 */
function takeOver(row: Element, before: Element, fresh: Element): void {
  for (const name of before.getAttributeNames()) if (!fresh.hasAttribute(name)) row.removeAttribute(name);
  for (const { name, value } of fresh.attributes) if (row.getAttribute(name) !== value) row.setAttribute(name, value);
  const parts = [...row.childNodes].filter((part) => !isGuest(part));
  const old = before.childNodes.length === parts.length ? [...before.childNodes] : parts;
  const wanted = [...fresh.childNodes];
  /** The old part to change into the new one: of the same type, unchanged, and not needed further down. */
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
      // changes the part in place, so that a button in it keeps the focus and a press that has begun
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

/** Matches the attribute values and the texts in markup. */
const valuesIn = /(?<==")[^"]+|(?<=>)[^<]+/g;

/** Replaces only texts and attribute values. Returns false if `old` and `text` also differ in their elements. */
function refill(row: Element, old: string, text: string): boolean {
  // an escaped character differs between the markup and the page
  if (text.includes("&") || old.replace(valuesIn, "_") !== text.replace(valuesIn, "_")) return false;
  const before = old.match(valuesIn) ?? [];
  const after = text.match(valuesIn) ?? [];
  const holders: Node[] = [];
  const nodes = document.createTreeWalker(row, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT);
  for (let node: Node | null = row; node; node = nodes.nextNode())
    // skips attributes and texts that other modules have added
    for (const holder of node instanceof Element ? node.attributes : [node])
      if (holder.nodeValue === before[holders.length]) holders.push(holder);
  if (holders.length < before.length) return false;
  for (const [index, holder] of holders.entries())
    if (after[index] !== before[index]) holder.nodeValue = after[index] ?? "";
  return true;
}

/**
 * Reuses the existing rows for the first `items`, which is faster than creating elements. Call `patchList` afterwards.
 * Don't use it while the user may press a row: the press would reach another item.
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
 * Updates the children of `list` to show `items`, and returns whether anything changed. Only the changed parts of
 * changed rows are touched, and rows move only when their order changes. So the scroll position, the focus, the
 * selection and playing media survive. `isSame` saves drawing the markup of unchanged items.
 */
export function patchList<Item>(
  list: Element,
  items: readonly Item[],
  attribute: string,
  key: (item: Item) => string,
  draw: (item: Item) => Markup,
  isSame: (drawn: Item, item: Item) => boolean = () => false,
): boolean {
  /** Whether the row already shows this item. */
  function shows(row: Element, item: Item | undefined): boolean {
    const old = drawn.get(row);
    return old?.item !== undefined && item !== undefined && old.id === key(item) && isSame(old.item as Item, item);
  }

  /** Draws the row again if its item has changed. Returns whether its markup changed. */
  function updateRow(row: Element, item: Item): boolean {
    if (shows(row, item)) return false;
    const old = drawn.get(row);
    const markup = draw(item);
    drawn.set(row, { id: key(item), item, text: markup.text });
    if (old?.text === markup.text) return false;
    takeOver(row, old ? elementOf(new Markup(old.text)) : row, elementOf(markup));
    return true;
  }

  // usually little has changed: the rows that are right at both ends need no more work
  let start = 0;
  let next = list.firstElementChild;
  while (next && shows(next, items[start])) {
    next = next.nextElementSibling;
    start += 1;
  }
  let end = items.length;
  let after: Element | null = null;
  while (end > start && next !== after) {
    const row: Element | null = after ? after.previousElementSibling : list.lastElementChild;
    if (!row || !shows(row, items[end - 1])) break;
    after = row;
    end -= 1;
  }
  if (start === end && next === after) return false;

  const middle = items.slice(start, end);
  const wanted = new Set(middle.map(key));
  const rows = new Map<string, Element>();
  let changed = false;
  // removes old rows first, so that the rows after them needn't move: moving an element stops its media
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
    if (row && updateRow(row, item)) changed = true;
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
      // a row has moved down: taking it out is cheaper than moving all the others up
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
