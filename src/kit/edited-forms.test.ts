/*
 * Draws forms into the page of a real browser and checks when closing them asks first. The tests
 * change live values of fields while the defaults stay as drawn, and that difference is what
 * counts as an edit. They then close by Escape, `dismiss` or `mayClose` and find each question by
 * its title. The last group plays a form on its way to the server, where the outcome depends on
 * when the answer comes.
 */
import { afterEach, beforeAll, describe, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { dismiss } from "./dialogs";
import { hasEditedForm, mayClose, watchEditedForms } from "./edited-forms";
import { elementOf, fill, html, type Markup } from "./html";

// Once for all tests: each call adds another set of listeners, and one Escape would then be
// handled several times.
beforeAll(watchEditedForms);
afterEach(() => fill(document.body, html``));

const show = (markup: Markup) => document.body.appendChild(elementOf(markup));
const question = page.getByRole("dialog", { name: "Закрыть без сохранения?" });

// A select without a `selected` option is drawn with index 0, so picking "2" edits it; in the last
// row the drawn index is 1, and picking "1" does. The parser drops the line break right after
// `<textarea>`.
test.each([
  ["a text", html`<input value="Казань">`, (field: HTMLInputElement) => (field.value = "Пермь")],
  ["a long text", html`<textarea>\nКазань</textarea>`, (field: HTMLInputElement) => (field.value = "Пермь")],
  ["a box", html`<input type="checkbox" checked>`, (field: HTMLInputElement) => (field.checked = false)],
  [
    "a choice without a first answer",
    html`<select><option>1</option><option>2</option></select>`,
    (field: HTMLInputElement) => (field.value = "2"),
  ],
  [
    "a choice with one",
    html`<select><option>1</option><option selected>2</option></select>`,
    (field: HTMLInputElement) => (field.value = "1"),
  ],
])("%s is edited while it differs from what was drawn", (_, field, edit) => {
  const form = show(html`<form>${field}</form>`) as HTMLFormElement;
  expect(hasEditedForm(document)).toBe(false);
  edit(form.elements[0] as HTMLInputElement);
  expect(hasEditedForm(document)).toBe(true);
  form.reset();
  expect(hasEditedForm(document)).toBe(false);
});

test("a dialog with an edited form asks at each Escape, and closes when the user agrees", async () => {
  const dialog = show(html`<dialog><form><input aria-label="Имя"></form></dialog>`) as HTMLDialogElement;
  // A closed dialog isn't rendered, and its form would be skipped as hidden.
  dialog.showModal();
  await userEvent.type(page.getByLabelText("Имя"), "Анна");
  // In each round the first Escape brings up the question and the second declines it; neither may
  // slip through to the dialog.
  for (let time = 0; time < 3; time++) {
    await userEvent.keyboard("{Escape}");
    await expect.element(question).toBeVisible();
    await userEvent.keyboard("{Escape}");
    await expect.element(question).not.toBeInTheDocument();
    expect(dialog.open).toBe(true);
  }
  expect(document.activeElement).toBe(dialog.querySelector("input"));
  await userEvent.keyboard("{Escape}");
  await userEvent.click(page.getByRole("button", { name: "Закрыть" }));
  expect(dialog.open).toBe(false);
});

test.each([
  ["kept as a draft", html`<form data-draft><input></form>`, true],
  ["a search", html`<form role="search"><input></form>`, true],
  ["out of sight", html`<form hidden><input></form>`, true],
  ["none of these", html`<form><input></form>`, false],
])("a screen whose form is %s closes without a question: %s", async (_, form, isFree) => {
  const screen = show(html`<main>${form}</main>`);
  (screen.querySelector("input") as HTMLInputElement).value = "Анна";
  // Not awaited yet: in the last case the promise settles after the click below, and waiting here
  // would hang.
  const answer = mayClose(screen);
  if (!isFree) await userEvent.click(page.getByRole("button", { name: "Вернуться" }));
  expect(await answer).toBe(isFree);
});

const waiting = page.getByRole("dialog", { name: "Закрыть, не дожидаясь ответа?" });

describe("a form without a draft is closed while it is being sent", () => {
  /** A dialog with a form that is on its way, and the two ends of that. */
  function send(markup = html`<form data-sending><input></form>`) {
    const dialog = show(html`<dialog><h2>Имя</h2>${markup}</dialog>`) as HTMLDialogElement;
    const form = dialog.querySelector("form") as HTMLFormElement;
    const field = form.querySelector("input") as HTMLInputElement;
    dialog.showModal();
    field.value = "Анна";
    // Both ends make the field editable again. After a failure the text still differs from its
    // default and can be lost.
    const answer = () => {
      delete form.dataset.sending;
      field.disabled = false;
    };
    return {
      dialog,
      fail: answer,
      save() {
        // The sent text becomes the default, as if the form were drawn with it, so nothing is left
        // to lose.
        field.defaultValue = field.value;
        answer();
      },
    };
  }

  test("whoever doesn't wait closes it", async () => {
    const { dialog } = send();
    dismiss(dialog);
    // The question comes after `mayClose` has waited about 600 ms for an answer, and the click
    // waits for the button.
    await userEvent.click(waiting.getByRole("button", { name: "Закрыть" }));
    await expect.poll(() => dialog.open).toBe(false);
  });

  test.each([
    ["says that it is being sent", html`<form data-sending><input></form>`],
    ["has disabled its fields meanwhile", html`<form><input disabled></form>`],
  ])("whoever waits keeps a form that %s, and its text after a failure", async (_, markup) => {
    const { dialog, fail } = send(markup);
    dismiss(dialog);
    const questions = () => document.querySelectorAll(".question").length;
    await userEvent.click(waiting.getByRole("button", { name: "Подождать" }));
    await expect.poll(questions).toBe(0);
    dismiss(dialog);
    await expect.element(waiting).toBeVisible();
    // The form is no longer on its way, so this question goes by itself, but the unsaved text
    // keeps the dialog open. The next attempt gets the other question.
    fail();
    await expect.poll(questions).toBe(0);
    expect(dialog.open).toBe(true);
    dismiss(dialog);
    await expect.element(question).toBeVisible();
  });

  test("the question goes with the answer, and so does the dialog once all is saved", async () => {
    const { dialog, save } = send();
    dismiss(dialog);
    await expect.element(waiting).toBeVisible();
    save();
    await expect.poll(() => dialog.open).toBe(false);
    await expect.element(waiting).not.toBeInTheDocument();
  });

  test("nobody is asked when the answer comes at once, and what it puts there is closed, too", async () => {
    const asked = vi.spyOn(HTMLDialogElement.prototype, "showModal");
    const { dialog, save } = send();
    // `send` has opened the dialog with `showModal` itself, which mustn't count as a question.
    asked.mockClear();
    dismiss(dialog);
    save();
    fill(dialog, html`<h2>Меню</h2>`);
    await expect.poll(() => dialog.open).toBe(false);
    expect(asked).not.toHaveBeenCalled();
    asked.mockRestore();
  });
});
