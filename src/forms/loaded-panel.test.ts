/*
 * Runs `openLoadedPanel` with an answer that the test holds back, and checks what the dialog shows
 * while it waits, after a success or a failure, and when nobody waits any more. `open` starts the
 * loading and hands out both ends of its promise, so a test can look at the dialog, or close it,
 * before it settles the answer. The dialog and its modal are built anew for each test.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { fill, html } from "../kit/html";
import { createModal } from "../shell/modal";
import { openLoadedPanel } from "./loaded-panel";
import { openPanel } from "./panel";

let dialog: HTMLDialogElement;
let app: { modal: ReturnType<typeof createModal>; getOwner: () => string };
beforeEach(() => {
  fill(document.body, html`<dialog><div id="modalBody"></div></dialog>`);
  dialog = document.querySelector("dialog") as HTMLDialogElement;
  app = { modal: createModal(dialog, dialog.firstElementChild as HTMLElement), getOwner: () => "anna" };
});
// Closing a dialog that is closed already does nothing, so this also suits the tests that end
// without an open one.
afterEach(() => dialog.close());

/** Its answer comes when the test says so. */
function open(isThere = () => true) {
  // The empty functions only give the types. A promise runs its executor at once, so the real ends
  // are in place before `open` returns.
  let [resolve, reject] = [(_: string) => {}, (_: Error) => {}];
  const answer = new Promise<string>((...ends) => {
    [resolve, reject] = ends;
  });
  return { resolve, reject, opened: openLoadedPanel(app, { title: "Заявки", owner: "anna", isThere }, () => answer) };
}
const status = () => dialog.querySelector("[role=status]")?.textContent;

test("what stood in the dialog is replaced by what has been loaded, and goes on when that fails", async () => {
  const before = openPanel(app, { title: "Группа", owner: "anna", content: html`<input value="">` });
  const field = before.root.querySelector("input") as HTMLInputElement;
  field.value = "Соседи";
  const failing = open();
  expect(status()).toBe("Открываем…");
  failing.reject(new Error("Нет сети"));
  await expect(failing.opened).rejects.toThrow("Нет сети");
  // The earlier panel comes back as the same element with what was typed, not as a new drawing of
  // its markup.
  expect([before.isCurrent(), field.isConnected, field.value, status()]).toEqual([true, true, "Соседи", undefined]);

  const working = open();
  working.resolve("две заявки");
  expect(await working.opened).toMatchObject({ data: "две заявки" });
  expect([before.isCurrent(), dialog.querySelector("h2")?.textContent]).toEqual([false, "Заявки"]);
});

test("with nothing before it the dialog opens at once, and closes when nothing comes", async () => {
  const { opened, reject } = open();
  expect([dialog.open, status()]).toEqual([true, "Открываем…"]);
  reject(new Error("Нет сети"));
  await expect(opened).rejects.toThrow("Нет сети");
  expect(dialog.open).toBe(false);
});

test("who has closed the dialog meanwhile isn't called back to it", async () => {
  openPanel(app, { title: "Группа", owner: "anna" });
  const { opened, resolve } = open();
  dialog.close();
  resolve("две заявки");
  // Closing is no failure: the promise gives `null`, and the late answer doesn't open the dialog
  // again.
  expect([await opened, dialog.open]).toEqual([null, false]);
});

test.each(["resolve", "reject"] as const)("no empty dialog stays over another screen: %s", async (end) => {
  let isThere = true;
  // `isThere` is handed over as a function, so the change on the next line is seen when the answer
  // comes.
  const opening = open(() => isThere);
  isThere = false;
  // The cast lets one value fit both ends. Here even a rejected answer ends as `null` instead of
  // an error.
  opening[end](new Error("Нет сети") as Error & string);
  expect([await opening.opened, dialog.open]).toEqual([null, false]);
});
