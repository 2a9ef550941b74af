import { expect, test } from "vitest";
import { connectWinner, type Disc } from "./connect-game";
import { pour } from "./cups-game";
import { mazePath, steps } from "./maze-game";

const boards: [name: string, rows: string, winner: Disc][] = [
  ["an empty board", "", 0],
  ["a line at the right edge", ".......|.......|.......|.......|.......|...2222", 2],
  ["a line that goes on in the next row", ".......|.......|.......|.......|....111|1......", 0],
  ["a column up to the top", "1......|1......|1......|1......|2......|2......", 1],
  ["a line that falls to the right", ".......|.......|2......|12.....|112....|1112...", 2],
  ["a line that rises to the right", ".......|.......|......1|.....12|....112|...1222", 1],
  ["a slant across the edge", ".......|.......|.1.....|1......|......1|.....1.", 0],
  ["a full board without a line", "1122112|2211221|1122112|2211221|1122112|2211221", 0],
];
test.each(boards)("four in a row: %s", (_, rows, winner) => {
  const cells = rows.replaceAll("|", "").padEnd(42, ".").replaceAll(".", "0");
  expect(connectWinner([...cells].map((disc) => Number(disc) as Disc))).toBe(winner);
});

test("the maze follows its random numbers", () => {
  expect(mazePath(2, () => 0)).toEqual([13, 3, 13, 6]);
});

test.each([5, 7, 9])("in a maze of %i there is one way between any two cells, and none outside", (size) => {
  const walls = mazePath(size);
  const reached = new Set([0]);
  let ways = 0;
  for (const cell of reached)
    for (const { right, down, wall, opposite } of Object.values(steps)) {
      if ((walls[cell] ?? 0) & wall) continue;
      const column = (cell % size) + right;
      expect(column >= 0 && column < size, "a hole in the outer wall").toBe(true);
      const next = cell + down * size + right;
      expect((walls[next] ?? 15) & opposite, "a wall from one side only").toBe(0);
      reached.add(next);
      ways += 1;
    }
  expect(reached.size).toBe(size * size);
  // each way was seen from both its ends
  expect(ways / 2).toBe(size * size - 1);
});

const pours: [name: string, before: number[][], after: number[][] | null][] = [
  [
    "as much as fits",
    [
      [0, 1, 1],
      [1, 1],
    ],
    [
      [0, 1],
      [1, 1, 1],
    ],
  ],
  ["the whole run of a colour", [[0, 1, 1], []], [[0], [1, 1]]],
  ["not onto another colour", [[0, 1], [0]], null],
  ["not into a full glass", [[1], [1, 1, 1]], null],
  ["not out of an empty glass", [[], [1]], null],
  ["not into a glass that isn't there", [[1]], null],
];
test.each(pours)("pouring: %s", (_, glasses, after) => {
  const before = structuredClone(glasses);
  expect(pour(glasses, 0, 1)).toBe(after !== null);
  expect(glasses).toEqual(after ?? before);
  expect(pour(glasses, 0, 0)).toBe(false);
});
