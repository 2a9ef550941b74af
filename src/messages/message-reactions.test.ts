/*
 * Checks the hold gesture on a page with two bubbles, with fake timers in place of real waiting.
 * `send` dispatches pointer events that bubble to the document, where the gesture listens;
 * `opened` and `clicked` collect what follows. The gesture is installed anew for each test and
 * ended after it.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { fill, html } from "../kit/html";
import { installMessageHold } from "./message-reactions";

const opened: string[] = [];
const clicked: string[] = [];
let end = () => {};

beforeEach(() => {
  vi.useFakeTimers();
  fill(
    document.body,
    html`<div id="messages"><p id="a" class="bubble"><b>да</b></p><p id="b" class="bubble">нет</p></div>`,
  );
  document.body.onclick = ({ target }) => clicked.push((target as Element).id);
  end = installMessageHold({ open: (row) => opened.push(row.id) });
});
afterEach(() => {
  end();
  vi.useRealTimers();
  document.body.onclick = null;
  opened.length = clicked.length = 0;
});

const send = (type: string, on: string, more: PointerEventInit = {}) =>
  document
    .querySelector(on)
    ?.dispatchEvent(new PointerEvent(type, { bubbles: true, cancelable: true, isPrimary: true, ...more }));

test("a long press opens its message once, and swallows no click", () => {
  // The press lands on the `<b>` inside the bubble, so the row has to be found among its
  // ancestors.
  send("pointerdown", "#a b");
  vi.advanceTimersByTime(499);
  expect(opened).toEqual([]);
  // Exactly 10 px is still within the tolerance, so the hold goes on.
  send("pointermove", "#a b", { clientX: 10 });
  vi.advanceTimersByTime(1);
  send("contextmenu", "#a b");
  send("click", "#a");
  expect([opened, clicked]).toEqual([["a"], ["a"]]);
  send("contextmenu", "#b");
  expect(opened).toEqual(["a", "b"]);
});

test("a swipe, a short press, a second finger and the other button open nothing", () => {
  const presses: [PointerEventInit, string?][] = [
    [{}, "pointermove"],
    [{}, "pointerup"],
    [{ isPrimary: false }],
    [{ button: 2 }],
  ];
  for (const [press, disturb] of presses) {
    send("pointerdown", "#a", press);
    // One pixel beyond the tolerance of 10. For `pointerup` the position makes no difference.
    if (disturb) send(disturb, "#a", { clientX: 11 });
    vi.advanceTimersByTime(500);
  }
  expect(opened).toEqual([]);
});
