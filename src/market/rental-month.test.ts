/*
 * Checks the month grid and the month arithmetic from outside, by reading the finished cells and
 * strings.
 */
import { expect, test } from "vitest";
import { elementsOf } from "../kit/html";
import { monthAfter, monthCells, monthName } from "./rental-month";

/**
 * The first seven elements are the weekday headings. Without them the index of the cell "1" equals
 * the number of empty places before it.
 */
const cellsOf = (month: string, busy: { start: string; end: string }[] = []) =>
  elementsOf(monthCells(month, busy)).slice(7);

test.each<[string, number, number]>([
  ["2026-02", 6, 28], // begins on a Sunday
  ["2026-06", 0, 30], // on a Monday
  ["2028-02", 1, 29],
  ["2026-12", 1, 31],
])("%s begins after %i empty places and has %i days", (month, before, days) => {
  const cells = cellsOf(month);
  expect(cells.findIndex(({ textContent }) => textContent === "1")).toBe(before);
  expect(cells.at(-1)?.textContent).toBe(String(days));
});

test("a night is taken from the arrival on, and free again at the departure", () => {
  // The second stay crosses the end of a month, so each month must show only its own part. 12
  // March and 2 April are departures and have to be missing.
  const taken = (month: string) =>
    cellsOf(month, [
      { start: "2026-03-10", end: "2026-03-12" },
      { start: "2026-03-31", end: "2026-04-02" },
    ]).flatMap(({ title, textContent }) => (title === "Ночь занята" ? [textContent] : []));
  expect([taken("2026-03"), taken("2026-04")]).toEqual([["10 ×", "11 ×", "31 ×"], ["1 ×"]]);
});

test("the year turns with its months", () => {
  expect([monthAfter("2026-12", 1), monthAfter("2027-01", -1)]).toEqual(["2027-01", "2026-12"]);
  expect(monthName("2027-01")).toBe("январь 2027 г.");
});
