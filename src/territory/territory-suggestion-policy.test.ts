/*
 * Feeds hand-made geocoder features to rankTerritoryFeatures and checks which ones stay and in
 * what order. The cases cover the limits by country and by city, the order of equal names, and
 * malformed input.
 */
import { expect, test } from "vitest";
import { rankTerritoryFeatures, type TerritoryWanted } from "./territory-suggestion-policy";

/**
 * The default coordinates are valid, so a case that is about names or countries can't fail on its
 * geometry.
 */
const place = (name: string, properties: object = {}, coordinates: unknown = [49.1, 55.8]) => ({
  properties: { name, ...properties },
  geometry: { coordinates },
});
const namesOf = (features: unknown, text: string, wanted?: TerritoryWanted) =>
  rankTerritoryFeatures(features, text, wanted).map(({ properties }) => properties.name);

const inRussia = { countrycode: "RU" };
const inGermany = { countrycode: "DE", country: "Deutschland" };

// A place without a country passes each filter, because nothing rules it out. A country name that
// yields no code sets no limit, so «Нарния» keeps the same places as an empty field.
test.each<[string, TerritoryWanted, string[]]>([
  ["no country", {}, ["RU", "DE", "?"]],
  ["a country by its name", { country: " россия " }, ["RU", "?"]],
  ["the same in English", { country: "Russian Federation" }, ["RU", "?"]],
  ["another that the fields offer", { country: "Германия" }, ["DE", "?"]],
  ["one that nobody here knows", { country: "Нарния" }, ["RU", "DE", "?"]],
  ["the whole world", { country: "Весь мир" }, ["RU", "DE", "?"]],
])("%s keeps the places that may lie there", (_, wanted, expected) => {
  const places = [place("Берлин", inRussia), place("Берлин", inGermany), place("Берлин")];
  const codes = rankTerritoryFeatures(places, "берл", wanted).map(({ properties }) => properties.countrycode ?? "?");
  expect(codes).toEqual(expected);
});

test("a district lies in its city, as far as that is told", () => {
  const places = [
    place("Советский", { city: "Казань" }),
    place("Советский район", { county: "городской округ Казань" }),
    place("Советская слобода", { city: "Самара", state: "Самарская область" }),
    place("Советское"),
  ];
  // The type makes the city count. «Советская слобода» drops out because its surroundings name
  // another city, while «Советское» stays because it names none.
  const wanted = { city: "казань", type: "district" } as const;
  expect(namesOf(places, "Совет", wanted)).toEqual(["Советский", "Советский район", "Советское"]);
  // Without a type the search is for a city, so the city given here is ignored and the four places
  // stay.
  expect(namesOf(places, "Совет", { city: "казань" })).toHaveLength(4);
});

test("the very name comes first, with or without its dots; all others stay in their order", () => {
  const places = [place("Орлово"), place("Орёлград"), place("Орел"), place("Орёл")];
  // «Орел» and «Орёл» compare as equal, so both count as exact and keep their order from the
  // input. «Орлово» doesn't start with the typed text.
  expect(namesOf(places, "орёл")).toEqual(["Орел", "Орёл", "Орёлград"]);
  expect(namesOf(places, "ор")).toEqual(["Орлово", "Орёлград", "Орел", "Орёл"]);
});

test("nonsense is no place", () => {
  const broken = [
    null,
    7,
    {},
    { properties: null, geometry: {} },
    place("Уфа", {}, [1, 2, 3]),
    place("Уфа", {}, ["1", 2]),
  ];
  // The valid place at the end shows that broken entries are skipped one by one and don't spoil
  // the whole reply.
  expect(namesOf([...broken, place("Уфа")], "уфа")).toEqual(["Уфа"]);
  for (const nothing of [null, "Уфа", { features: [] }]) expect(namesOf(nothing, "уфа")).toEqual([]);
  // A blank text gives an empty prefix, which every name would start with, so it has to return
  // nothing.
  expect(namesOf([place("Уфа")], " ")).toEqual([]);
});
