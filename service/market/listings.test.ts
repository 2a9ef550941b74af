/*
 * Checks creating, finding, editing and closing listings through the routes, as three people with
 * different rights see them. Each test starts with a newly opened service and publishes what it
 * needs. `send` returns the raw answer for cases that may be refused, while `publish` insists on
 * success and moves the clock, so that listings have a definite order. Some states are written
 * straight into the database.
 */
import { beforeEach, expect, test } from "vitest";
import { listingKinds } from "../../src/model/listing";
import { addSamples } from "../samples/samples";
import { runHourly } from "../server";
import { openTestService, type TestBrowser } from "../test-service";

let world: ReturnType<typeof openTestService>;
let anna: TestBrowser;
let boris: TestBrowser;
let vera: TestBrowser;

const dayMs = 86_400_000;

beforeEach(() => {
  world = openTestService();
  [anna, boris, vera] = [world.person("Анна"), world.person("Борис"), world.person("Вера")];
});

/**
 * Complete enough to be accepted as it is; tests override single fields. The price is a whole
 * number of rubles, which creation requires.
 */
const form = {
  kind: "Продаю",
  category: "Товары",
  seller_type: "personal",
  item_condition: "used",
  rental_period: "unspecified",
  audiences: [],
  product_group: "general",
  promotion_text: "",
  advertiser: "",
  ad_requested: false,
  publication_days: "30",
  title: "Лодка",
  body: "Вёсла отдам",
  price: "12000",
  photos: [],
  country: "Россия",
  city: "Казань",
  district: "",
  lat: null,
  lng: null,
  allow_messages: true,
  allow_calls: true,
};
const send = (who: TestBrowser, more: object = {}) => who.post("/api/listings", { ...form, ...more });
async function publish(who: TestBrowser, more: object = {}): Promise<string> {
  const { status, body } = await send(who, more);
  // Comparing the error as well puts its text into the failure report.
  expect([status, body.error]).toEqual([200, undefined]);
  // One second between listings makes the later one newer, and the lists expected below begin with
  // the newest.
  world.clock.now += 1000;
  return body.id;
}
/**
 * The content begins with the PNG signature, and `bytes` makes the files differ. "latin1" keeps
 * \x89 a single byte, where UTF-8 would make two of it. `type` changes only the header.
 */
async function upload(who: TestBrowser, bytes = "1", type = "image/png"): Promise<string> {
  const body = Buffer.concat([Buffer.from("\x89PNG\r\n\x1a\n", "latin1"), Buffer.from(bytes)]);
  return (await (await who.fetch("/api/upload", { method: "POST", headers: { "content-type": type }, body })).json())
    .id;
}
const titles = async (who: TestBrowser, query = "") =>
  (await who.get(`/api/listings?${query}`)).body.map(({ title }: { title: string }) => title);
const statusOf = async (who: TestBrowser, path: string) => (await who.fetch(path)).status;

test("a listing is published once, its photos in order, whether or not they had to be uploaded again", async () => {
  const photos = [await upload(anna, "1"), await upload(anna, "2")];
  const { body: first } = await send(anna, { requestId: "r1", photos });
  expect(first).toMatchObject({ title: "Лодка", author: "Анна", price: 12000, photos, liked: false, status: "active" });
  // The key itself is missing from the answer, not just its value.
  expect(Object.keys(first)).not.toContain("lat");
  // The same bytes under new ids: the repeated form is recognised by the content of its photos and
  // answered with the first ids.
  const again = [await upload(anna, "1"), await upload(anna, "2")];
  expect((await send(anna, { requestId: "r1", photos: again })).body).toEqual(first);
  // The hourly run removes the second copies, while the photos of the listing remain.
  runHourly(world.service);
  const files = [...photos, ...again].map((id) => statusOf(boris, `/api/files/${id}`));
  expect(await Promise.all(files)).toEqual([200, 200, 404, 404]);
  // The same key with the photos in reverse order is a different request, so it is refused instead
  // of being answered with the first listing.
  const other = await send(anna, { requestId: "r1", photos: [...photos].reverse() });
  expect([other.status, other.body.code]).toEqual([409, "request-taken"]);
  expect(await titles(boris)).toEqual(["Лодка"]);
});

test("a listing shows only pictures that its author has uploaded", async () => {
  const picture = await upload(boris);
  expect((await send(anna, { photos: [picture] })).status).toBe(410);
  // This file is Anna's own, but its type isn't one of the accepted picture types.
  expect((await send(anna, { photos: [await upload(anna, "x", "application/pdf")] })).status).toBe(410);
  // `mine=all` would show a listing in any state of its own author, so the refused attempts have
  // left no row behind.
  expect(await titles(anna, "mine=all")).toEqual([]);
  // Naming somebody else's picture in a form hasn't made it visible either.
  expect(await statusOf(anna, `/api/files/${picture}`)).toBe(404);
});

test("who may not see a listing gets neither its photos nor what is said about it", async () => {
  const photo = await upload(anna);
  const id = await publish(anna, { photos: [photo] });
  // Tries five ways to a listing: the list, the photo, the activity, a comment and a like. The
  // results keep this order, so they can be compared with `open` and `hidden` as a whole.
  const seen = async (who: TestBrowser) => [
    (await titles(who, `listing=${id}`)).length,
    await statusOf(who, `/api/files/${photo}`),
    await statusOf(who, `/api/listing-activity?listing=${id}`),
    (await who.post("/api/listing-comment", { listing: id, body: "?" })).status,
    (await who.post("/api/listing-like", { listing: id, active: true })).status,
  ];
  const [open, hidden] = [
    [1, 200, 200, 200, 200],
    [0, 404, 404, 404, 404],
  ];
  expect([await seen(boris), await seen(vera)]).toEqual([open, open]);
  // Anna is the one who blocks, and it is Boris who loses sight of her listing.
  await anna.post("/api/privacy", { kind: "blocks", peer: boris.account, active: true });
  expect([await seen(boris), await seen(vera)]).toEqual([hidden, open]);
  // The term is 30 days and `publish` has already added a second, so it has run out.
  world.clock.now += 30 * dayMs;
  // The author can still read her expired listing. The slice leaves out the comment and the like,
  // as this is about reading.
  expect([await seen(vera), (await seen(anna)).slice(0, 3)]).toEqual([hidden, [1, 200, 200]]);

  const request = { ad_requested: true, advertiser: "ИП Белова" };
  // The name is trimmed before it is checked, so a space counts as missing.
  expect((await send(anna, { ...request, advertiser: " " })).status).toBe(400);
  // A listing that waits for its advertising is shown to its author but not to Vera.
  const waiting = await publish(anna, request);
  expect((await anna.get(`/api/listings?listing=${waiting}`)).body).toMatchObject([{ status: "pending_ad" }]);
  expect(await titles(vera, `listing=${waiting}`)).toEqual([]);
});

test("the lists know own listings of every state and liked ones, however many are newer", async () => {
  const old = await publish(vera, { title: "Старая" });
  const closed = await publish(boris, { title: "Снятая" });
  const gone = await publish(vera, { title: "Проданная" });
  for (const listing of [old, gone]) await boris.post("/api/listing-like", { listing, active: true });
  // Boris closes his listing twice, and both requests succeed.
  for (const [who, id] of [[boris, closed] as const, [boris, closed] as const, [vera, gone] as const])
    expect((await who.post("/api/listings/close", { id })).status).toBe(200);
  expect((await boris.post("/api/listings/close", { id: old })).status).toBe(403);
  // One statement adds 600 active listings. Each is n milliseconds newer than the clock, so "n600"
  // is the newest and all of them are newer than the three above.
  world.service.run(
    `with recursive numbers (n) as (select 1 union all select n + 1 from numbers where n < 600)
     insert into listings (id, owner, status, kind, category, title, body, price, seller_type, item_condition,
       rental_period, publication_days, created)
     select 'n' || n, ?, 'active', 'Ищу', 'Работа', 'n' || n, '', 1, 'personal', 'new', 'daily', 30, ? + n from numbers`,
    anna.account,
    world.clock.now,
  );
  // The newest 500 are joined by two that are older: his own closed listing and the active one he
  // has liked, 502 in all. "Проданная" is liked too, but it is closed and belongs to Vera.
  const all = await titles(boris, "mine=all");
  expect([all.length, all[0], all.slice(-2)]).toEqual([502, "n600", ["Снятая", "Старая"]]);
  expect(await titles(boris, "mine=1")).toEqual(["Снятая"]);
  // The list ends at 500 even though more are active, and a parameter can lower that.
  expect(await titles(boris)).toHaveLength(500);
  expect(await titles(boris, "limit=2")).toEqual(["n600", "n599"]);
  expect(await titles(boris, `owner=${vera.account}`)).toEqual(["Старая"]);
});

test("searching by words, kind, category, audience and place", async () => {
  // Published from oldest to newest, so results with several titles read in reverse: "Уроки",
  // "Курьер", "Кушетка".
  await publish(anna, { title: "Кушетка", audiences: ["salons", "it"], category: "Бьюти" });
  await publish(anna, { title: "Курьер", kind: "Работа", category: "Доставка", country: "", city: "Москва" });
  await publish(anna, { title: "Уроки", kind: "Услуга", category: "Другое", country: "Весь мир", city: "" });
  // Words and cities match regardless of case, and "beauty" includes the audience "salons". A
  // listing for the whole world is found in every country and city tried here. "Курьер" has no
  // country and so is found under "Россия", but its city rules it out for "Пермь".
  const cases: [query: string, ...found: string[]][] = [
    ["q=КУШ", "Кушетка"],
    ["q=вёсла отдам", "Уроки", "Курьер", "Кушетка"],
    ["kind=Работа", "Курьер"],
    // the list's own parameter follows the one from the form
    ["category=Бьюти&category=Доставка", "Кушетка"],
    ["audience=beauty", "Кушетка"],
    ["city=казань ", "Уроки", "Кушетка"],
    ["country=Россия", "Уроки", "Курьер", "Кушетка"],
    ["country=Россия&city=Пермь", "Уроки"],
  ];
  // The query stands on both sides, so that a failure names its case.
  for (const [query, ...found] of cases) expect([query, await titles(vera, query)]).toEqual([query, found]);
});

test("a listing is found by its author's name and nickname, and can be left out for him", async () => {
  await publish(anna);
  await publish(boris, { title: "Вёсла" });
  world.service.run("update accounts set nickname = 'ladoga' where id = ?", boris.account);
  // With `others=1` Anna's own listing is left out, though it would match as well.
  expect(await titles(anna, "others=1")).toEqual(["Вёсла"]);
  // The word "вёсла" alone would also find Anna's listing, whose text contains it. The beginning
  // of the nickname narrows the search to Boris.
  for (const words of ["борис", "@ladoga", "вёсла @lad"]) expect(await titles(vera, `q=${words}`)).toEqual(["Вёсла"]);
});

test("distances lead to the neighbourhood, never to the door", async () => {
  // The first two places are roughly a kilometre apart, yet from a point between them both are
  // expected at distance 0.
  await publish(anna, { title: "Дом", lat: 55.7961, lng: 49.1064 });
  await publish(anna, { title: "Сосед", lat: 55.8039, lng: 49.1136 });
  await publish(anna, { title: "Дача", lat: 56.1, lng: 49.1 });
  await publish(anna, { title: "Без места" });
  const search = async (lat: number, lng: number, radius: number | string) =>
    (await vera.get(`/api/listings?lat=${lat}&lng=${lng}&radius=${radius}`)).body.map(
      ({ title, distance }: { title: string; distance: number }) => [title, distance],
    );
  // The nearest come first, and of two equal distances the newer listing. "Дача" lies 0.3 degrees
  // of latitude to the north, about 33.4 km. The listing without a place is missing.
  expect(await search(55.8, 49.11, 50)).toEqual([
    ["Сосед", 0],
    ["Дом", 0],
    ["Дача", 33.4],
  ]);
  // Searching from the very coordinates given for "Дом" finds nothing within 300 metres, because
  // the listing is placed at a coarser point about half a kilometre away.
  expect((await search(55.7961, 49.1064, 0.3)).length).toBe(0);
  // With an empty radius distance excludes nothing, so the listing without a place is back.
  expect((await search(55.8, 49.11, "")).length).toBe(4);
});

test("an edit that stands is a success, one that comes too late changes nothing", async () => {
  const id = await publish(anna);
  // Stays the same for all edits below and so describes the listing before the first of them.
  const expected = { title: "Лодка", body: "Вёсла отдам", price: 12000 };
  const edit = (price: string, who = anna) =>
    who.post("/api/listings/edit", {
      id,
      title: "Лодка",
      body: "Вёсла отдам",
      price,
      audiences: ["it"],
      expected,
    });
  // The second edit still expects 12,000, but it succeeds because the stored listing already
  // equals what it asks for.
  for (const _ of [1, 2]) expect((await edit("11999.5")).body).toMatchObject({ price: 11999.5, audiences: ["it"] });
  // Now 11,999.5 is stored, which is neither the wanted 9,000 nor the expected 12,000. Boris is
  // refused earlier, as the listing isn't his.
  expect([(await edit("9000")).status, (await edit("9000", boris)).status]).toEqual([409, 403]);
  // Half a kopeck can't be stored.
  expect((await edit("1.005")).status).toBe(400);
  expect((await vera.get(`/api/listings?listing=${id}`)).body).toMatchObject([{ price: 11999.5 }]);
});

test("whoever changes the price in an older window takes back nothing that was changed in a newer one", async () => {
  const id = await publish(anna);
  // These fields are sent with each edit, also when only the price is meant to change. That is how
  // an older window could reset the audiences.
  const before = { title: "Лодка", body: "Вёсла отдам", audiences: [], product_group: "general", promotion_text: "" };
  const expected = { ...before, price: 12000, property_role: "unspecified" };
  const edit = async (changes: object) =>
    (await anna.post("/api/listings/edit", { id, ...before, price: "12000", expected, ...changes })).status;
  expect(await edit({ audiences: ["it"] })).toBe(200);
  // Nobody else has touched the price, but this form still expects no audiences and would remove
  // "it".
  expect(await edit({ price: "9000" })).toBe(409);
  // The same price passes once the form knows the current audiences.
  expect(await edit({ price: "9000", audiences: ["it"], expected: { ...expected, audiences: ["it"] } })).toBe(200);
  expect((await vera.get(`/api/listings?listing=${id}`)).body).toMatchObject([{ price: 9000, audiences: ["it"] }]);
});

test("calls are offered to those alone whose calls the owner takes", async () => {
  await publish(anna);
  // Reads the flag as the list shows it to this person. The listing itself allows calls
  // throughout, so the differences come from Anna's preferences.
  const allowed = async (who: TestBrowser) => (await who.get("/api/listings")).body[0].allow_calls;
  await anna.post("/api/communication-preferences", { peer: boris.account, calls: false, voice: true });
  expect([await allowed(boris), await allowed(vera), await allowed(anna)]).toEqual([false, true, true]);
  // The peer "*" stands for everybody. Anna's own view of her listing stays unaffected.
  await anna.post("/api/communication-preferences", { peer: "*", calls: false, voice: true });
  expect([await allowed(vera), await allowed(anna)]).toEqual([false, true]);
});

test("the samples show a listing of each kind, and one in the paid strip, also next year", async () => {
  // Removes the three people from `beforeEach`, so that the samples are added to a service without
  // accounts.
  world.service.run("delete from accounts");
  addSamples(world.service);
  // 400 days exceed a term such as 30 days, so the samples must stay visible for longer than an
  // ordinary listing.
  world.clock.now += 400 * dayMs;
  const dima = world.person("Дима");
  // No two points on Earth are more than about 20,000 km apart, so this radius excludes no listing
  // that has a place.
  const { body } = await dima.get("/api/listings?lat=55.79&lng=49.12&radius=40000");
  expect(new Set(body.map(({ kind }: { kind: string }) => kind))).toEqual(new Set(listingKinds));
  // The first photo of any sample will do. It has to be readable for a newcomer, not just named in
  // the list.
  const [photo] = body.flatMap(({ photos }: { photos: string[] }) => photos);
  expect(await statusOf(dima, `/api/files/${photo}`)).toBe(200);
  const { body: featured } = await dima.get("/api/listings/beauty-featured");
  expect(featured).toMatchObject([{ category: "Бьюти", feature_expires: expect.any(Number) }]);
});
