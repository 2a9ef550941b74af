/**
 * Whether two values of JSON data are alike. Cheaper than comparing their texts: it copies nothing and stops early. A file
 * among them is like nothing but itself: its content can't be seen from here.
 */
export function sameData(a: unknown, b: unknown): boolean {
  if (a === b) return true;
  if (typeof a !== "object" || typeof b !== "object" || a === null || b === null) return false;
  if (Array.isArray(a) !== Array.isArray(b)) return false;
  if (a instanceof Blob || b instanceof Blob) return false;
  const names = Object.keys(a);
  if (names.length !== Object.keys(b).length) return false;
  const [one, other] = [a as Record<string, unknown>, b as Record<string, unknown>];
  return names.every((name) => name in other && sameData(one[name], other[name]));
}

/** The new list with every record that has not changed taken from the old one: the same record means the same content. */
export function keepSame<Item extends { id: string }>(old: readonly Item[], fresh: readonly Item[]): Item[] {
  const known = new Map(old.map((item) => [item.id, item]));
  return fresh.map((item) => {
    const before = known.get(item.id);
    return before && sameData(before, item) ? before : item;
  });
}
