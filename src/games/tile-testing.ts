/** Whether moves alone can have led to this board: each of them exchanges two tiles and takes the gap one place on. */
export function canBeSolved(tiles: readonly number[]): boolean {
  const exchanges = tiles.flatMap((tile, place) => tiles.slice(place + 1).filter((later) => later < tile)).length;
  const gap = tiles.indexOf(0);
  return new Set(tiles).size === 16 && (exchanges + (gap % 4) + Math.floor(gap / 4)) % 2 === 1;
}
