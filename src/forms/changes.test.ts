import { expect, test } from "vitest";
import { changesOf, createChanges } from "./changes";

test("what was changed elsewhere stays, unless it was changed here as well", () => {
  const shown = { name: "Анна", phone: "1", days: ["пн"], isOpen: true };
  const newest = { name: "Анна", phone: "2", days: ["вт"], isOpen: true };
  const now = { name: "Анна Ким", phone: "1", days: ["пн"], isOpen: false };
  expect({ ...newest, ...changesOf(shown, now) }).toEqual({
    name: "Анна Ким",
    phone: "2",
    days: ["вт"],
    isOpen: false,
  });
  expect({ ...newest, ...changesOf(shown, { ...now, days: [] }) }).toMatchObject({ days: [] });
});

test("what was saved without an answer and is taken back in the form is taken back in the record", () => {
  const changes = createChanges({ name: "Анна", phone: "1" });
  const newest = { name: "Анна", phone: "1" };
  expect(changes(newest, { name: "Анна", phone: "2" }).next).toEqual({ name: "Анна", phone: "2" });
  const arrived = { name: "Анна Ким", phone: "2" };
  expect(changes(arrived, newest)).toEqual({ next: { name: "Анна Ким", phone: "1" }, seen: arrived });
  // that one was lost on its way, and somebody else has changed the number
  expect(changes({ name: "Анна", phone: "3" }, { name: "Анна", phone: "4" })).toEqual({
    next: { name: "Анна", phone: "4" },
    seen: { name: "Анна", phone: "2" },
  });
});

test.each([
  ["added here", ["пн"], ["пн", "ср"], ["пн", "вт", "ср"]],
  ["removed here", ["пн"], [], ["вт"]],
  ["added on both sides", ["пн"], ["пн", "вт"], ["пн", "вт"]],
  ["not touched here", ["пн"], ["пн"], ["пн", "вт"]],
])("of two devices' ticks both count: %s", (_, shown, now, days) => {
  const changes = createChanges({ days: shown });
  expect(changes({ days: ["пн", "вт"] }, { days: now }).next).toEqual({ days });
  // the same once more after a lost answer
  expect(changes({ days }, { days: now }).next).toEqual({ days });
});
