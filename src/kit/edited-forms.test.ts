import { afterEach, beforeAll, expect, test } from "vitest";
import { page, userEvent } from "vitest/browser";
import { hasEditedForm, mayClose, watchEditedForms } from "./edited-forms";
import { elementOf, fill, html, type Markup } from "./html";

beforeAll(watchEditedForms);
afterEach(() => fill(document.body, html``));

const show = (markup: Markup) => document.body.appendChild(elementOf(markup));
const question = page.getByRole("dialog", { name: "Закрыть без сохранения?" });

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
  dialog.showModal();
  await userEvent.type(page.getByLabelText("Имя"), "Анна");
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
  ["on its way", html`<form data-sending><input></form>`, true],
  ["out of sight", html`<form hidden><input></form>`, true],
  ["none of these", html`<form><input></form>`, false],
])("a screen whose form is %s closes without a question: %s", async (_, form, isFree) => {
  const screen = show(html`<main>${form}</main>`);
  (screen.querySelector("input") as HTMLInputElement).value = "Анна";
  const answer = mayClose(screen);
  if (!isFree) await userEvent.click(page.getByRole("button", { name: "Вернуться" }));
  expect(await answer).toBe(isFree);
});
