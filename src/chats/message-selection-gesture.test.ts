/*
 * Drives the gesture with a clock and timers of its own, so that holds of seconds take no real
 * time. The helpers send events to rows in the document, while `picked` and `clicks` record what
 * came through. `beforeEach` resets this shared state and binds; `end` must hold the current
 * binding, because `afterEach` calls it.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { fill, html } from "../kit/html";
import { partsOf } from "../kit/parts";
import { bindMessageSelectionGesture, type MessageGestureOptions } from "./message-selection-gesture";

let now: number;
let timers: { at: number; work: () => void }[];
let context: string;
let picked: string[];
let clicks: string[];
let end: () => void;

/**
 * Due timers leave the list before they run, so none runs twice and one scheduled by `work` isn't
 * lost. A timer set at 0 for 500 ms runs once `now` is exactly 500.
 */
function pass(ms: number): void {
  now += ms;
  const due = timers.filter(({ at }) => at <= now);
  timers = timers.filter(({ at }) => at > now);
  for (const { work } of due) work();
}

const find = partsOf(document);

/**
 * `clientY` stays 0, so `x` alone is the distance from a press at 0.
 */
function pointer(type: string, x = 0, { on = "#m1 p", pointerId = 1, button = 0 } = {}): void {
  find(on).dispatchEvent(new PointerEvent(type, { bubbles: true, clientX: x, clientY: 0, pointerId, button }));
}

/** Answers whether the browser's own menu stays away. */
function contextMenu(on = "#m1 p"): boolean {
  // `dispatchEvent` returns false once a handler has called `preventDefault`, which works only on
  // a cancelable event.
  return !find(on).dispatchEvent(new MouseEvent("contextmenu", { bubbles: true, cancelable: true, button: 2 }));
}

beforeEach(() => {
  fill(
    document.body,
    html`<div id="messages">
      <article id="m1" data-message-id="m1"><p>one</p><a href="#x">link</a></article>
      <article id="m2" data-message-id="m2"><p>two</p></article></div>
      <article id="m3" data-message-id="m3"><p>elsewhere</p></article>`,
  );
  now = 0;
  timers = [];
  picked = [];
  clicks = [];
  context = "anna, c1";
  for (const row of document.querySelectorAll("article")) row.onclick = () => clicks.push(row.id);
  end = bind();
});
afterEach(() => end());

/**
 * Without `rows` and `idName` the defaults of the gesture apply. The timer object is its own
 * handle: `cancel` finds it by identity.
 */
function bind(rows: Pick<MessageGestureOptions, "rows" | "idName"> = {}): () => void {
  return bindMessageSelectionGesture({
    ...rows,
    getContext: () => context,
    onSelect: (id) => void picked.push(id),
    schedule: (work, ms) => {
      const timer = { at: now + ms, work };
      timers.push(timer);
      return timer;
    },
    cancel: (timer) => {
      timers = timers.filter((one) => one !== timer);
    },
    clock: () => now,
  });
}

// Each disturbance comes at 499 ms, one before the hold is complete. The last two leave the timer
// running; it checks the context and the row when it fires.
for (const [name, disturb, count] of [
  ["a still finger", () => undefined, 1],
  ["a drift of 10 px", () => pointer("pointermove", 10), 1],
  ["a drift of 11 px", () => pointer("pointermove", 11), 0],
  ["a second finger", () => pointer("pointermove", 0, { pointerId: 2 }), 0],
  ["a release in time", () => pointer("pointerup"), 0],
  ["scrolling", () => find("#messages").dispatchEvent(new Event("scroll")), 0],
  ["another conversation on the screen", () => (context = "anna, c2"), 0],
  ["a row that has left", () => find("#m1").remove(), 0],
] as const) {
  test(`a hold with ${name} picks ${count}`, () => {
    pointer("pointerdown");
    pass(499);
    expect(picked).toEqual([]);
    disturb();
    pass(1);
    expect(picked).toHaveLength(count);
  });
}

test("a row that is a button itself is held like any other, and its release doesn't press it", () => {
  // Both bindings would listen on the same document, so the first one ends before the second
  // begins.
  end();
  fill(
    document.body,
    html`<button class="chat-row" data-chat="c1"><b>Мама</b></button><button class="chat-row">Ждёт</button>`,
  );
  end = bind({ rows: ".chat-row[data-chat]", idName: "chat" });
  const row = find("button");
  row.onclick = () => clicks.push("c1");
  // The button without `data-chat` doesn't match `rows` and picks nothing. For `b` the nearest
  // interactive element is the row itself, so the hold counts.
  for (const on of [".chat-row:not([data-chat])", "b"]) {
    pointer("pointerdown", 0, { on });
    pass(500);
  }
  find("b").click();
  expect(picked).toEqual(["c1"]);
  expect(clicks).toEqual([]);

  // a press that follows at once is a new one
  pointer("pointerdown", 0, { on: "b", button: 2 });
  // The clock still stands at the time of the pick, but the new press has set `until` to 0, so
  // this menu is no echo.
  expect(contextMenu("b")).toBe(true);
  expect(picked).toEqual(["c1", "c1"]);
});

test("what has a meaning of its own, and rows elsewhere, are left alone", () => {
  for (const options of [{ on: "#m1 a" }, { on: "#m3 p" }, { button: 2 }]) pointer("pointerdown", 0, options);
  pass(500);
  expect(contextMenu("#m1 a")).toBe(false);
  expect(picked).toEqual([]);
});

test("a long press picks once, although a context menu and a click come with it", () => {
  pointer("pointerdown");
  pass(500);
  expect(contextMenu()).toBe(true);
  find("#m1 p").click();
  find("#m2 p").click();
  expect(picked).toEqual(["m1"]);
  expect(clicks).toEqual(["m2"]);

  // The pick at 500 ignores echoes until 1300. The clock is now exactly 1300, which is outside
  // that time, so the click passes and the menu picks again.
  pass(800);
  find("#m1 p").click();
  expect(contextMenu()).toBe(true);
  expect(picked).toEqual(["m1", "m1"]);
  expect(clicks).toEqual(["m2", "m1"]);
});

test("a finger that rests for long and leaves over the opened menu presses nothing there", () => {
  const release = () => find("#m3 p").dispatchEvent(new MouseEvent("click", { bubbles: true, detail: 1 }));
  pointer("pointerdown");
  pass(500);
  pass(3000);
  // The time from the pick ran out at 1300, but lifting the finger at 3500 extends it to 4300. The
  // click at 3550 is therefore swallowed, even outside the rows.
  pointer("pointerup", 0, { on: "#m3 p" });
  pass(50);
  release();
  expect(clicks).toEqual([]);

  // a key, and the next press
  find("#m3 p").click();
  pointer("pointerdown", 0, { on: "#m3 p" });
  release();
  expect(clicks).toEqual(["m3", "m3"]);
});
