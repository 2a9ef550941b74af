/*
 * Checks how the fields of the search form become a request path, a map link, a price text and the
 * name of the place searched. The profile and the device position are passed in, so no real
 * location is needed.
 */
import { expect, test, vi } from "vitest";
import { readSearch } from "./service-search";

const kazan = { country: "Россия", city: "Казань", lat: 55.79, lng: 49.12 };
const drawn = {
  location_mode: "profile",
  price_mode: "approx",
  price_tolerance: "20",
  country: "Россия",
  city: "Казань",
};
const gps = { lat: 59.9, lng: 30.3 };

/**
 * Compares the query as an object, so the order of parameters doesn't matter; numbers come back as
 * strings.
 */
const queryOf = async (fields: Record<string, string>, own: Parameters<typeof readSearch>[1] = kazan) => {
  const { path } = await readSearch({ ...drawn, ...fields }, own, async () => gps);
  return Object.fromEntries(new URLSearchParams(path.split("?")[1]));
};

// 1000 ± 20 % gives 800 to 1200. For 9 500 000 the upper bound would be 11 400 000 and is cut to
// 10 000 000. The other two modes leave the tolerance out of the bounds, yet 101 is refused even
// with "exact", and so is a budget with a fraction.
test.each([
  ["1000", "approx", "20", [800, 1200]],
  ["1000", "upto", "20", [0, 1000]],
  ["1000", "exact", "20", [1000, 1000]],
  ["9500000", "approx", "20", [7_600_000, 10_000_000]],
  ["700", "approx", "30", [490, 910]],
  ["10.5", "approx", "20", null],
  ["1000", "exact", "101", null],
])("%s ₽, %s, ± %s %%", async (budget, price_mode, price_tolerance, bounds) => {
  const query = queryOf({ budget, price_mode, price_tolerance });
  if (bounds) expect(await query).toMatchObject({ min_price: String(bounds[0]), max_price: String(bounds[1]) });
  else await expect(query).rejects.toThrow("Проверьте цену и отклонение");
});

const place = { country: "Россия", city: "Казань" };
// Country and city go along without a radius or around the profile. Around the device or another
// point they are left out, as that point may lie in another town.
test.each([
  ["no radius asks for no position", { location_mode: "gps" }, place],
  ["around the profile", { radius: "5" }, { ...place, radius: "5", lat: "55.79", lng: "49.12" }],
  ["around the device", { radius: "5", location_mode: "gps" }, { radius: "5", lat: "59.9", lng: "30.3" }],
  [
    "around another point",
    { radius: "5", location_mode: "address", point_lat: "1.5", point_lng: "-2" },
    { radius: "5", lat: "1.5", lng: "-2" },
  ],
])("%s", async (_, fields, query) => {
  expect(await queryOf(fields)).toEqual(query);
});

test("without a point there is no distance, and nothing is asked", async () => {
  // One missing coordinate is enough to refuse the search, in the profile as well as in a typed
  // point.
  await expect(queryOf({ radius: "5" }, { ...kazan, lat: null })).rejects.toThrow("Задайте точку в профиле");
  const half = { radius: "5", location_mode: "address", point_lat: "1" };
  await expect(queryOf(half)).rejects.toThrow("нужны координаты");
  const locate = vi.fn(async () => gps);
  await readSearch({ ...drawn, location_mode: "gps" }, kazan, locate);
  expect(locate).not.toHaveBeenCalled();
});

test("whoever finds nothing can learn where was looked", async () => {
  const placeOf = async (fields: object) => (await readSearch({ ...drawn, ...fields }, kazan, async () => gps)).place;
  expect(await placeOf({})).toBe("Россия, Казань");
  // Around the device there is no town to name, so the place is empty.
  expect(await placeOf({ radius: "5", location_mode: "gps" })).toBe("");
});

test("the map shows the same search", async () => {
  // The map takes longitude first: latitude 1 and longitude 2 become "2,1". The budget of 1500
  // with the drawn 20 % reads as 1200 to 1800.
  const fields = { ...drawn, q: "стрижка", radius: "5", location_mode: "address", search_address: "Баумана, 1" };
  const { map, price } = await readSearch({ ...fields, point_lat: "1", point_lng: "2", budget: "1500" }, kazan);
  expect([Object.fromEntries(new URL(map).searchParams), price]).toEqual([
    { text: "стрижка Баумана, 1", ll: "2,1", z: "13" },
    "Цена: 1\u00A0200–1\u00A0800 ₽",
  ]);
});
