/*
 * Drives the versions dialog through its visible buttons against the draft store, and checks the
 * DOM together with what the callbacks pushed into `notices`, `restored` and `counts`. Each test
 * starts from a fresh target that holds a current text and one copy. The options of `open` read
 * the module variables, so a test can change `target` before it opens the dialog, or `revision`
 * while the dialog is open, to play a user who goes on typing.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { createTextDraftStore, saveDraft, type TextDraftView } from "./draft-store";
import { openDraftVersions } from "./draft-versions-dialog";
import { activateOfflineOwner } from "./offline-store";

const owner = "anna";
const scope = "chat";
let target = "";
let revision = "main";
let notices: string[] = [];
let restored: TextDraftView[] = [];
let counts: number[] = [];

const open = () =>
  openDraftVersions({
    owner,
    scope,
    target,
    isCurrent: () => true,
    getRevision: () => revision,
    onRestore: (draft) => restored.push(draft),
    onCopiesChanged: (count) => counts.push(count),
    notice: (text) => notices.push(text),
  });

async function openDialog(): Promise<HTMLDialogElement> {
  const dialog = await open();
  if (!dialog) throw new Error("no dialog");
  return dialog;
}

/** One text in the field, and one more that another window kept. */
beforeEach(async () => {
  target = crypto.randomUUID();
  revision = "main";
  [notices, restored, counts] = [[], [], []];
  await activateOfflineOwner(owner, undefined, true);
  await saveDraft(owner, scope, target, "Первая строка\nвторая <b>строка</b>", revision);
  // This store has not read the draft, so its text doesn't follow from "main" and lands beside it
  // as a copy. A rejection of that save is swallowed, because the tests need only the stored copy.
  const otherWindow = createTextDraftStore();
  await otherWindow.save(owner, scope, target, "", "copy").catch(() => undefined);
});
afterEach(() => document.querySelector("dialog")?.close());

/**
 * The index counts buttons with the same text in document order: among those that use a version, 0
 * is the current text and 1 the first copy. A missing button is passed over silently and shows
 * only in a later expectation.
 */
const press = (dialog: HTMLElement, text: string, index = 0) => {
  const found = [...dialog.querySelectorAll("button")].filter((button) => button.textContent === text);
  found.at(index)?.click();
};
const isClosed = (dialog: HTMLElement) => expect.poll(() => dialog.isConnected).toBe(false);

test("shows every text as it was typed", async () => {
  const dialog = await openDialog();
  const titles = [...dialog.querySelectorAll("h3")].map((title) => title.textContent);
  const texts = [...dialog.querySelectorAll<HTMLElement>(".draft-text")].map((text) => text.textContent);
  expect(titles).toEqual(["Текущий сохранённый текст", "Отдельная версия 1"]);
  expect(texts).toEqual(["Первая строка\nвторая <b>строка</b>", "Пустой текст"]);
  expect(dialog.querySelectorAll("[data-discard]")).toHaveLength(1);
  press(dialog, "Закрыть");
  expect(dialog.isConnected).toBe(false);
});

test("the chosen version becomes the current text; a second press starts nothing", async () => {
  const dialog = await openDialog();
  press(dialog, "Использовать эту версию", 1);
  // The first press has set the busy flag and disabled the buttons before it returns, so this one
  // reaches no store call.
  press(dialog, "Использовать эту версию", 0);
  await isClosed(dialog);
  expect(restored).toHaveLength(1);
  expect(restored[0]?.body).toBe("");
  expect(restored[0]?.conflicts[0]?.revision).toBe("main");
});

test("a copy is deleted by the second press", async () => {
  const dialog = await openDialog();
  press(dialog, "Удалить эту копию");
  expect(dialog.querySelector("[role=status]")?.textContent).toMatch(/^Будет удалена только эта отдельная версия/);
  expect(counts).toEqual([]);
  press(dialog, "Подтвердить удаление копии");
  await isClosed(dialog);
  expect([counts, notices]).toEqual([[0], ["Отдельная копия удалена"]]);
});

test("a newer text from another window is told, and the dialog stays", async () => {
  const dialog = await openDialog();
  const otherWindow = createTextDraftStore();
  await otherWindow.read(owner, scope, target);
  await otherWindow.save(owner, scope, target, "новее", "newer");
  // `revision` is still "main", so the dialog counts as valid, but the store now holds "newer" and
  // refuses the expected "main".
  press(dialog, "Использовать эту версию", 1);
  await expect
    .poll(() => dialog.querySelector("[role=status]")?.textContent)
    .toBe("Черновик изменился. Откройте сохранённые версии заново.");
  expect(dialog.querySelectorAll("button:disabled")).toHaveLength(0);
});

test("typing behind the dialog closes it, and a late answer does nothing", async () => {
  const dialog = await openDialog();
  press(dialog, "Использовать эту версию", 1);
  // The new revision must be in place before the event, since the listener compares it right away.
  revision = "typed";
  document.dispatchEvent(new InputEvent("input"));
  expect(dialog.isConnected).toBe(false);
  // the restore itself goes through
  await expect.poll(async () => (await createTextDraftStore().read(owner, scope, target))?.body).toBe("");
  expect(restored).toEqual([]);
});

test("without a draft there is a word instead of a dialog", async () => {
  target = "empty";
  expect(await open()).toBe(undefined);
  expect(notices).toEqual(["Сохранённых версий пока нет"]);
});
