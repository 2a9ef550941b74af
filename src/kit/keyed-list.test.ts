/*
 * Runs `patchList` and `reuseRows` on a detached list whose rows have one-letter ids. The helper
 * `patch` always passes the same key, drawing and comparison, while `draw` records each id it is
 * asked for. So a test can check the resulting order, the identity of the elements and the drawing
 * that was spared.
 */
import { beforeEach, expect, test } from "vitest";
import { html, type Markup } from "./html";
import { patchList, reuseRows } from "./keyed-list";

interface Row {
  id: string;
  text: string;
}

let list: HTMLElement;
let draws: string[];

beforeEach(() => {
  list = document.createElement("div");
  draws = [];
});

/**
 * One row per character, with its id as text: "abc" gives three rows, and the same letter always
 * counts as the same item.
 */
const rows = (ids: string): Row[] => [...ids].map((id) => ({ id, text: id }));

function draw({ id, text }: Row): Markup {
  draws.push(id);
  return html`<p data-row="${id}"><b>name</b><i>${text}<button></button></i></p>`;
}

function patch(items: Row[]): boolean {
  return patchList(
    list,
    items,
    "data-row",
    (row) => row.id,
    draw,
    (one, other) => one.text === other.text,
  );
}

const shown = () => [...list.children].map((row) => row.getAttribute("data-row")).join("");

for (const [before, after] of [
  ["", "abc"],
  ["abcde", "eabcd"],
  ["abcde", "bcdea"],
  ["abcde", "edcba"],
  ["abcde", "axcye"],
  ["abcde", "c"],
  ["abcde", ""],
  ["abcdef", "badcfe"],
] as const) {
  test(`"${before}" becomes "${after}" and keeps its rows`, () => {
    patch(rows(before));
    // Holds the elements themselves, since equal markup in a new element would lose its focus or
    // media.
    const elements = new Map([...list.children].map((row) => [row.getAttribute("data-row"), row]));
    draws = [];
    expect(patch(rows(after))).toBe(true);
    expect(shown()).toBe(after);
    for (const row of list.children) {
      const old = elements.get(row.getAttribute("data-row"));
      if (old) expect(row).toBe(old);
    }
    // Only ids that were not there before are drawn: "abcde" to "axcye" draws x and y. Sorted,
    // because the order of drawing doesn't matter.
    expect(draws.sort().join("")).toBe(
      [...after]
        .filter((id) => !before.includes(id))
        .sort()
        .join(""),
    );
    // Equal items a second time must report no change, also for an empty list.
    expect(patch(rows(after))).toBe(false);
  });
}

test("one row that goes up or down moves alone", async () => {
  patch(rows("abcdefgh"));
  // First h goes to the front, then back to the end. On the way back `patchList` takes h out once
  // a is found right behind it, instead of moving seven rows up.
  for (const order of ["habcdefg", "abcdefgh"]) {
    const moved = new Set<Node>();
    const observer = new MutationObserver(() => undefined);
    observer.observe(list, { childList: true });
    patch(rows(order));
    // `takeRecords` empties the queue at once, so the test needn't wait for the callback.
    for (const { addedNodes } of observer.takeRecords()) for (const node of addedNodes) moved.add(node);
    observer.disconnect();
    expect([...moved].map((row) => (row as Element).getAttribute("data-row"))).toEqual(["h"]);
  }
});

test("a changed row keeps what came to its unchanged parts", () => {
  patch(rows("ab"));
  const name = list.querySelector("b");
  // Stands for something added after drawing. The comparison is between the old and the new
  // markup, so this `b` still counts as unchanged.
  name?.append(document.createElement("img"));
  const button = list.querySelector("button");
  expect(patch([{ id: "a", text: "new" }, ...rows("b")])).toBe(true);
  expect(list.querySelector("b")).toBe(name);
  expect(name?.querySelector("img")).not.toBeNull();
  expect(list.querySelector("i")?.textContent).toBe("new");
  // somebody may stand on it, or be pressing it
  expect(list.querySelector("button")).toBe(button);
});

// Only the first text can be filled into the old row. The second is escaped with "&" in markup,
// and an empty text leaves no text node to match, so both get a new row.
test.each([
  ["another text", "x", true],
  ["a text that markup writes otherwise", 'x & "y"', false],
  ["other markup", "", false],
])("a row given to another item is right: %s", (_, text, isKept) => {
  patch(rows("ab"));
  const [row] = list.children;
  // An attribute that isn't in the markup must not be mistaken for one of its values.
  row?.setAttribute("aria-posinset", "1");
  const items = [{ id: "c", text }, ...rows("b")];
  reuseRows(list, items, ({ id }) => id, draw);
  patch(items);
  expect(list.children[0] === row).toBe(isKept);
  expect([...list.children].map((child) => child.textContent)).toEqual([`name${text}`, "nameb"]);
  expect(shown()).toBe("cb");
  expect(patch(items)).toBe(false);
});

test("whoever emptied the list meanwhile finds it complete again", () => {
  patch(rows("abc"));
  // The `hr` has neither a remembered item nor a `data-row`, so it is removed and all three rows
  // are drawn anew.
  list.replaceChildren(document.createElement("hr"));
  patch(rows("abc"));
  expect(shown()).toBe("abc");
});
