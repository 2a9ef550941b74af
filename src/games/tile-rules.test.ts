/*
 * Checks the rules of the tile board: which tiles may move, when the board counts as solved, and
 * that scrambling leaves it solvable.
 */
import { expect, test } from "vitest";
import { isMovable, isSolved, moveTile, scrambledTiles } from "./tile-rules";
import { canBeSolved } from "./tile-testing";

const solved = [1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 0];
/** The gap stands at the end of the second row. */
const open = [1, 2, 3, 4, 5, 6, 7, 0, 9, 10, 11, 8, 13, 14, 15, 12];

test("a tile moves only into the gap beside it, and never round the edge of the board", () => {
  // The gap is at place 7, so 3, 6 and 11 touch it. Place 8 follows in the list but starts the
  // next row.
  expect(solved.map((_, place) => place).filter((place) => isMovable(open, place))).toEqual([3, 6, 11]);
  expect(moveTile(open, 8)).toEqual(open);
  // The first move brings 8 up and the gap to place 11; the second brings 12 up and the gap to 15.
  expect(isSolved(moveTile(moveTile(open, 11), 15))).toBe(true);
  expect(isSolved(open)).toBe(false);
});

test("a scrambled board can be solved", () => {
  for (let round = 0; round < 200; round++) expect(scrambledTiles()).toSatisfy(canBeSolved);
  // With 14 and 15 exchanged the sum is 16 + 3 + 3 = 22, which is even, so no moves lead here.
  expect([...solved.slice(0, 13), 15, 14, 0]).not.toSatisfy(canBeSolved);
});
