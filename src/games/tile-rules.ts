import { pick } from "./chance";

/** Fifteen numbered tiles and a gap (0) on a board of 4 × 4, row by row from the top. */
export type Tiles = readonly number[];

const side = 4;
const solved: Tiles = [1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 0];

/** The places above, below, left and right of a place, inside the board. */
export const neighbours = (place: number): number[] => [
  ...(place >= side ? [place - side] : []),
  ...(place < side * (side - 1) ? [place + side] : []),
  ...(place % side > 0 ? [place - 1] : []),
  ...(place % side < side - 1 ? [place + 1] : []),
];

export const isMovable = (tiles: Tiles, place: number): boolean => neighbours(tiles.indexOf(0)).includes(place);

/** The tile at `place` changes places with the gap, if it stands beside it. */
export function moveTile(tiles: Tiles, place: number): Tiles {
  if (!isMovable(tiles, place)) return tiles;
  const moved = tiles[place] as number;
  return tiles.map((tile) => (tile === 0 ? moved : tile === moved ? 0 : tile));
}

export const isSolved = (tiles: Tiles): boolean => tiles.every((tile, place) => tile === solved[place]);

/** A random board. It is made by moves alone, so it can be solved. */
export function scrambledTiles(): Tiles {
  let tiles = solved;
  for (let move = 0; move < 120; move++) tiles = moveTile(tiles, pick(neighbours(tiles.indexOf(0))));
  return tiles;
}
