import { type CountForms, counted } from "../kit/formats";
import { foldText } from "../kit/search-text";
import type { Listing } from "../model/listing";

/** Searches and sorts the listings that a screen holds. */

/** The values of the search fields. An empty one has no effect. */
export type MarketFilters = Partial<
  Record<
    | "q"
    | "category"
    | "kind"
    | "city"
    | "district"
    | "min"
    | "max"
    | "seller_type"
    | "item_condition"
    | "rental_period"
    | "sort",
    string
  >
>;

/** Fields that have to match exactly. */
const exactNames = ["category", "kind", "seller_type", "item_condition", "rental_period"] as const;

const forms: CountForms = ["объявление", "объявления", "объявлений"];

/** "3 объявления" */
export const listingCount = (count: number): string => counted(count, forms);

/** A text as lower-case words with one space between them. */
const wordsOf = (text: string | undefined): string =>
  foldText(text ?? "")
    .replace(/[^\p{L}\p{N}]+/gu, " ")
    .trim();

/** `read`, which remembers its result for each listing: a long text is split once, not at each key. */
function ofEach<Value extends object>(read: (listing: Listing) => Value): (listing: Listing) => Value {
  const values = new WeakMap<Listing, Value>();
  return (listing) => {
    const known = values.get(listing);
    if (known) return known;
    const value = read(listing);
    values.set(listing, value);
    return value;
  };
}

const placeNames = ofEach(({ city, district }) => ({ city: foldText(city ?? ""), district: foldText(district ?? "") }));

const searchedText = ofEach((listing) => {
  const title = wordsOf(listing.title);
  const body = wordsOf(listing.body);
  return { title, body, all: `${title} ${body} ${wordsOf(listing.city)} ${wordsOf(listing.district)}` };
});

interface SearchedWords {
  query: string;
  words: readonly string[];
}

function searchedWords(text: string | undefined): SearchedWords {
  const query = wordsOf(text);
  return { query, words: query ? [...new Set(query.split(" "))] : [] };
}

/** How well the words describe what is offered. */
function relevance(listing: Listing, { query, words }: SearchedWords): number {
  const { title, body } = searchedText(listing);
  const titleWords = title.split(" ");
  let points = (title === query ? 100 : 0) + (title.includes(query) ? 30 : 0);
  for (const word of words) {
    if (titleWords.includes(word)) points += 12;
    else if (title.includes(word)) points += 6;
    if (body.includes(word)) points += 1;
  }
  return points;
}

/** The listings that pass the filters, in the order of `listings`. */
export function findListings(listings: readonly Listing[], filters: MarketFilters): Listing[] {
  const { words } = searchedWords(filters.q);
  const exact = exactNames.filter((name) => filters[name]);
  // a phone's keyboard ends the word that it suggests with a space
  const [city, district] = [foldText(filters.city ?? "").trim(), foldText(filters.district ?? "").trim()];
  const [min, max] = [filters.min ? Number(filters.min) : -Infinity, filters.max ? Number(filters.max) : Infinity];
  return listings.filter(
    (listing) =>
      exact.every((name) => listing[name] === filters[name]) &&
      listing.price >= min &&
      listing.price <= max &&
      (!city || placeNames(listing).city.includes(city)) &&
      (!district || placeNames(listing).district.includes(district)) &&
      words.every((word) => searchedText(listing).all.includes(word)),
  );
}

const newestFirst = (a: Listing, b: Listing): number => b.created - a.created || a.id.localeCompare(b.id);

/** The listings that pass the filters, sorted by `sort`: without it those first that match the words best. */
export function selectListings(listings: readonly Listing[], filters: MarketFilters = {}): Listing[] {
  const found = findListings(listings, filters);
  const { sort = "" } = filters;
  if (sort === "cheap") return found.sort((a, b) => a.price - b.price || newestFirst(a, b));
  if (sort === "expensive") return found.sort((a, b) => b.price - a.price || newestFirst(a, b));
  const searched = searchedWords(filters.q);
  if (searched.words.length === 0 || !["", "relevant"].includes(sort)) return found.sort(newestFirst);
  const points = new Map(found.map((listing) => [listing, relevance(listing, searched)]));
  return found.sort((a, b) => (points.get(b) ?? 0) - (points.get(a) ?? 0) || newestFirst(a, b));
}
