import { elementOf, html, type Markup } from "../kit/html";
import { createLifetime, type Lifetime } from "../kit/lifetime";
import { mountNearCards } from "./near-cards";

/**
 * A salon has thousands of clients, and as many visits in a month. Of a long table only the rows near the view are in the
 * page; a short one is plain markup. The table stays when the page is drawn anew, so that nobody loses his place in it.
 */

interface Rows<Item> {
  heads: Markup;
  items: readonly Item[];
  /** A whole `<tr>`. */
  row: (item: Item) => Markup;
  /** Where the table opens, if that isn't its beginning: its row names it in `data-row`. */
  start?: Item;
}

interface ShownTable {
  table: HTMLElement;
  set: (rows: Rows<{ id: string }>) => void;
  life: Lifetime;
}

const longest = 150;

/** The rows of long tables whose markup was made since the page was last drawn. */
const waiting = new Map<string, Rows<{ id: string }>>();

/** `name` is unique on the page. */
export function tableOf<Item extends { id: string }>(name: string, { heads, items, row, start }: Rows<Item>): Markup {
  if (items.length <= longest)
    return html`<div><table class="records ${name}">${heads}<tbody>${items.map(row)}</tbody></table></div>`;
  waiting.set(name, { heads, items, row: row as Rows<{ id: string }>["row"], start });
  return html`<div data-table="${name}"></div>`;
}

function mountTable(place: HTMLElement, name: string, first: Rows<{ id: string }>): ShownTable {
  const life = createLifetime();
  const table = elementOf(html`<table class="records ${name}"></table>`);
  place.replaceChildren(table);
  let { row } = first;
  const rows = mountNearCards<{ id: string }>({
    root: table,
    scroller: place.closest("main") ?? document.documentElement,
    life,
    attribute: "data-row",
    key: ({ id }) => id,
    card: (item) => row(item),
    blockTag: "tbody",
    blockName: "",
  });
  const head = elementOf(first.heads);
  table.prepend(head);
  rows.set(first.items);
  // the columns keep their widths when other rows come
  const cells = [...head.querySelectorAll("th")];
  const widths = cells.map(({ offsetWidth }) => offsetWidth / table.offsetWidth);
  for (const [index, cell] of cells.entries()) cell.style.width = `${(widths[index] ?? 0) * 100}%`;
  table.style.tableLayout = "fixed";
  if (first.start) rows.reveal(first.start);
  return {
    table,
    life,
    set(next) {
      row = next.row;
      rows.set(next.items);
    },
  };
}

export function createLongTables(content: HTMLElement) {
  const shown = new Map<string, ShownTable>();
  const places = () => [...content.querySelectorAll<HTMLElement>("[data-table]")];

  return {
    /** Call it when the new body stands in the page. */
    follow(): void {
      const names = places().map((place) => [place, place.dataset.table ?? ""] as const);
      for (const [name, { life }] of shown) {
        if (names.some(([, one]) => one === name)) continue;
        life.end();
        shown.delete(name);
      }
      for (const [place, name] of names) {
        const rows = waiting.get(name);
        const known = shown.get(name);
        if (known && !place.contains(known.table)) place.replaceChildren(known.table);
        if (known && rows) known.set(rows);
        else if (rows) shown.set(name, mountTable(place, name, rows));
      }
      waiting.clear();
    },
  };
}
