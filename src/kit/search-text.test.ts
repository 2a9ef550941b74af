/*
 * Runs queries against whole texts, from the order of words and the forms of letters to numbers
 * that must stay together.
 */
import { expect, test } from "vitest";
import { createTextSearch, foldText } from "./search-text";

test.each([
  ["Артём Ковалёв", "ковалев артем", true],
  ["Артем Ковалев", "  КОВАЛЁВ\u00a0 артём ", true],
  // "ё" and "й" as two signs each, as some phones write them
  ["Федор Зайцев", "Фёдор Зайцев".normalize("NFD"), true],
  ["Артём Ковалёв", "артём белов", false],
  ["Артём Ковалёв", " ", true],
  ["Веб дизайн", "веб-дизайн", true],
  ["Громов, Илья", "илья громов,", true],
  ["Дом 12, звонить после 30 мая", "12 30", false],
  ["в 12 30 у вокзала", "12 30", true],
  ["скидка 100%", "%", true],
])("in «%s» «%s»: %s", (text, query, isFound) => {
  // Only the text is folded here, because the search folds its query itself.
  expect(createTextSearch(query)(foldText(text))).toBe(isFound);
});
