/*
 * Fills in and submits the fortune box form in a real document, with a fixed clock and an emptied
 * storage before each test. Values are typed by setting a field and sending a bubbling event,
 * since the handlers sit on the form and not on its fields. Drawing again without clearing the
 * storage stands for opening the page another time, which is how the tests see what was saved.
 */
import { beforeEach, expect, test } from "vitest";
import { elementOf, html } from "../kit/html";
import { renderMagic } from "./magic-box";

const storageKey = "quilba.magic.last.v1";
/**
 * Month 4 is May. The date is built in local time, so the day read from it is 2024-05-17 in
 * whatever zone the tests run.
 */
const noon = new Date(2024, 4, 17, 12).getTime();
let root: HTMLElement;

beforeEach(() => {
  localStorage.clear();
  draw();
});

/**
 * Puts a new box in place of the old one and leaves the storage alone. The root must be in the
 * document, or its form would not submit and nothing in it would count as visible.
 */
function draw(now = () => noon): void {
  root?.remove();
  root = elementOf(html`<div></div>`);
  document.body.append(root);
  renderMagic(root, now);
}
const field = (name: string) => root.querySelector(`[name=${name}]`) as HTMLInputElement;
/**
 * The calendar has no name, and the period has date fields too, so it is found by its place beside
 * the birth date.
 */
const picker = () => root.querySelector(".date > [type=date]") as HTMLInputElement;
const press = (text: string) =>
  [...root.querySelectorAll("button")].find((button) => button.textContent === text)?.click();
const textOf = (selector: string) => root.querySelector(selector)?.textContent;
/**
 * An empty text means that no refusal is shown.
 */
const refusal = () => textOf("[data-at-field]") ?? "";
const saved = () => JSON.parse(localStorage.getItem(storageKey) ?? "null");

function type(values: Record<string, string>): void {
  for (const [name, value] of Object.entries(values)) {
    field(name).value = value;
    field(name).dispatchEvent(new Event("input", { bubbles: true }));
  }
}

const noDate = "Введите существующую дату в формате ДД.ММ.ГГГГ.";
const noPeriod = "Выберите начало и конец периода.";

// Today is 17.05.2024 by the fixed clock: that day is still accepted as a birth date and the next
// one is not. A period may begin and end on the same day, but not run backwards. "1.2.2000" is
// refused because day and month need two digits each.
test.each([
  [{ birth: "29.02.2000" }, ""],
  [{ birth: "01/01/2000" }, ""],
  [{ birth: "2000-01-01" }, ""],
  [{ birth: "14061991" }, ""],
  [{ birth: "17.05.2024" }, ""],
  [{ birth: "18.05.2024" }, "Укажите корректную дату рождения не в будущем."],
  [{ birth: "29.02.2001" }, noDate],
  [{ birth: "31.04.2020" }, noDate],
  [{ birth: "1.2.2000" }, noDate],
  [{ birth: "01.01.2000", period: "custom", from: "2024-06-01", to: "2024-06-01" }, ""],
  [{ birth: "01.01.2000", period: "custom", from: "2024-06-02", to: "2024-06-01" }, noPeriod],
  [{ birth: "01.01.2000", period: "custom", from: "2024-06-02" }, noPeriod],
])("%o: «%s»", (values, message) => {
  type(values);
  press("Открыть шкатулку");
  expect(refusal()).toBe(message);
  expect(root.querySelectorAll("#magicReading h2")).toHaveLength(message ? 0 : 7);
  // An accepted date is rewritten with dots before it is saved, so "14061991" ends as "14.06.1991"
  // both in the field and in the record.
  if (!message) expect(saved().birth).toBe(field("birth").value);
  if (!message) expect(field("birth").value).toMatch(/^\d\d\.\d\d\.\d{4}$/);
});

test("a mistake leaves the reading that is open, and the month is read whatever period is chosen", () => {
  type({ birth: "01.01.2000", period: "custom" });
  // This button asks for the month by itself, so the chosen period without dates is not looked at.
  // Submitting the form further down does use it, and is refused before the old reading is
  // replaced.
  press("Гороскоп на месяц");
  expect(textOf("#magicReading h2")).toBe("Игровой гороскоп на месяц");
  expect(textOf("#magicReading p")).toContain("Период: 2024-05.");
  press("Открыть шкатулку");
  expect(refusal()).toBe(noPeriod);
  expect(textOf("#magicReading h2")).toBe("Игровой гороскоп на месяц");
});

test("the next minute after local midnight has a reading of its own", () => {
  // One minute before local midnight. The box is given a function that reads this variable, so
  // moving it on later changes the day without another draw.
  let now = new Date(2024, 4, 17, 23, 59).getTime();
  draw(() => now);
  type({ birth: "01.01.2000" });
  const read = () => {
    press("Гороскоп на сегодня");
    return textOf("#magicReading");
  };
  const before = read();
  expect(before).toContain("2024-05-17");
  expect(read()).toBe(before);
  now += 60_000;
  expect(read()).toContain("2024-05-18");
});

test("a half-typed period that was given up doesn't stop the form", () => {
  type({ birth: "01.01.2000", period: "custom" });
  expect(field("from").checkVisibility()).toBe(true);
  type({ period: "today" });
  expect(field("from").checkVisibility()).toBe(false);
  // Hiding alone would leave the field in the form's validation; it is the disabled fieldset that
  // takes it out.
  expect(field("from").willValidate).toBe(false);
});

test("the box opens as it was left, the calendar follows the date, and forgetting is for good", () => {
  // The calendar writes the birth date in its dotted form, and after the redraw it is set again
  // from that text.
  picker().value = "1991-06-14";
  picker().dispatchEvent(new Event("change", { bubbles: true }));
  type({ question: " Ехать? ", period: "custom", from: "2024-06-01" });
  draw();
  // The question comes back with its spaces: it is trimmed for the reading only, not in the field
  // or the record.
  expect(names.map((name) => field(name).value)).toEqual(["14.06.1991", " Ехать? ", "custom", "2024-06-01", ""]);
  expect(picker().value).toBe("1991-06-14");
  expect(field("from").checkVisibility()).toBe(true);
  press("Гороскоп на сегодня");

  press("Забыть введённые данные");
  // a phone's field may report its change when it loses the focus, after the press
  field("question").dispatchEvent(new Event("change", { bubbles: true }));
  expect(localStorage.getItem(storageKey)).toBeNull();
  expect(names.map((name) => field(name).value)).toEqual(["", "", "today", "", ""]);
  expect([picker().value, textOf("#magicReading")]).toEqual(["", ""]);
});
/**
 * The order in which the tests above compare the values. They run after the whole module is
 * evaluated, so the constant may stand below them.
 */
const names = ["birth", "question", "period", "from", "to"];

// Broken JSON, values that hold no named fields, and fields of the wrong kind. "year" is a string
// but no option of the select, which leaves it empty until it is set to "today".
test.each(["{", "null", '["01.01.2000"]', '{"birth": 5, "period": "year"}'])("a saved %s is ignored", (record) => {
  localStorage.setItem(storageKey, record);
  draw();
  expect(names.map((name) => field(name).value)).toEqual(["", "", "today", "", ""]);
});
