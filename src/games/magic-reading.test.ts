/*
 * Pins the readings to known results, so that a change to the hash, the seed text or the order of
 * a list shows up as a failure. The symbols are checked first as drawn, then the finished
 * paragraphs that are built from them.
 */
import { expect, test } from "vitest";
import { drawSymbols, readMagic } from "./magic-reading";

test.each([
  ["2000-01-01", "2024-05-17", "", "Отшельник", "ᚠ Феху", "Сад", 4],
  // letters count as 16-bit units, and what lies beyond them by its first half only
  ["1991-06-14", "2025-12", "Переезжать ли весной к морю?", "Звезда", "ᛗ Манназ", "Компас", 4],
  ["1991-06-14", "2025-12-18", "Ехать? 🌊", "Отшельник", "ᚷ Гебо", "Компас", 4],
] as const)("born on %s, asked for %s: «%s»", (birth, period, question, card, rune, image, number) => {
  // All three rows give the number 4: the digits of 1991-06-14 add up to 31, and 3 + 1 is 4, while
  // those of 2000-01-01 make 4 at once.
  const drawn = drawSymbols({ birth, period, question });
  expect([drawn.card[0], drawn.rune[0], drawn.image[0], drawn.number]).toEqual([card, rune, image, number]);
});

// Days on both sides of a change of sign. 22 December also has to wrap from the last entry of the
// list to the first.
test.each([
  ["01-19", "Козерог"],
  ["01-20", "Водолей"],
  ["02-29", "Рыбы"],
  ["06-20", "Близнецы"],
  ["06-21", "Рак"],
  ["11-22", "Стрелец"],
  ["12-21", "Стрелец"],
  ["12-22", "Козерог"],
])("the sign of %s is %s", (day, sign) => {
  expect(drawSymbols({ birth: `2000-${day}`, period: "2024-05", question: "" }).sign).toBe(sign);
});

test("the reading names the period, the question and each symbol with its theme", () => {
  const reading = readMagic({ birth: "2000-01-01", period: "2024-05-17", question: "", isMonth: false });
  expect(reading.map(([heading]) => heading)).toEqual([
    "Символический ответ",
    "Знак зодиака · Козерог",
    "Таро · Отшельник",
    "Руна · ᚠ Феху",
    "Нумерология · 4",
    "Интуиция и образ · Сад",
    "Итог шкатулки",
  ]);
  // Without a question the general topic stands in its place and brings its own full stop.
  expect(reading[0]?.[1]).toMatch(/^Период: 2024-05-17\. Общая тема для размышления\. /);
  expect(reading[4]?.[1]).toContain("Тема числа 4 — порядок.");
  expect(reading[6]?.[1]).toContain(
    "«Отшельник — ᚠ Феху — Сад»: пауза и собственное мнение, бережное отношение к ресурсам.",
  );
});
