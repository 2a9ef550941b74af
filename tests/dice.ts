/** Random numbers that are the same for the same seed. */
export interface Dice {
  chance(part: number): boolean;
  /** A whole number from 0 up to, but not including, `end`. */
  upTo(end: number): number;
  pick<Kind>(list: readonly Kind[]): Kind;
}

export function createDice(seed: number): Dice {
  let state = seed;
  // the algorithm mulberry32
  const next = () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
  const upTo = (end: number) => Math.floor(next() * end);
  return {
    chance: (part) => next() < part,
    upTo,
    pick: (list) => list[upTo(list.length)] as (typeof list)[number],
  };
}
