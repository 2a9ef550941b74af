/*
 * Checks how the revisions of one draft are compared and joined, on plain strings without a page
 * or a server. The cases go from single comparisons, through devices that answer each other, to
 * the copy, the remainder and the end of one text. Writers' names and the part for a remainder are
 * random, so the checks rest on order and length.
 */
import { expect, test } from "vitest";
import { clearedRevision, copiedRevision, endedRevision, goesOnFrom, joinRevisions, newWriter } from "./draft-revision";

// Numbers are compared as numbers: 10 follows 9, which strings would deny. A copy, "3-1", counts
// as 3, but "3-2" is 3.002 and needs more than 3.
test.each([
  ["phone_3", "phone_2", true],
  ["phone_10", "phone_9", true],
  ["phone_2", "phone_3", false],
  ["desk_1_phone_3", "phone_3_desk_7", true],
  ["desk_1_phone_3", "phone_4", false],
  ["phone_3", "", true],
  ["", "phone_3", false],
  // the desk has copied the text of a phone, which then went on in a new window
  ["new_1_phone_3", "phone_3-1", true],
  ["new_1_phone_2", "phone_3-1", false],
  ["new_1_phone_3", "phone_3-2", false],
  // earlier releases
  ["desk_1_6f1c-11_0", "6f1c-11", true],
  ["6f1c-11", "6f1c-12", false],
])("whether %j goes on from %j: %s", (one, other, expected) => {
  expect(goesOnFrom(one, other)).toBe(expected);
});

test("devices that take turns know each other's texts, as long as the queue takes the revision", () => {
  const first = "phone_1";
  const [second, apart] = [joinRevisions("desk_1", first), "phone_2"];
  expect([goesOnFrom(second, first), goesOnFrom(second, apart), goesOnFrom(apart, second)]).toEqual([
    true,
    false,
    false,
  ]);
  expect(goesOnFrom(joinRevisions(second, apart), apart)).toBe(true);
  // A name of 10 characters with "_1000007" takes 18, so five with their separators take 94.
  // Adding "_desk_1" would make 101, so the oldest changes fall out.
  const others = Array.from({ length: 10 }, newWriter);
  const last = others.reduce((seen, next) => joinRevisions(`${next}_1000007`, seen), second);
  expect(last.length).toBeLessThanOrEqual(100);
  expect([goesOnFrom(last, second), last.split("_").length]).toEqual([false, 10]);
});

test.each(["phone_7_desk_2", "6f1c-11"])(
  "the text %j and its copy are one; what remains of it and its end are newer",
  (text) => {
    // From oldest to newest: for phone_7 that is 7, 7.001, 7.002 to 7.998, then 7.999. The text
    // and its copy go on from each other, hence the 1 in `Math.max`.
    const ways = [text, copiedRevision(text), clearedRevision(copiedRevision(text)), endedRevision(text)];
    for (const [place, way] of ways.entries())
      expect(ways.map((other) => goesOnFrom(way, other))).toEqual(ways.map((_, other) => other <= Math.max(place, 1)));
    // each can become a message of its own
    expect(new Set(ways).size).toBe(ways.length);
    expect(goesOnFrom(endedRevision(text), "phone_8")).toBe(false);
  },
);
