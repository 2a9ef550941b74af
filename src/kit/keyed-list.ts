import { elementOf, type Markup } from "./html";

const drawn = new WeakMap<Element, string>();

/**
 * Makes the children of `list` follow `items`. A row is replaced only when its markup changed and moved only when its
 * neighbours changed: scrolling place, selection and playing media of all other rows survive.
 */
export function patchList<Item>(
  list: Element,
  items: readonly Item[],
  attribute: string,
  key: (item: Item) => string,
  draw: (item: Item) => Markup,
): void {
  const rows = new Map<string, Element>();
  for (const row of list.children) rows.set(row.getAttribute(attribute) ?? "", row);
  let next = list.firstElementChild;
  for (const item of items) {
    const id = key(item);
    const markup = draw(item);
    let row = rows.get(id);
    rows.delete(id);
    if (!row || drawn.get(row) !== markup.text) {
      const fresh = elementOf(markup);
      drawn.set(fresh, markup.text);
      if (row) {
        if (row === next) next = fresh;
        row.replaceWith(fresh);
      }
      row = fresh;
    }
    if (row === next) next = row.nextElementSibling;
    else list.insertBefore(row, next);
  }
  for (const row of rows.values()) row.remove();
}
