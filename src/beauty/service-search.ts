/*
 * Checks the search form's fields and turns them into the catalogue's path, a link to the same
 * search on the map, and two short texts for the screen. `readSearch` leads: it reads the prices,
 * then the radius, and only then asks for a point, so a wrong price or distance throws before the
 * device is asked where it is. Without a radius no point is sought at all. Both links and the text
 * of the place draw on one `query`, so what is dropped from it is missing from all three.
 */
import { currentPosition } from "../kit/device-position";
import { money } from "../kit/money";
import type { OwnPlace } from "./booking-records";

/** Turns the fields of the search form into a request to the catalogue. */

export interface Point {
  lat: number;
  lng: number;
}

export interface ServiceSearch {
  /** The path below /api/. */
  path: string;
  /** The same search on the map. */
  map: string;
  /** "Цена: 800–1 200 ₽"; empty when any price will do. */
  price: string;
  /** The town, say, outside of which nothing is found. */
  place: string;
}

/**
 * The largest budget accepted, and also the cap on the upper end of a range: 10,000,000 with a
 * tolerance of 20 still ends at 10,000,000.
 */
const highest = 10_000_000;

/**
 * Null for a blank budget, whatever the tolerance says. Without a known mode the range is rounded
 * outwards: 999 with a tolerance of 15 gives 849.15 and 1148.85, so 849 to 1149.
 */
function readPrices({ budget = "", price_tolerance = "", price_mode }: Record<string, string>) {
  if (!budget.trim()) return null;
  const [wanted, tolerance] = [Number(budget), Number(price_tolerance)];
  // An empty tolerance counts as 0, because `Number("")` is 0. Text that isn't a number becomes
  // NaN, which fails each comparison and is refused. The tolerance is checked even in the modes
  // that don't use it.
  const isRight = Number.isInteger(wanted) && wanted >= 0 && wanted <= highest && tolerance >= 0 && tolerance <= 100;
  if (!isRight) throw new Error("Проверьте цену и отклонение");
  if (price_mode === "exact") return { least: wanted, most: wanted };
  if (price_mode === "upto") return { least: 0, most: wanted };
  // multiplied first: 700 × (1 - 0.3) is a little less than 490
  return {
    least: Math.floor((wanted * (100 - tolerance)) / 100),
    most: Math.min(highest, Math.ceil((wanted * (100 + tolerance)) / 100)),
  };
}

const locationWishes = {
  timeout: 10_000,
  maximumAge: 60_000,
  missing: "Определение местоположения недоступно",
  failed: "Не удалось получить местоположение. Выберите точку вручную.",
};

/** Where the device is now. */
export async function locate(places?: Geolocation): Promise<Point> {
  const { latitude: lat, longitude: lng } = (await currentPosition(locationWishes, places)).coords;
  return { lat, lng };
}

/**
 * Blank text must not reach `Number`, which would make it 0, a real place on the equator. NaN
 * fails the comparison, so blank, unreadable and too large values all end as null: "91" does when
 * `most` is 90.
 */
function readDegrees(text = "", most: number): number | null {
  const degrees = text.trim() ? Number(text) : Number.NaN;
  return Math.abs(degrees) <= most ? degrees : null;
}

async function findPoint(
  { location_mode: mode, point_lat, point_lng }: Record<string, string>,
  own: OwnPlace,
  find: () => Promise<Point>,
): Promise<Point> {
  if (mode === "gps") return find();
  const isAddress = mode === "address";
  const [lat, lng] = isAddress ? [readDegrees(point_lat, 90), readDegrees(point_lng, 180)] : [own.lat, own.lng];
  // Compared with null, since 0 is a valid coordinate and would fail a plain truth test.
  if (lat !== null && lng !== null) return { lat, lng };
  throw new Error(
    isAddress
      ? "Для расстояния от адреса нужны координаты: автоматический геокодер ещё не подключён"
      : "Задайте точку в профиле или выберите другое местоположение",
  );
}

export async function readSearch(
  fields: Record<string, string>,
  own: OwnPlace,
  find: () => Promise<Point> = locate,
): Promise<ServiceSearch> {
  const query = new URLSearchParams();
  for (const name of ["q", "country", "city", "district", "radius"]) {
    const value = fields[name]?.trim();
    if (value) query.set(name, value);
  }
  const prices = readPrices(fields);
  if (prices) {
    query.set("min_price", String(prices.least));
    query.set("max_price", String(prices.most));
  }
  const radius = query.get("radius");
  // Written as a negation so that NaN is refused too: "abc" fails both comparisons, just as 0.5
  // and 501 each fail one.
  if (radius !== null && !(Number(radius) >= 1 && Number(radius) <= 500))
    throw new Error("Укажите расстояние от 1 до 500 км");
  const point = radius === null ? null : await findPoint(fields, own, find);
  if (point) {
    query.set("lat", String(point.lat));
    query.set("lng", String(point.lng));
    // what lies around a point may lie in another town
    if (fields.location_mode !== "profile") for (const name of ["country", "city", "district"]) query.delete(name);
  }
  // Read from `query` after the deletions above, not from `fields`: a search around an address or
  // the device names no town here, even when one was typed.
  const places = ["country", "city", "district"].map((name) => query.get(name)).filter(Boolean);
  const text = [
    query.get("q") || "салоны красоты клиники студии",
    fields.location_mode === "address" && fields.search_address?.trim(),
    ...places,
  ];
  const map = new URLSearchParams({ text: text.filter(Boolean).join(" ") });
  if (point) {
    // Longitude comes first here, the reverse of the usual spoken order.
    map.set("ll", `${point.lng},${point.lat}`);
    map.set("z", "13");
  }
  return {
    path: `beauty/services?${query}`,
    map: `https://yandex.ru/maps/?${map}`,
    price: prices ? `Цена: ${money(prices.least).replace(" ₽", "")}–${money(prices.most)}` : "",
    place: places.join(", "),
  };
}
