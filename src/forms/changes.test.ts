import { expect, test } from "vitest";
import { changesOf } from "./changes";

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
