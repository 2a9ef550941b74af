/*
 * Checks how the market's listings are searched, sorted and counted. A small set of goods goes
 * through `selectListings` with the filters of each row, and the ids that come back are joined
 * into one string, so that a wrong order fails as well as a wrong choice. Separate tests settle
 * ties in time and the Russian plural forms.
 */
import { expect, test } from "vitest";
import type { Listing } from "../model/listing";
import { listingCount, type MarketFilters, selectListings } from "./market-ui";

const listing = (id: string, more: Partial<Listing>): Listing =>
  ({ id, title: "", body: "", city: "", district: "", price: 0, created: 0, ...more }) as Listing;

const idsOf = (rows: Listing[], filters: MarketFilters) =>
  selectListings(rows, filters)
    .map(({ id }) => id)
    .join(" ");

/**
 * The rows don't stand in order of `created`, so merely keeping their order would fail the first
 * case. Tree and sofa share the price 900, which leaves the choice to the time; kitten keeps the
 * price 0, so a `min` of 1 drops it.
 */
const goods = [
  listing("tree", { title: "Елка", created: 5, price: 900, city: "Казань", category: "Товары" }),
  listing("phone", { title: "iPhone 12 Pro", body: "телефон: почти новый", created: 4, price: 30_000, city: "Тверь" }),
  listing("plain", { title: "iPhone 12", created: 1, price: 25_000.5, seller_type: "business" }),
  listing("kitten", { title: "Котёнок", body: "ищет дом", created: 3, city: "Москва", district: "Южный" }),
  listing("sofa", { title: "Диван", created: 2, price: 900, city: "Котельники" }),
];

// For "iphone 12" the exact title scores 100 + 30 + 12 + 12 = 154 and "iPhone 12 Pro" only 30 + 12
// + 12 = 54, so the older listing leads until `sort` is "newest".
test.each<[string, MarketFilters, string]>([
  ["nothing is looked for: the newest first", {}, "tree phone kitten sofa plain"],
  ["signs alone are no words", { q: "!!!" }, "tree phone kitten sofa plain"],
  ["ё is е", { q: "Ёлка" }, "tree"],
  ["signs round a word don't matter", { q: "Телефон," }, "phone"],
  ["within another word, and in the name of the place", { q: "кот кот" }, "kitten sofa"],
  ["the very title goes before a newer one", { q: "iphone 12" }, "plain phone"],
  ["unless the newest are wanted", { q: "iphone 12", sort: "newest" }, "phone plain"],
  ["the cheapest; of two the newer one", { sort: "cheap", min: "1" }, "tree sofa plain phone"],
  ["the dearest", { sort: "expensive", max: "30000", min: "900.5" }, "phone plain"],
  ["nothing costs so little", { max: "0" }, "kitten"],
  ["a city as the phone suggests it", { city: "казань " }, "tree"],
  ["a part of the city", { district: "южн" }, "kitten"],
  ["who sells", { seller_type: "business" }, "plain"],
  ["what it is", { category: "Товары", city: "Тверь" }, ""],
])("%s", (_, filters, found) => {
  // Sorting works in place, so this copy shows that the caller's array keeps its order.
  const before = [...goods];
  expect(idsOf(goods, filters)).toBe(found);
  expect(goods).toEqual(before);
});

// Both have `created` 0. The reversed input shows that the ids decide, not a stable sort that
// keeps the order of arrival.
test("of the same time the ids decide, in whatever order they came", () => {
  const twins = [listing("b", {}), listing("a", {})];
  expect([idsOf(twins, {}), idsOf(twins.toReversed(), {})]).toEqual(["a b", "a b"]);
});

// 11 and 111 end in 1 but take the form of many, while 21 takes the singular.
test("the count speaks Russian", () => {
  expect([0, 1, 2, 5, 11, 21, 104, 111].map(listingCount)).toEqual([
    "0 объявлений",
    "1 объявление",
    "2 объявления",
    "5 объявлений",
    "11 объявлений",
    "21 объявление",
    "104 объявления",
    "111 объявлений",
  ]);
});
