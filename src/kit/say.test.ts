/*
 * Checks that a sentence put into a status line is heard once each time it is said, wherever a
 * modal dialog is at that moment. A mutation observer plays the listener: it notes the text of
 * changed status lines that are visible and not covered by a dialog. Fake timers carry the tests
 * over the delay between placing a line and filling it.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { fill, html } from "./html";
import { createVoice } from "./say";

const say = createVoice();
const dialog = () => document.querySelector("dialog") as HTMLDialogElement;

let heard: string[] = [];
/** Reads like an assistive technology: what has changed in a line that no dialog covers. */
const listener = new MutationObserver((records) => {
  const open = document.querySelector("dialog:modal");
  for (const line of new Set(records.map(({ target }) => target as HTMLElement)))
    if (line.role === "status" && line.textContent && line.checkVisibility() && (!open || open.contains(line)))
      heard.push(line.textContent);
});

beforeEach(() => {
  vi.useFakeTimers();
  fill(document.body, html`<dialog><button>Закрыть</button></dialog>`);
  heard = [];
  listener.observe(document.body, { childList: true, subtree: true });
});
afterEach(() => {
  vi.useRealTimers();
});

test.each<[name: string, act: () => void]>([
  ["on the page", () => say("Готово")],
  [
    "in a dialog",
    () => {
      dialog().showModal();
      say("Готово");
    },
  ],
  [
    "while a dialog closes",
    () => {
      dialog().showModal();
      say("Готово");
      // The line still sits in the closed dialog when its timer fires, so `say` starts over on the
      // page.
      dialog().close();
    },
  ],
  [
    "while a dialog opens",
    () => {
      say("Готово");
      dialog().showModal();
    },
  ],
])("a sentence is heard once, %s, and again when it is said again", async (_, act) => {
  for (const times of [1, 2]) {
    act();
    // Long enough for two delays of 100 ms, which a moved line needs.
    await vi.advanceTimersByTimeAsync(1000);
    expect(heard).toEqual(Array(times).fill("Готово"));
    dialog().close();
  }
});

test("two voices are heard in the same moment, and a dialog repeats nothing", async () => {
  dialog().showModal();
  say("Готово");
  createVoice()("Найдено: 3");
  await vi.advanceTimersByTimeAsync(1000);
  expect(heard).toEqual(["Готово", "Найдено: 3"]);
  dialog().close();
  // The `close` event, which empties both lines, comes after `close()` has returned.
  await vi.waitFor(() => expect(dialog().textContent).toBe("Закрыть"));
});
