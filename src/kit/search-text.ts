/**
 * How every search compares texts, in the pages and in the service: the case doesn't matter, "е" finds "ё", and the
 * words may stand in any order.
 */

/** A text for comparison. Russian needs no special rules for lower case, and `toLocaleLowerCase` is eight times slower. */
export const foldText = (text: string): string => text.normalize("NFKC").toLowerCase().replaceAll("ё", "е");

/** What a text must contain to be found. Parts of a number belong together: "12 30" is no 12 and a 30 elsewhere. */
export function searchedParts(query: string): string[] {
  const text = foldText(query).replace(/\s+/g, " ").trim();
  if (!text) return [];
  // "веб-дизайн" is also written "веб дизайн"
  return /\p{L}/u.test(text) ? [...new Set(text.split(/[ ,-]+/).filter(Boolean))] : [text];
}

/** Makes the test for a search once, for many texts. It takes them folded. An empty search finds everything. */
export function createTextSearch(query: string): (folded: string) => boolean {
  const parts = searchedParts(query);
  return (folded) => parts.every((part) => folded.includes(part));
}
