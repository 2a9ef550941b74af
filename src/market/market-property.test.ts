/*
 * Checks which housing texts are refused for turning people away by origin, and that names of
 * places, streets and things pass.
 */
import { expect, test } from "vitest";
import { type HousingText, housingTextIssue } from "./market-property";

const flat = (text: Partial<HousingText>) => housingTextIssue({ category: "Недвижимость", ...text });

// Some of these also try the clean-up of the text: repeated blanks, capitals, a dash, "ё", and an
// invisible character in the middle of a word.
test.each([
  "Сдаю квартиру только славянам",
  "сдам русским",
  "СДАМ   Квартиру — татарам",
  "без иностранцев",
  "Жильё строго для граждан. Исключительно людям славянской внешности",
  "для лиц славянской внешности",
  "Сдам рус\u200bским",
  "Кавказцев не заселяем",
  "не сдаём жильё иностранцам",
])("%s: refused wherever it stands", (text) => {
  // Each field is tried alone, then the same text in another category, where the rule doesn't
  // apply.
  for (const field of ["title", "body", "promotion_text"] as const) expect(flat({ [field]: text })).toMatch(/^Уберите/);
  expect(housingTextIssue({ category: "Товары", body: text })).toBe("");
});

test.each([
  "Квартира без животных",
  "Сдаю дом. Татарстан, Лаишево",
  "Сдам квартиру, Украинская улица 5",
  "Сдаётся дом\nТатарстан",
  "Русская печь, баня, не звонить после 22",
])("%s: nobody is turned away", (text) => {
  expect(flat({ title: "Сдам", body: text })).toBe("");
});

test("a phrase ends with its field", () => {
  expect(flat({ title: "Сдам дом", body: "Татарстан, Лаишево" })).toBe("");
});
