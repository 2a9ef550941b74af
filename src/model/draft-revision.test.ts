import { expect, test } from "vitest";
import {
  clearedRevision,
  copiedRevision,
  createDraftWriter,
  endedRevision,
  goesOnFrom,
  joinRevisions,
  lastChange,
} from "./draft-revision";

test.each([
  ["phone_3", "phone_2", true],
  ["phone_10", "phone_9", true],
  ["phone_2", "phone_3", false],
  ["desk_1_phone_3", "phone_3_desk_7", true],
  ["desk_1_phone_3", "phone_4", false],
  ["phone_3", "", true],
  ["", "phone_3", false],
  // earlier releases
  ["desk_1_6f1c-11_0", "6f1c-11", true],
  ["6f1c-11", "6f1c-12", false],
])("whether %j goes on from %j: %s", (one, other, expected) => {
  expect(goesOnFrom(one, other)).toBe(expected);
});

test("devices that take turns know each other's texts, as long as the queue takes the revision", () => {
  type Writer = ReturnType<typeof createDraftWriter>;
  const writers = Array.from({ length: 12 }, createDraftWriter) as [Writer, Writer, ...Writer[]];
  const [phone, desk, ...others] = writers;
  const first = phone(null);
  const [second, apart] = [desk(first), phone(first)];
  expect([goesOnFrom(second, first), goesOnFrom(second, apart), goesOnFrom(apart, second)]).toEqual([
    true,
    false,
    false,
  ]);
  expect(goesOnFrom(joinRevisions(second, apart), apart)).toBe(true);
  const last = others.reduce((seen, next) => next(seen), second);
  expect(last.length).toBeLessThanOrEqual(100);
  expect([goesOnFrom(last, second), last.split("_").length]).toEqual([false, 10]);
});

test.each(["phone_7_desk_2", "6f1c-11"])(
  "the text %j, its copy, what remains of it, its end: each is newer",
  (text) => {
    const ways = [text, copiedRevision(text), clearedRevision(copiedRevision(text)), endedRevision(text)];
    for (const [place, way] of ways.entries())
      expect(ways.map((other) => goesOnFrom(way, other))).toEqual(ways.map((_, other) => other <= place));
    // each can become a message of its own
    expect(new Set(ways.map(lastChange)).size).toBe(ways.length);
    expect(goesOnFrom(endedRevision(text), "phone_8")).toBe(false);
  },
);
