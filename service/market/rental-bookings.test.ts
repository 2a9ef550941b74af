/*
 * Plays an owner and two guests against the booking requests of a test service, and checks who
 * gets which nights, at what price, and what each of them sees afterwards. Before each test a new
 * world is opened with a fixed clock and one published flat. `book` only sends a request, while
 * `request` also looks up the new stay and returns a function that confirms or cancels it. Prices
 * are changed directly in the database, between the steps of a stay.
 */
import { beforeEach, expect, test } from "vitest";
import { openTestService, type TestBrowser } from "../test-service";

let world: ReturnType<typeof openTestService>;
/** Anna rents out a flat, and the other two want to stay there. */
let anna: TestBrowser;
let boris: TestBrowser;
let vera: TestBrowser;
/**
 * The helpers read this at the time of the call, so a test can assign another listing to it. A
 * decision function made before that would then send the wrong listing.
 */
let flat: string;

const form = {
  kind: "Аренда",
  category: "Недвижимость",
  seller_type: "personal",
  item_condition: "unspecified",
  rental_period: "daily",
  audiences: [],
  publication_days: "30",
  title: "Студия",
  body: "У парка",
  photos: [],
  price: "2000",
  city: "Казань",
  allow_messages: true,
  allow_calls: true,
};
const publish = async (more: object = {}): Promise<string> =>
  (await anna.post("/api/listings", { ...form, ...more })).body.id;

// A date without a time is parsed as UTC midnight, so today is 2026-03-01 for the service, and a
// stay may begin on that day.
beforeEach(async () => {
  world = openTestService({ now: Date.parse("2026-03-01") });
  [anna, boris, vera] = [world.person("Анна"), world.person("Борис"), world.person("Вера")];
  flat = await publish();
});

/**
 * Without a `requestId` in `more`, the service makes up a new one for each call.
 */
const book = (who: TestBrowser, start: string, end: string, more: object = {}) =>
  who.post("/api/rental-bookings", { listing: flat, start, end, ...more });
const mine = async (who: TestBrowser) => (await who.get("/api/rental-bookings/mine")).body;
const calendar = (who: TestBrowser) => who.get(`/api/rental-bookings?listing=${flat}`);
const states = async (who: TestBrowser) => (await mine(who)).map((row: { status: string }) => row.status);

/** Requests a stay, and returns a function that decides about it. */
async function request(who: TestBrowser, start: string, end: string) {
  expect((await book(who, start, end)).status).toBe(200);
  // The answer to a booking holds no id, so the stay is found by its dates. They must differ from
  // those of the guest's other stays, cancelled ones included.
  const { id } = (await mine(who)).find(
    (row: { start: string; end: string }) => row.start === start && row.end === end,
  );
  return (by: TestBrowser, action: string) => by.post("/api/rental-bookings", { listing: flat, id, action });
}

test("a stay is asked for, confirmed and called off, and both sides see it", async () => {
  // editing a price can add kopecks
  world.service.run("update listings set price = 1999.99 where id = ?", flat);
  // Three nights across the new year, so the total is 3 × 1999.99 = 5999.97.
  const decide = await request(boris, "2026-12-30", "2027-01-02");
  // A pending stay doesn't take its nights yet, and outsiders don't see it under `bookings`.
  expect((await calendar(vera)).body).toEqual({ busy: [], nightly: true, price: 1999.99, bookings: [] });
  // an accepted stay keeps its price
  world.service.run("update listings set price = 5000 where id = ?", flat);

  expect((await decide(anna, "confirm")).status).toBe(200);
  const stay = { start: "2026-12-30", end: "2027-01-02" };
  const booking = {
    id: expect.any(String),
    listing: flat,
    owner: anna.account,
    guest: boris.account,
    guest_name: "Борис",
    title: "Студия",
    city: "Казань",
    ...stay,
    status: "confirmed",
    total: 5999.97,
  };
  expect([await mine(anna), await mine(boris), await mine(vera)]).toEqual([[booking], [booking], []]);
  expect((await calendar(vera)).body).toMatchObject({ busy: [stay], bookings: [] });

  expect((await decide(boris, "cancel")).status).toBe(200);
  expect((await calendar(vera)).body.busy).toEqual([]);
  // Cancelling frees the nights but keeps the row, so both sides still see what became of the
  // stay.
  expect(await states(anna)).toEqual(["cancelled"]);
});

test("two guests want the same night: whoever is confirmed first has it", async () => {
  // The first two share the night of the 11th. The third overlaps only the second, which stays
  // pending and so doesn't stand in its way.
  const first = await request(boris, "2026-03-10", "2026-03-12");
  const second = await request(vera, "2026-03-11", "2026-03-14");
  const next = await request(vera, "2026-03-12", "2026-03-13");
  const answers = await Promise.all([first(anna, "confirm"), second(anna, "confirm")]);
  expect(answers.map(({ status }) => status)).toEqual([200, 409]);
  // the night after a departure is free
  expect((await next(anna, "confirm")).status).toBe(200);
  expect((await book(boris, "2026-03-11", "2026-03-12")).body.error).toBe(
    "Часть этих ночей уже занята. Выберите другие даты.",
  );
  expect((await calendar(anna)).body.busy).toEqual([
    { start: "2026-03-10", end: "2026-03-12" },
    { start: "2026-03-12", end: "2026-03-13" },
  ]);
});

test("the owner closes dates, and opens them again", async () => {
  expect((await book(anna, "2026-03-10", "2026-03-12")).status).toBe(200);
  // Only the night of the 10th is shared, and one is enough for a refusal.
  expect((await book(boris, "2026-03-09", "2026-03-11")).status).toBe(409);
  const [closed] = await mine(anna);
  expect(closed).toMatchObject({ guest: anna.account, status: "blocked", total: null });
  await anna.post("/api/rental-bookings", { listing: flat, id: closed.id, action: "cancel" });
  expect((await book(boris, "2026-03-09", "2026-03-11")).status).toBe(200);
});

test("an answer that was lost is given again, and nothing is done twice", async () => {
  const once = { requestId: "r1" };
  // Both use the same id, so ids have to be kept apart by account. Anna can close the dates
  // because the stay of Boris is only pending.
  for (const who of [boris, anna])
    for (let time = 0; time < 2; time += 1)
      expect((await book(who, "2026-03-10", "2026-03-12", once)).status).toBe(200);
  // the form is sent again with a new id
  expect((await book(boris, "2026-03-10", "2026-03-12")).status).toBe(200);
  // An id stands for one set of dates: with another departure it is refused, not answered as a
  // repetition.
  expect((await book(boris, "2026-03-10", "2026-03-13", once)).body.code).toBe("request-taken");
  expect(await states(boris)).toEqual(["pending"]);

  const decide = await request(vera, "2026-04-10", "2026-04-12");
  for (const action of ["confirm", "confirm", "cancel", "cancel"])
    expect([action, (await decide(anna, action)).status]).toEqual([action, 200]);
  // Only a pending stay can be confirmed, so a cancelled one can't be brought back.
  expect((await decide(anna, "confirm")).status).toBe(409);
});

test("a guest agrees to the price that he has seen, or is told the new one", async () => {
  const seen = { requestId: "r1", price: 2000 };
  await book(boris, "2026-03-10", "2026-03-12", seen);
  world.service.run("update listings set price = 3000.5 where id = ?", flat);
  // his first answer was lost, and he has asked at the old price
  expect((await book(boris, "2026-03-10", "2026-03-12", { ...seen, price: 3000.5 })).status).toBe(200);
  expect((await book(vera, "2026-04-10", "2026-04-12", seen)).body.error).toBe(
    "Цена изменилась: теперь 3\u00A0000,5 ₽ за ночь. Проверьте сумму и отправьте ещё раз.",
  );
  // The refusal hasn't used up the id: the same one works again with the new price.
  expect((await book(vera, "2026-04-10", "2026-04-12", { ...seen, price: 3000.5 })).status).toBe(200);
  // Two nights each: 2 × 2000 for Boris, who asked before the change, and 2 × 3000.5 for Vera.
  expect((await mine(anna)).map(({ total }: { total: number }) => total)).toEqual([4000, 6001]);
  // dates that the owner has closed cost nothing
  expect((await book(anna, "2026-05-10", "2026-05-12", seen)).status).toBe(200);
});

// Malformed or impossible dates give 400, a day that has passed gives 422. The limit is 366
// nights, so a year of 365 fits. It applies to the length of a stay, not to how far ahead it
// begins.
test.each<[string, string, string, number]>([
  ["an empty stay", "2026-03-10", "2026-03-10", 400],
  ["a departure before the arrival", "2026-03-10", "2026-03-09", 400],
  ["a 29th of February that isn't there", "2027-02-28", "2027-02-29", 400],
  ["the 29th of February", "2028-02-29", "2028-03-01", 200],
  ["an arrival yesterday", "2026-02-28", "2026-03-02", 422],
  ["an arrival today", "2026-03-01", "2026-03-02", 200],
  ["a missing day", "2026-03-10", "", 400],
  ["a mistyped year of departure", "2026-03-10", "2062-03-12", 400],
  ["a whole year", "2026-03-10", "2027-03-10", 200],
  ["a year beyond all calendars", "2026-03-10", "20260-03-12", 400],
])("%s", async (_, start, end, status) => {
  expect((await book(boris, start, end)).status).toBe(status);
});

test("only who has to do with a stay decides about it", async () => {
  const decide = await request(boris, "2026-03-10", "2026-03-12");
  expect((await decide(boris, "confirm")).status).toBe(403);
  // Vera has no part in the stay, so for her it doesn't exist. Boris does, and gets 403 for a step
  // that belongs to the owner.
  expect((await decide(vera, "cancel")).status).toBe(404);
  expect(await states(boris)).toEqual(["pending"]);
});

test("what was agreed outlives a block and the end of the offer, a mere request doesn't", async () => {
  const agreed = await request(boris, "2026-03-10", "2026-03-12");
  await agreed(anna, "confirm");
  const asked = await request(vera, "2026-04-10", "2026-04-12");
  for (const { account } of [boris, vera])
    await anna.post("/api/privacy", { kind: "blocks", peer: account, active: true });
  await anna.post("/api/listings/close", { id: flat });

  expect(await states(anna)).toEqual(["confirmed"]);
  expect([await states(boris), (await calendar(boris)).status]).toEqual([["confirmed"], 200]);
  expect([await states(vera), (await calendar(vera)).status]).toEqual([[], 404]);
  // The block hides the request from Anna as well, and what is hidden can't be confirmed.
  expect((await asked(anna, "confirm")).status).toBe(409);
  // His confirmed stay opens the calendar to him, but a new one needs a listing that is still
  // offered.
  expect((await book(boris, "2026-05-10", "2026-05-12")).status).toBe(404);
  expect((await agreed(boris, "cancel")).status).toBe(200);
});

test("a price for a month is agreed upon, and only what is let has a calendar", async () => {
  flat = await publish({ rental_period: "monthly" });
  await request(boris, "2026-03-10", "2026-04-10");
  // Without a price per night no total can be worked out, so none is stored.
  expect((await mine(boris))[0].total).toBeNull();
  expect((await calendar(boris)).body.nightly).toBe(false);
  flat = await publish({ kind: "Продаю" });
  expect((await book(boris, "2026-03-10", "2026-03-12")).status).toBe(422);
});

test("whoever wants to stay there and the owner write to each other, though neither takes new conversations", async () => {
  // Without `json()` the setting would be stored as the text "false" and not as a boolean. There
  // is no `where`, so it applies to all accounts.
  world.service.run("update accounts set profile = json_set(profile, '$.allow_messages', json('false'))");
  const write = async (who: TestBrowser, peer: string) =>
    (await who.post("/api/chats", { peer, context: "Студия" })).status;
  expect(await write(anna, boris.account)).toBe(403);
  // The request is still pending here: asking is enough to open the conversation, in both
  // directions.
  await request(boris, "2026-03-10", "2026-03-12");
  expect([await write(anna, boris.account), await write(boris, anna.account)]).toEqual([200, 200]);
  expect(await write(vera, anna.account)).toBe(403);
});
