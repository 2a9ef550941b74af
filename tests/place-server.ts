/*
 * Runs a local HTTP server that answers searches for places from two fixed lists, and any other
 * path with one and the same image. The handler and the test share a single object: the handler
 * notes there what was asked, and the test changes delays or answers there while the server runs.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";

/**
 * Longitude comes before latitude, as in GeoJSON, so `featureOf` can pass the pair on as it is.
 */
type Place = [name: string, city: string, state: string, country: string, code: string, lng: number, lat: number];

/**
 * Places with special names: shared by several countries, parts of cities, countries in their own language, and one
 * with markup.
 */
const cities: Place[] = [
  ["Казань", "", "Татарстан", "Россия", "RU", 49.1242, 55.7824],
  ["Казанка", "", "Николаевская область", "Україна", "UA", 32.83, 47.83],
  ["Казанская", "", "Краснодарский край", "Россия", "RU", 40.44, 45.41],
  ["Берлин", "", "Челябинская область", "Россия", "RU", 61.2, 54.0],
  ["Берлин", "", "", "Deutschland", "DE", 13.3989, 52.5109],
  ["Брест", "", "Брестская область", "Беларусь", "BY", 23.6847, 52.0938],
  ["Брест", "", "Bretagne", "France", "FR", -4.4861, 48.3905],
  ["Москва", "", "", "Россия", "RU", 37.6175, 55.7507],
  ["Москва", "", "Idaho", "United States", "US", -117.0002, 46.7324],
  ["Московский", "", "Москва", "Россия", "RU", 37.3547, 55.599],
  ["Минск", "", "", "Беларусь", "BY", 27.5618, 53.9025],
  ["Минск-Мазовецкий", "", "", "Polska", "PL", 21.57, 52.18],
  ["Париж", "", "Челябинская область", "Россия", "RU", 60.1, 53.29],
  ["Париж", "", "Île-de-France", "France", "FR", 2.3483, 48.8535],
  ["Орёл", "", "Орловская область", "Россия", "RU", 36.0638, 52.9671],
  ["Орел", "", "Пермский край", "Россия", "RU", 56.57, 59.35],
  ["Сочи", "Сочи", "Краснодарский край", "Россия", "RU", 39.7233, 43.5855],
  ["Троицк", "", "Челябинская область", "Россия", "RU", 61.5586, 54.0979],
  ["Троицк", "", "Москва", "Россия", "RU", 37.3031, 55.4801],
  ["Троицк", "", "Красноярский край", "Россия", "RU", 95.0, 57.17],
  ["Троицкое", "", "Хабаровский край", "Россия", "RU", 136.56, 49.44],
  ["Весёлый <img src=x onerror=alert(1)>", "", "Ростовская область", "Россия", "RU", 40.75, 47.09],
];
/**
 * Here the second text is the town around the district, or empty.
 */
const districts: Place[] = [
  ["Вахитовский район", "Казань", "Татарстан", "Россия", "RU", 49.12, 55.79],
  ["Советский район", "Казань", "Татарстан", "Россия", "RU", 49.2, 55.8],
  ["Советский район", "Самара", "Самарская область", "Россия", "RU", 50.22, 53.21],
  ["Советский район", "Минск", "", "Беларусь", "BY", 27.57, 53.94],
  ["Советский", "", "", "Россия", "RU", 63.58, 61.36],
  ["Центральный район", "Сочи", "Краснодарский край", "Россия", "RU", 39.73, 43.58],
  ["Центральный район", "Минск", "", "Беларусь", "BY", 27.54, 53.92],
  ["Митте", "Берлин", "", "Deutschland", "DE", 13.4, 52.52],
];

/**
 * An empty city or state becomes undefined, which `JSON.stringify` leaves out of the answer.
 */
const featureOf = ([name, city, state, country, countrycode, ...coordinates]: Place) => ({
  properties: { name, city: city || undefined, state: state || undefined, country, countrycode },
  geometry: { type: "Point", coordinates },
});

const tile = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mN48WHbfwAIYAPBgqmyrAAAAABJRU5ErkJggg==",
  "base64",
);

/**
 * Stands for the external services that find places and draw maps. The fields of the result can be changed at any
 * time.
 */
export async function openPlaceServer() {
  const world = {
    /** The texts that browsers have searched for. */
    asked: [] as string[],
    tiles: 0,
    /** How long the answer for a text takes. */
    delayOf: (_text: string): number => 0,
    /** Replaces the list of places. */
    answer: null as { status: number; body: string } | null,
  };
  const server = createServer(async (request, response) => {
    // `request.url` has just the path and the query, so `URL` needs some base; its host plays no
    // part.
    const { pathname, searchParams: query } = new URL(request.url ?? "", "http://places");
    if (pathname !== "/api/") {
      world.tiles += 1;
      response.writeHead(200, { "content-type": "image/png" }).end(tile);
      return;
    }
    const question = query.get("q") ?? "";
    // Noted before the delay, so a test can see a question whose answer is still pending.
    world.asked.push(question);
    // Only the part before the first comma counts: `Советский район, Казань` becomes `советский
    // район` and finds the districts in all three towns.
    const [text = ""] = question.toLowerCase().split(", ");
    await new Promise((resolve) => setTimeout(resolve, world.delayOf(text)));
    const places = query.get("layer") === "city" ? cities : districts;
    // Compares beginnings: `троицк` finds four cities, Троицкое among them, and an empty text
    // finds the whole list. As ё and е differ, `орел` doesn't find Орёл.
    const features = places.filter(([name]) => name.toLowerCase().startsWith(text)).map(featureOf);
    // Read after the delay, so a replacement set in the meantime still applies.
    const { status, body } = world.answer ?? { status: 200, body: JSON.stringify({ features }) };
    // The app's page has another origin; without the last header the browser would keep the answer
    // from it.
    response.writeHead(status, { "content-type": "application/json", "access-control-allow-origin": "*" }).end(body);
  });
  // Port 0 lets the system pick a free one, so the address is known only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  // The braces without a dollar sign stay in the text, as placeholders for whoever loads the
  // tiles.
  const settings = { GEOCODER: address, TILES: `${address}/{z}/{x}/{y}.png` };
  // Returns the very object that the handler reads. Fields have to be changed on it, as a
  // destructured copy would have no effect.
  return Object.assign(world, { settings, close: () => server.close() });
}
