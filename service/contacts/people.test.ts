/*
 * Asks the people routes of a test service over HTTP and compares the answers with what the
 * numbering of the people predicts. Before each test a new world gets `all` accounts whose city,
 * role and text follow from their number, written straight into the table. `find` reads one page,
 * and `findAll` joins pages by passing on the last id. Since names sort in the same order as
 * numbers, an expected list is a filter over `numbers`. Anna is the reader and is found by her own
 * searches too, so the tests subtract her or count her in.
 */
import { beforeEach, expect, test } from "vitest";
import { peopleAtOnce } from "../../src/model/person";
import { createServer } from "../server";
import { openService } from "../service";
import { openTestService, type TestBrowser } from "../test-service";

let world: ReturnType<typeof openTestService>;
let anna: TestBrowser;

const cities = ["Казань", "Москва", "Пермь"];
/**
 * More than two full pages, so the paging has to go from a middle page to another one. The names
 * have room for three digits, so their order holds up to 1000 people.
 */
const all = 2 * peopleAtOnce + 50;

beforeEach(() => {
  world = openTestService();
  anna = world.person("Анна");
  const { service } = world;
  service.atomic(() => {
    // The remainders choose the traits: number 5 lives in "Пермь" (5 % 3 = 2), has a text (5 % 2 =
    // 1) and is a "Мастер" (5 % 5 = 0).
    for (let n = 0; n < all; n += 1) {
      const place = { country: "Россия", city: cities[n % 3], districts: ["Центр"], active: true };
      // Each person stands a thousandth of a degree, about 111 metres, north of the one before.
      const point = { lat: 55 + n / 1000, lng: 49 };
      const profile = {
        name: `Человек ${String(n).padStart(3, "0")}`,
        bio: n % 2 ? "Стригу и крашу" : "",
        roles: JSON.stringify(n % 5 ? ["Клиент"] : ["Клиент", "Мастер"]),
        territories: JSON.stringify([{ ...place, ...point }]),
      };
      const text = JSON.stringify(profile);
      // The triggers on `accounts` fill the search tables from this insert, so nothing else has to
      // be written.
      service.run(
        "insert into accounts (id, created, nickname, profile) values (?, 0, ?, ?)",
        `p${n}`,
        `nick${n}`,
        text,
      );
    }
  });
});

interface Found {
  id: string;
  name: string;
  distance?: number;
}

const find = async (query: Record<string, string>): Promise<Found[]> =>
  (await anna.get(`/api/people?${new URLSearchParams(query)}`)).body;

/**
 * A page shorter than `peopleAtOnce` ends the loop. When the last page is exactly full, one more
 * request brings an empty one.
 */
async function findAll(query: Record<string, string>): Promise<Found[]> {
  const found: Found[] = [];
  for (;;) {
    const after = found.at(-1)?.id;
    const page = await find({ ...query, ...(after && { after }) });
    found.push(...page);
    if (page.length < peopleAtOnce) return found;
  }
}

const numbers = Array.from({ length: all }, (_, n) => n);

test.each([
  ["everybody", {}, numbers],
  ["a word of the text about themselves", { q: "КРАШУ" }, numbers.filter((n) => n % 2)],
  ["a nickname", { q: "@nick7" }, numbers.filter((n) => String(n).startsWith("7"))],
  ["a role", { role: "Мастер" }, numbers.filter((n) => n % 5 === 0)],
  ["a city, without its country", { city: "казань" }, numbers.filter((n) => n % 3 === 0)],
  ["a city and a role", { city: "Пермь", role: "Мастер" }, numbers.filter((n) => n % 3 === 2 && n % 5 === 0)],
  ["a place where nobody is", { city: "Омск" }, []],
])("page after page finds %s, each once", async (_, query, wanted) => {
  const found = (await findAll(query)).filter(({ id }) => id !== anna.account);
  expect(found.map(({ id }) => id)).toEqual(wanted.map((n) => `p${n}`));
});

test("a radius finds the nearest first, page after page", async () => {
  const found = await findAll({ lat: "55", lng: "49", radius: "25" });
  const distances = found.map(({ distance = -1 }) => distance);
  expect(found.length).toBeGreaterThan(2 * peopleAtOnce);
  expect(new Set(found.map(({ id }) => id)).size).toBe(found.length);
  expect(distances).toEqual(distances.toSorted((a, b) => a - b));
  expect(distances.at(-1)).toBeLessThanOrEqual(25);
  // 40,000 km is more than half a turn, so the search limits the angle to pi, whose cosine of -1
  // admits every point. Unlimited, the angle would be about 6.28, with a cosine near 1, and almost
  // nobody would be found. Anna has no point and stays out.
  expect(await findAll({ lat: "-40", lng: "-130", radius: "40000" })).toHaveLength(all);
});

test("those whom the reader knows come first, and those apart from him never", async () => {
  await anna.post("/api/privacy", { kind: "contacts", peer: "p240", active: true });
  await anna.post("/api/privacy", { kind: "blocks", peer: "p0", active: true });
  // The block of p1 runs the other way, from him to Anna, and must hide him just the same.
  world.service.run("insert into relations values ('p1', 'blocks', ?)", anna.account);
  expect((await find({})).slice(0, 3).map(({ id }) => id)).toEqual([anna.account, "p240", "p2"]);
  const ids = (await findAll({})).map(({ id }) => id);
  // Everybody and Anna, less p0 and p1.
  expect(ids).toHaveLength(all - 1);
  expect(ids.filter((id) => id === "p240")).toHaveLength(1);
  const asked = new URLSearchParams(["p0", "p1", "p2", "nobody"].map((id) => ["id", id]));
  expect((await anna.get(`/api/visible-people?${asked}`)).body).toEqual(["p2"]);
  expect((await anna.get(`/api/people?${asked}`)).body).toMatchObject([{ id: "p2", name: "Человек 002" }]);
});

test("a search knows the newest name, and a number only if its owner shows it", async () => {
  const { service } = world;
  const names = async (q: string) => (await find({ q })).map(({ name }) => name);
  service.run("update accounts set profile = json_set(profile, '$.name', 'Ёлка') where id = 'p5'");
  expect(await names("ёлка")).toEqual(["Ёлка"]);
  expect(await names("человек 005")).toEqual([]);
  service.run("insert into logins values ('+79161234567', 'p5', 0)");
  expect(await names("8 916 123-45-67")).toEqual([]);
  // No trigger watches this column: the search looks up numbers and their visibility at the time
  // of asking.
  service.run("update accounts set phone_visibility = 'all' where id = 'p5'");
  expect(await names("8 916 123-45-67")).toEqual(["Ёлка"]);
});

// The order in `fill` matters: the insert makes a trigger write `words`, which the next line
// replaces with the old spelling. The lower `user_version` then marks the file as older data, and
// it is closed before the tested service opens it.
test("people of older data are found without the dots of their name", async () => {
  const old = openTestService({
    fill(data) {
      const before = openService({ data, port: 0, site: "http://app.localhost", files: data });
      createServer(before);
      const profile = JSON.stringify({ name: "Артём Ковалёв" });
      before.run("insert into accounts (id, created, nickname, profile) values ('artem', 0, 'art', ?)", profile);
      before.run("update searched_people set words = 'артём ковалёв'");
      before.run("alter table members drop column entries_read_at");
      before.db.pragma("user_version = 4");
      before.db.close();
    },
  });
  const { body } = await old.person("Борис").get("/api/people?q=ковалев артем");
  expect(body.map(({ id }: Found) => id)).toEqual(["artem"]);
});
