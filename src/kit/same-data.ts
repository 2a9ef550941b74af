/**
 * Whether two values of JSON data are equal. Faster than comparing their JSON texts. Files are equal only if they are
 * the same object, because their content can only be read asynchronously.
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

/** The new list, with the old objects for all unchanged records. So a comparison of objects shows what has changed. */
export function keepSame<Item extends { id: string }>(old: readonly Item[], fresh: readonly Item[]): Item[] {
  const known = new Map(old.map((item) => [item.id, item]));
  return fresh.map((item) => {
    const before = known.get(item.id);
    return before && sameData(before, item) ? before : item;
  });
}
