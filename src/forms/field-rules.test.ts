/*
 * Submits small forms that break one rule or two and reads the lines that appear at their fields.
 * `open` puts a form into the page and `told` collects its error lines in document order. The
 * table checks the wording for each kind of field; the last test follows one form through several
 * presses, with its focus, ARIA attributes and clean-up.
 */
import { afterEach, expect, test } from "vitest";
import { elementOf, html, type Markup } from "../kit/html";
import { tellFieldRules } from "./field-rules";

// Called once, before any form exists, so the rules have to reach forms that are added later.
tellFieldRules();

let form: HTMLFormElement;

function open(content: Markup): void {
  form = elementOf(html`<form>${content}</form>`) as HTMLFormElement;
  // A valid form does get submitted, and that would leave the test page.
  form.onsubmit = (event) => event.preventDefault();
  document.body.append(form);
}
const told = () => [...form.querySelectorAll("[data-at-field]")].map(({ textContent }) => textContent);

afterEach(() => form.remove());

test.each([
  [html`<label>Имя<input required></label>`, "Заполните поле «Имя»."],
  [html`<textarea required aria-label="Задача"></textarea>`, "Заполните поле «Задача»."],
  [html`<label>Услуга<select required><option value=""></option></select></label>`, "Выберите «Услуга»."],
  [html`<label><input type="checkbox" required><span>Мне есть 18 лет</span></label>`, "Отметьте «Мне есть 18 лет»."],
  [
    html`<fieldset><legend>Оцените от 1 до 5</legend><label><input type="radio" name="a" required>1 ★</label></fieldset>`,
    "Оцените от 1 до 5.",
  ],
  [html`<label>Цена<input type="number" min="0.01" value="0"></label>`, "Цена: нужно число не меньше 0,01."],
  [
    html`<label>Доля, %<input type="number" min="0" max="100" value="101"></label>`,
    "Доля, %: нужно число от 0 до 100.",
  ],
  [html`<label>Цена<input type="number" min="0" step="1" value="1.5"></label>`, "Цена: нужно целое число."],
  [html`<label>ИНН<input pattern="\\d{10}" title="10 цифр" value="7"></label>`, "10 цифр"],
  [html`<label>Почта<input type="email" value="anna"></label>`, "Проверьте поле «Почта»."],
])("what is wrong is said in our own words: %#", (field, reason) => {
  open(field);
  // Unlike `submit()`, this runs the browser's validation first, as a press on a button does.
  form.requestSubmit();
  expect(told()).toEqual([reason]);
});

test("the first wrong field is unfolded, has the focus, and speaks once however often one presses", () => {
  open(
    html`<details><summary>Ещё</summary><input name="one" aria-describedby="hint" required></details><input name="two" required>`,
  );
  const [one, two] = form.querySelectorAll("input");
  const isSaid = () => form.querySelector("[role=alert]") !== null;
  const describedBy = () => one?.getAttribute("aria-describedby");
  form.requestSubmit();
  // the focus has read the line with the field
  expect([isSaid(), one?.ariaInvalid, describedBy()]).toEqual([
    false,
    "true",
    `${form.querySelector("[data-at-field]")?.id} hint`,
  ]);
  // The focus is already in the field now, so moving it there again would read nothing out: this
  // time the line has to come as an alert.
  form.requestSubmit();
  expect(told()).toHaveLength(1);
  expect([document.activeElement, one?.checkVisibility(), isSaid()]).toEqual([one, true, true]);
  // A value set by script fires no input event, so the old line stays until the next press.
  Object.assign(one ?? {}, { value: "1" });
  form.requestSubmit();
  expect(told()).toHaveLength(1);
  expect(document.activeElement).toBe(two);
  expect([one?.ariaInvalid, describedBy(), two?.ariaInvalid]).toEqual([null, "hint", "true"]);
  Object.assign(two ?? {}, { value: "2" });
  form.requestSubmit();
  expect(told()).toEqual([]);
});
