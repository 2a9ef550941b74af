/*
 * Drives the listing routes through simulated browsers and checks the statuses and bodies that
 * come back. Before each test a service is opened with three people and one listing of Anna's,
 * whose id is kept in `listing`. The helpers `activity`, `offer` and `decide` read that variable
 * when they are called, so a test that assigns another id to it redirects them too. Several
 * requests are sent twice, to check that a repetition succeeds and leaves no second trace.
 */
import { beforeEach, expect, test } from "vitest";
import { openTestService, type TestBrowser } from "../test-service";

let world: ReturnType<typeof openTestService>;
let anna: TestBrowser;
let boris: TestBrowser;
let vera: TestBrowser;
let listing: string;

/**
 * `allow_messages` is missing on purpose of nothing but brevity: creation stores 1 unless the
 * field is exactly false, so offers are accepted here.
 */
const form = {
  kind: "Ищу",
  category: "Доставка",
  seller_type: "personal",
  item_condition: "unspecified",
  rental_period: "unspecified",
  publication_days: "14",
  title: "Нужен курьер",
  body: "Завтра",
  price: "900",
};
/**
 * The status isn't checked, so a refused listing shows up only in the calls that use its id.
 */
const publish = async (more: object = {}): Promise<string> =>
  (await anna.post("/api/listings", { ...form, ...more })).body.id;

beforeEach(async () => {
  world = openTestService();
  [anna, boris, vera] = [world.person("Анна"), world.person("Борис"), world.person("Вера")];
  listing = await publish();
});

const activity = async (who: TestBrowser) => (await who.get(`/api/listing-activity?listing=${listing}`)).body;
/**
 * The price is text, as a form sends it. Without a `requestId` the route makes up a new one, so a
 * repetition is recognised by its price and text alone.
 */
const offer = async (who: TestBrowser, more: object = {}) =>
  (await who.post("/api/listing-reply", { listing, body: "Готов", price: "850.50", ...more })).status;
/**
 * Naming an `action` makes the same route decide on an offer instead of adding one.
 */
const decide = async (who: TestBrowser, reply: string, action: string) =>
  (await who.post("/api/listing-reply", { listing, reply, action })).status;
const block = (who: TestBrowser, peer: TestBrowser) =>
  who.post("/api/privacy", { kind: "blocks", peer: peer.account, active: true });

test("of two offers one is chosen, and the work is confirmed though the listing is gone and the other side blocked", async () => {
  for (const _ of [1, 2]) expect(await offer(boris, { requestId: "o1" })).toBe(200);
  // The equal offer passes because 850.5 and the text match the stored row. A price of 1 differs,
  // and an author has just one offer per listing.
  expect([await offer(boris), await offer(boris, { price: "1" })]).toEqual([200, 422]);
  expect([await offer(anna), await offer(vera)]).toEqual([403, 200]);
  const { replies } = await activity(anna);
  expect(replies).toMatchObject([
    { author: boris.account, name: "Борис", price: 850.5, body: "Готов", status: "pending" },
    { author: vera.account },
  ]);
  const [first, second] = replies.map(({ id }: { id: string }) => id);
  // An author sees his own offer, not those of his rivals.
  expect((await activity(vera)).replies).toMatchObject([{ id: second }]);

  // Vera is neither the owner nor the author of the first offer, so it isn't found for her. Boris
  // is a party to it, so on the next line he gets 403 for a decision that is Anna's.
  expect(await decide(vera, first, "withdraw")).toBe(404);
  expect([await decide(boris, first, "select"), await decide(anna, first, "complete")]).toEqual([403, 422]);
  for (const _ of [1, 2]) expect(await decide(anna, first, "select")).toBe(200);
  // The selected offer can't be withdrawn any more, while the pending one can.
  expect([await decide(boris, first, "withdraw"), await decide(vera, second, "withdraw")]).toEqual([422, 200]);
  // Closing and blocking come between selection and completion, because an offer that is selected
  // has to outlive both.
  await anna.post("/api/listings/close", { id: listing });
  await block(boris, anna);
  await block(vera, anna);
  for (const _ of [1, 2]) expect(await decide(anna, first, "complete")).toBe(200);
  // Vera's offer was withdrawn, so her block hides it and one reply remains.
  expect(await activity(anna)).toMatchObject({ closed: true, replies: [{ id: first, status: "completed" }] });
});

test("a listing takes comments and reviews as long as it is published, each of them once", async () => {
  // Everybody sends the same key "c". Three requests leave two comments, so the key counts per
  // account.
  const comment = (who: TestBrowser) =>
    who.post("/api/listing-comment", { listing, body: "Куда везти?", requestId: "c" });
  const review = async (who: TestBrowser, rating: number, body = "Быстро") =>
    (await who.post("/api/listing-review", { listing, rating, body })).status;
  for (const who of [boris, boris, anna]) expect((await comment(who)).status).toBe(200);
  // The second review by Boris replaces his first: (4 + 5) / 2 = 4.5 from two reviews.
  expect([await review(boris, 5), await review(boris, 4), await review(vera, 5)]).toEqual([200, 200, 200]);
  // 6 is out of range, while 4.5 is within it but isn't whole.
  expect([await review(anna, 5), await review(vera, 6), await review(vera, 4.5)]).toEqual([403, 400, 400]);
  expect(await activity(vera)).toMatchObject({
    closed: false,
    ratingAverage: 4.5,
    ratingCount: 2,
    comments: [{ name: "Борис", body: "Куда везти?" }, { name: "Анна" }],
  });
  // The average is taken from what the viewer may see. Without the 4 from Boris it is 5 / 1.
  await block(vera, boris);
  expect(await activity(vera)).toMatchObject({ comments: [{ name: "Анна" }], ratingCount: 1, ratingAverage: 5 });

  await anna.post("/api/listings/close", { id: listing });
  // a repeated request succeeds although the listing is closed, because its first answer was lost
  expect([(await comment(boris)).status, await review(boris, 4), await review(boris, 1)]).toEqual([200, 200, 404]);
  // The owner can still open her closed listing, so it is the check for publication that stops
  // her, with 422 instead of 404.
  expect((await anna.post("/api/listing-comment", { listing, body: "Спасибо" })).status).toBe(422);
});

test("what is booked by nights, or takes no messages, takes no offers", async () => {
  listing = await publish({ kind: "Аренда", category: "Недвижимость", rental_period: "daily" });
  expect(await offer(boris)).toBe(422);
  listing = await publish({ allow_messages: false });
  expect(await offer(boris)).toBe(403);
});

test("an offer opens the conversation though the other profile refuses new ones", async () => {
  // SQLite has no booleans, so `json('false')` is needed to store a JSON false instead of the text
  // "false".
  for (const who of [anna, boris])
    world.service.run(
      "update accounts set profile = json_set(profile, '$.allow_messages', json('false')) where id = ?",
      who.account,
    );
  const start = async (who: TestBrowser, peer: TestBrowser, about?: string) =>
    (await who.post("/api/chats", { peer: peer.account, context: "Нужен курьер", listing: about })).status;
  // The listing lets Vera past the profile that has just refused her. Nothing does the same for
  // Anna with Boris yet.
  expect([await start(vera, anna), await start(vera, anna, listing), await start(anna, boris)]).toEqual([
    403, 200, 403,
  ]);
  // A listing that takes no messages opens no way to its owner, and Anna's listing opens none to
  // Boris.
  const silent = await publish({ allow_messages: false });
  expect([await start(vera, anna, silent), await start(vera, boris, listing)]).toEqual([403, 403]);
  await offer(boris);
  expect(await start(anna, boris)).toBe(200);
  // The closed listing no longer helps Vera, but the offer from Boris still connects him with Anna
  // until one blocks the other.
  await anna.post("/api/listings/close", { id: listing });
  expect([await start(vera, anna, listing), await start(boris, anna)]).toEqual([403, 200]);
  await block(boris, anna);
  expect(await start(anna, boris)).toBe(404);
});

test("a discount is offered to those who have saved the listing and can be reached", async () => {
  const quote = (who: TestBrowser, more: object = {}) =>
    who.post("/api/listings/discount-quote", { id: listing, mode: "percent", value: 10, ...more });
  for (const who of [anna, boris, vera]) await who.post("/api/listing-like", { listing, active: true });
  // 10 percent off 90,000 kopecks leaves 81,000. Anna has saved her own listing too, but isn't
  // counted.
  expect((await quote(anna)).body).toMatchObject({ newPriceKopeks: 81_000, recipients: 2, totalKopeks: 10_000 });
  // One recipient is lost through a block and the other through a withdrawn like. A quote for
  // nobody still succeeds.
  await block(vera, anna);
  await boris.post("/api/listing-like", { listing, active: false });
  expect((await quote(anna)).body).toMatchObject({ recipients: 0, totalKopeks: 0 });
  // The discount is one ruble above the price of 900.
  const dear = await quote(anna, { mode: "rubles", value: 901 });
  expect([dear.status, dear.body.error]).toEqual([422, "Скидка должна быть больше нуля и не больше цены"]);
  expect((await quote(boris)).status).toBe(403);

  const feature = async () => (await anna.post("/api/listings/beauty-featured-quote", { id: listing })).status;
  // The listing from `beforeEach` names no audience.
  expect(await feature()).toBe(422);
  listing = await publish({ audiences: ["salons"] });
  expect(await feature()).toBe(200);
});
