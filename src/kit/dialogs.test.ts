/*
 * Presses buttons in real dialogs to check which clicks get through, what a question is described
 * by and which answer it gives. Clicks are made by hand where their place in a double click
 * matters. The button below the dialogs is shared and leaves the page after each test.
 */
import { afterEach, expect, test } from "vitest";
import { ask, openDialog, wordsOf } from "./dialogs";
import { elementOf, html } from "./html";

const below = elementOf(html`<button type="button">Ниже</button>`);
afterEach(() => below.remove());

/**
 * `detail` is the click count: 1 for a first click, 2 for the second half of a double click.
 */
function press(button: Element | null, detail: number): void {
  button?.dispatchEvent(new MouseEvent("click", { detail, bubbles: true, cancelable: true }));
}

test("a double click that opens or closes a dialog presses nothing of what lies there then", () => {
  let presses = 0;
  document.body.append(below);
  below.onclick = () => {
    presses += 1;
  };
  press(below, 1);
  const dialog = openDialog(html`<dialog><button type="button" data-close>Закрыть</button></dialog>`);
  const close = dialog.querySelector("button");
  // The first half was pressed with no dialog open, so this half is dropped and the dialog stays.
  // The next press counts as a first click and closes it, after which the second half on the
  // button below is dropped in turn.
  press(close, 2);
  expect(dialog.open).toBe(true);
  press(close, 1);
  expect(dialog.open).toBe(false);
  press(below, 2);
  expect(presses).toBe(1);
  press(below, 1);
  // No dialog opened or closed between these two presses, so both count: 1 + 2 = 3.
  press(below, 2);
  expect(presses).toBe(3);
});

const readDescription = () =>
  document
    .querySelector(".question")
    ?.getAttribute("aria-describedby")
    ?.split(" ")
    .flatMap((id) => document.getElementById(id)?.textContent ?? []);

test("a question is described by its text, also by the one that comes later", async () => {
  let tell = (_: string) => {};
  const text = new Promise<string>((resolve) => {
    tell = resolve;
  });
  const finding = { waiting: "Считаем…", text };
  const answer = ask({ title: "Удалить группу?", text: "Поход в Карелию", yes: "Удалить", finding });
  expect(readDescription()).toEqual(["Поход в Карелию", "Считаем…"]);
  tell("12 сообщений");
  // The text is put in by a promise callback, so the page has to be polled for it. The same
  // callback enables the button, without which the click below would do nothing.
  await expect.poll(readDescription).toEqual(["Поход в Карелию", "12 сообщений"]);
  document.querySelector<HTMLElement>("[value=yes]")?.click();
  expect(await answer).toBe(true);
});

// The phrase with its space has 14 characters, so nine of them make 126, enough to cut 120 from.
// The day stands after the cut and is lost in the long case.
test.for([
  ["Купить краску", "Купить краску · 12 мая"],
  ["Купить краску ".repeat(20), `${"Купить краску ".repeat(9).slice(0, 120)}…`],
])("a question says first what it is about, in the words of the row: %s", async ([body, subject]) => {
  // The line break around the body is trimmed away, and the id "missing" belongs to no element, so
  // it adds neither a word nor a separator.
  const note = elementOf(html`<article><p id="body">
    ${body}</p><small id="day">12 мая</small><button aria-describedby="body day missing">Удалить</button></article>`);
  document.body.append(note);
  const about = wordsOf(note.querySelector("button") as Element);
  const answer = ask({ title: "Удалить заметку?", about, text: "Вернуть её нельзя.", yes: "Удалить" });
  expect(readDescription()).toEqual([subject, "Вернуть её нельзя."]);
  // The button that declines has an empty value, and anything but "yes" resolves to false.
  document.querySelector<HTMLElement>(".question [value='']")?.click();
  expect(await answer).toBe(false);
  note.remove();
});
