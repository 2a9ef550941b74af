/*
 * Checks how the values of a search form become the query of a list, and how stored searches are
 * kept apart by account. The table runs `query` on a filter and compares the whole result, so a
 * parameter too many fails as well as a missing one. The later tests go through device positions
 * and `localStorage`, which are shared state, so the order of calls within them matters.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import type { OwnProfile } from "../app/app";
import { chooseLocationMode, keepPosition, setupNearbyLocation } from "./nearby-location";
import { loadSearchPreferences, readFilter, savePreference } from "./search-preferences";
import { query } from "./search-query";

const home = { country: "Россия", city: "Казань", districts: [], lat: 55.8, lng: 49.1, radius: 5, active: true };
const abroad = { ...home, country: "Турция", city: "", lat: null, lng: null };
/**
 * The inactive territory comes first on purpose: areas count only active ones, so "0" is `home`
 * and "1" is `abroad`, which has no point.
 */
const territories = JSON.stringify([{ ...home, city: "Пермь", active: false }, home, abroad]);
const profile = { territories, lat: 55.8, lng: 49.1 } as OwnProfile;
const place = { q: "врач", country: "Россия", city: "Казань", district: "" };
/**
 * Differs from the profile's 55.8 and 49.1, so a result shows which point was taken.
 */
const point = { lat: "43.6", lng: "39.7" };

setupNearbyLocation(() => "anna");
// The last test lists all keys of the storage, so an entry left by another test would break it.
beforeEach(() => localStorage.clear());
afterEach(() => localStorage.clear());

const around = (lat: number, lng: number, radius = 12) => ({
  radius: String(radius),
  lat: String(lat),
  lng: String(lng),
});

test.each([
  [
    "names alone",
    "people",
    { ...place, geo_mode: "territory", ...point },
    { q: "врач", country: "Россия", city: "Казань" },
  ],
  [
    "a circle alone",
    "people",
    { ...place, geo_mode: "radius", radius: "12", ...point },
    { q: "врач", ...around(43.6, 39.7) },
  ],
  ["both", "people", { ...place, geo_mode: "combined", radius: "12", ...point }, { ...place, ...around(43.6, 39.7) }],
  ["round the profile's point", "people", { geo_mode: "radius", radius: "12" }, around(55.8, 49.1)],
  // the current point of the territory counts, not the one of the last search
  [
    "round a territory",
    "people",
    { area: "0", geo_mode: "radius", radius: "12", ...point },
    { area: "0", ...around(55.8, 49.1) },
  ],
  ["a territory without a radius", "people", { area: "0", geo_mode: "territory" }, { area: "0" }],
  ["communities have no circle", "groups", { ...place, geo_mode: "radius", radius: "12", ...point }, place],
  ["the whole world is no country", "groups", { country: "Весь мир", city: "Казань" }, { city: "Казань" }],
  ["nor have publications", "feed", { area: "1", radius: "12", ...point }, { area: "1" }],
])("%s", (_, scope, filter, wanted) => {
  // `query` drops empty values, so the empty district of `place` must not be expected. The default
  // lets rows without a district be taken apart, too.
  const { district: __, ...fields } = { district: "", ...wanted };
  expect(Object.fromEntries(query(scope, filter as Record<string, string>, profile))).toEqual(fields);
});

test("a radius without a point says what is missing, and the phone's position counts as long as it is present", () => {
  const missing = "Выберите точку на карте или нажмите «Определить мою локацию»";
  const here = { area: "current", geo_mode: "radius", radius: "12" };
  // Must run before a position is kept. The profile has a point, but it may not stand in for the
  // device.
  expect(() => query("people", here, profile)).toThrow(missing);
  expect(() => query("people", { geo_mode: "radius", radius: "12" }, null)).toThrow(missing);
  // Territory "1" has no coordinates, and a named area does not fall back to the profile's point
  // either.
  expect(() => query("people", { ...here, area: "1" }, profile)).toThrow(missing);
  chooseLocationMode("once");
  const coords = { latitude: 59.9, longitude: 30.3, accuracy: 9 };
  keepPosition({ coords, timestamp: Date.now() } as GeolocationPosition);
  // The position of the device wins over the 43.6 sent with the form; once the mode is off, that
  // 43.6 counts again.
  expect(query("people", { ...here, ...point }, profile).get("lat")).toBe("59.9");
  chooseLocationMode("off");
  expect(query("people", { ...here, ...point }, profile).get("lat")).toBe("43.6");
});

test("windows and screens change only what is their own; what the whole device had goes to the first account", () => {
  localStorage.setItem("quilba-live-search", JSON.stringify({ people: { q: "врач" }, marketPeek: true }));
  loadSearchPreferences("anna");
  // Finds nothing to take over, because the call for the first account has removed the shared
  // record.
  loadSearchPreferences("boris");
  savePreference("anna", "groups", { q: "сад" });
  // Saving merges one entry into the record, so the "people" search taken over above must survive
  // both calls.
  savePreference("anna", "marketPeek", false);
  expect([readFilter("anna", "people"), readFilter("anna", "groups")]).toEqual([{ q: "врач" }, { q: "сад" }]);
  expect(readFilter("boris", "people")).toEqual({});
  expect(Object.keys(localStorage)).toEqual(["quilba-live-search-anna"]);
});
