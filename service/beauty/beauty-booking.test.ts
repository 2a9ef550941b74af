/*
 * Checks booking through the HTTP API of a test service: offered times, visits, reviews, the
 * catalogue, conversations about a visit, salon membership and the sample salon. Before each test
 * a fresh world gets one master with two services and two overlapping slots, plus two clients. The
 * tests send requests as these people and compare short answers, and they write to the database
 * directly where a state is easier to set than to reach. Time stands still until a test moves
 * world.clock.now, so the order of requests and clock changes within a test matters.
 */
import { beforeEach, expect, test } from "vitest";
import { openSampleHours } from "../samples/sample-salon";
import { addSamples } from "../samples/samples";
import { openTestService, type TestBrowser } from "../test-service";

/**
 * Months count from zero here, so 5 is June. With a fixed clock, starts such as now + hour are
 * exact and the edges of a period can be tested.
 */
const now = Date.UTC(2026, 5, 10, 6);
const hour = 3_600_000;

let world: ReturnType<typeof openTestService>;
/** Vera is the master, the other two are clients. */
let [vera, anna, boris]: TestBrowser[] = [];

/**
 * Sums up an answer in one string: "ok" for status 200, otherwise the status with the code, or
 * with the error text when there is no code. That is why a missing name shows as "422
 * profile-needed". An undefined person gives status 0, which fails the expectation instead of
 * throwing.
 */
const post = async (person: TestBrowser | undefined, path: string, body: object) => {
  const { status, body: reply } = (await person?.post(`/api/beauty/${path}`, body)) ?? { status: 0, body: {} };
  return status === 200 ? "ok" : `${status} ${reply.code ?? reply.error}`;
};
/**
 * Returns the body whatever the status was, so a refused read shows up as a body of the wrong
 * shape.
 */
const read = async (person: TestBrowser | undefined, path: string) => (await person?.get(`/api/beauty/${path}`))?.body;
const visitsOf = async (person: TestBrowser | undefined) => (await read(person, "visits")) as { id: string }[];
const statuses = async (person: TestBrowser | undefined) =>
  (await visitsOf(person)).map((visit) => (visit as unknown as { status: string }).status);
/**
 * The ids of the slots that this person could book now for the service, in the order the server
 * gives.
 */
const times = async (person = anna, service = "cut") =>
  ((await read(person, `slots?service=${service}`)) as { id: string }[]).map(({ id }) => id);

// Both slots start at now + 1 h with the same master: s1 lasts until now + 2 h, s2 until now + 3
// h. Offers may overlap, and a booking of one of them takes the other away.
beforeEach(async () => {
  world = openTestService({ now });
  [vera, anna, boris] = ["Вера", "Анна", "Борис"].map(world.person);
  await post(vera, "services", { id: "cut", title: "Стрижка", duration: 60, price: 1500 });
  await post(vera, "services", { id: "dye", title: "Окрашивание", duration: 120, price: 4000 });
  await post(vera, "slots", { id: "s1", service: "cut", start: now + hour });
  await post(vera, "slots", { id: "s2", service: "dye", start: now + hour });
});

test("two clients reach for one hour: one gets it, and it is offered again when he cancels", async () => {
  const answers = await Promise.all([
    post(anna, "book", { id: "b1", slot: "s1" }),
    post(boris, "book", { id: "b2", slot: "s1" }),
  ]);
  // Boris still finds the slot open, because the slot query doesn't look at visits. He is refused
  // a step later, when the time itself is taken.
  expect(answers).toEqual(["ok", "422 Мастер в это время занят. Выберите другое."]);
  // the answer was lost, and the page sends the request again
  expect(await post(anna, "book", { id: "b3", slot: "s1" })).toBe("ok");
  // One visit after two successful requests from Anna: b3 has a new key, but book finds her
  // confirmed visit in this slot and returns without making another.
  expect(await statuses(vera)).toEqual(["confirmed"]);
  // the master can't do another service at the same time
  expect([await times(), await times(boris, "dye")]).toEqual([[], []]);
  // The flag booked tells of a visit in this very slot, taken of any visit that fills the master's
  // time. So s2 is taken without being booked.
  expect(await read(vera, "my-slots")).toMatchObject([
    { id: "s1", booked: true, taken: true },
    { id: "s2", booked: false, taken: true },
  ]);
  const [visit] = await visitsOf(anna);
  // The second cancellation changes nothing and still succeeds, as endVisit returns false for a
  // visit that has this status already.
  for (const _ of ["sent", "sent again"])
    expect(await post(anna, "visit-action", { id: visit?.id, action: "cancel" })).toBe("ok");
  expect([await times(), await times(boris, "dye")]).toEqual([["s1"], ["s2"]]);
  // a repeated copy of the first request doesn't book again
  expect(await post(anna, "book", { id: "b1", slot: "s1" })).toBe("ok");
  // The slot is still free after b1 was repeated: the key had been answered before the
  // cancellation, so the booking didn't run again.
  expect(await times()).toEqual(["s1"]);
  // The key b2 was refused above and works now, so a refusal isn't kept as the answer to its key.
  expect(await post(boris, "book", { id: "b2", slot: "s1" })).toBe("ok");
});

test("what can't be booked isn't offered", async () => {
  // The slot is open and has a named master, so the refusal comes from the check that client and
  // owner differ.
  expect(await post(vera, "book", { id: "b0", slot: "s1" })).toMatch(/^422 К себе/);
  await post(vera, "close-slot", { id: "s1" });
  expect([await times(), await post(anna, "book", { id: "b1", slot: "s1" })]).toEqual([
    [],
    "422 Это время больше недоступно. Выберите другое.",
  ]);
  // the closed time is opened again instead of creating another one
  expect(await post(vera, "slots", { id: "s3", service: "cut", start: now + hour })).toBe("ok");
  // The request named s3, but the service already had a slot with this start. That row is switched
  // on again and keeps its id s1.
  expect(await times()).toEqual(["s1"]);
  await vera?.post("/api/privacy", { kind: "blocks", peer: anna?.account, active: true });
  // The block works between the two people: Anna loses the times and the services, while Boris
  // still gets s1.
  expect([await times(), await times(boris), await read(anna, "services")]).toEqual([[], ["s1"], []]);
  expect(await post(anna, "book", { id: "b2", slot: "s1" })).toMatch(/^422/);
  // Now the clock stands exactly at the start of s1. The query asks for start > now, so a time is
  // gone at the very moment it begins.
  world.clock.now += hour;
  expect([await times(boris), await post(boris, "book", { id: "b3", slot: "s1" })]).toEqual([
    [],
    "422 Это время больше недоступно. Выберите другое.",
  ]);
  expect(await post(vera, "slots", { id: "s4", service: "cut", start: now })).toMatch(/^422/);
  // The start lies ahead, so the 404 is about the service: it belongs to Vera, and Boris can't
  // open times for it.
  expect(await post(boris, "slots", { id: "s5", service: "cut", start: now + 9 * hour })).toMatch(/^404/);
});

test("a master knows who comes: a new account has a name first", async () => {
  // Without a profile the account has no name. The slot is found all the same, and needName then
  // refuses before any time is taken.
  world.service.run("update accounts set profile = null where id = ?", anna?.account);
  expect(await post(anna, "book", { id: "b1", slot: "s1" })).toBe("422 profile-needed");
  expect(await visitsOf(vera)).toEqual([]);
});

// The same form is sent twice, without a name and then with one, so the name alone makes the
// difference.
test("a client knows to whom he comes: a master has a name before he offers anything", async () => {
  const name = (profile: string | null) =>
    world.service.run("update accounts set profile = ? where id = ?", profile, boris?.account);
  name(null);
  const shave = { id: "shave", title: "Бритьё", duration: 30, price: 900 };
  expect(await post(boris, "services", shave)).toBe("422 profile-needed");
  name('{"name":"Борис"}');
  expect(await post(boris, "services", shave)).toBe("ok");
});

test("a visit ends when it is over, by its master; a stranger has no part in it", async () => {
  await post(anna, "book", { id: "b1", slot: "s1" });
  const [visit] = await visitsOf(anna);
  const act = (person: TestBrowser | undefined, action = "complete") =>
    post(person, "visit-action", { id: visit?.id, action });
  // The visit hasn't begun yet. Anna is a party but not the master (403), Boris is no party and
  // doesn't learn that the visit exists (404), and Vera has the right but is too early (422).
  expect([await act(anna), await act(boris, "cancel"), await act(vera)].map((answer) => answer.slice(0, 3))).toEqual([
    "403",
    "404",
    "422",
  ]);
  // This is exactly the end of s1, now + 2 h. Completion is refused while end > now, so the last
  // moment already counts as over.
  world.clock.now += 2 * hour;
  expect([await act(vera), await act(vera), await act(anna, "cancel")]).toEqual([
    "ok",
    "ok",
    expect.stringMatching("422"),
  ]);
});

test("one review and one reply of each visit, with photos for the two of them", async () => {
  await post(anna, "book", { id: "b1", slot: "s1" });
  const [visit] = await visitsOf(anna);
  const id = visit?.id;
  // These are the eight bytes of the PNG signature with no picture behind them, which the upload
  // accepts here. With latin1 the first one stays a single byte 0x89; UTF-8 would turn it into
  // two.
  const photo = `data:image/png;base64,${Buffer.from("\x89PNG\r\n\x1a\n", "latin1").toString("base64")}`;
  const review = { id, body: "Отлично", rating: 4, photo, published: true };
  // The visit is still ahead, so there is nothing to review. The same form is accepted below,
  // after the completion.
  expect(await post(anna, "review", review)).toMatch(/^422/);
  world.clock.now += 2 * hour;
  await post(vera, "visit-action", { id, action: "complete" });
  // A reply needs a review to answer, and there is none yet.
  expect(await post(vera, "review-reply", { id, body: "Спасибо", photo: "" })).toMatch(/^422/);
  expect([await post(anna, "review", review), await post(vera, "review", review)]).toEqual([
    "ok",
    expect.stringMatching("403"),
  ]);
  expect(await post(vera, "review-reply", { id, body: "Спасибо", photo })).toBe("ok");
  const shown = async (person = anna) => (await read(person, "visits"))[0];
  const { review_photo: file, reply_photo: answer } = await shown();
  const opens = async (person: TestBrowser | undefined, path: string) => (await person?.fetch(path))?.status;
  // Boris gets 404 although the review is published: the photo stays between the client and the
  // master.
  expect([await opens(vera, file), await opens(anna, answer), await opens(boris, file)]).toEqual([200, 200, 404]);
  // sending the photo's address back keeps it, but the address of somebody else's photo isn't accepted
  expect(await post(anna, "review", { ...review, photo: file, rating: 5 })).toBe("ok");
  // The review was sent a second time with 5 instead of 4 stars. It replaces the first one, and
  // the master's reply survives the change.
  expect(await shown()).toMatchObject({ rating: 5, review_photo: file, reply: "Спасибо", published: true });
  expect(await post(anna, "review", { ...review, photo: answer })).toMatch(/^422/);
  expect(await read(boris, "services?q=стрижка")).toMatchObject([{ reviews: 1, stars: 5, name: "Вера" }]);
  // An empty photo removes the stored one, and an unpublished review no longer counts in the
  // catalogue, though its author still sees it.
  await post(anna, "review", { ...review, photo: "", published: false });
  expect([(await shown()).review_photo, (await read(boris, "services"))[0].reviews]).toEqual([null, 0]);
  // a block leaves existing visits in place, but hides the other side's texts
  await vera?.post("/api/privacy", { kind: "blocks", peer: anna?.account, active: true });
  // Each side keeps its own text and loses the other's, and the names stay visible to both.
  expect([await shown(vera), await shown()]).toMatchObject([
    { client_name: "Анна", review: null, reply: "Спасибо" },
    { master_name: "Вера", review: "Отлично", reply: null },
  ]);
});

// The cases show that price bounds are inclusive (1500 to 1500 finds the haircut, up to 1499 finds
// nothing), that letter case doesn't matter in Russian words, and that the master's name is
// searched too.
test.each([
  ["", 2],
  ["min_price=1500&max_price=1500", 1],
  ["max_price=1499", 0],
  ["city=казань&q=ОКРАШ", 1],
  ["city=Москва", 0],
  ["q=вера", 2],
  ["lat=55.8&lng=49.1&radius=5", 2],
  ["lat=55.8&lng=49.1&radius=1", 0],
])("the catalogue searched by '%s' has %i services", async (query, count) => {
  // The longitude equals that of the queries, so the latitude alone makes the distance: 55.8 -
  // 55.7716 = 0.0284 degrees, about 3.16 km. Exactly computed it would show as 3.2; the expected
  // 3.3 fits a place rounded to 55.77, which is 0.03 degrees or about 3.34 km away.
  const place = { "$.lat": 55.7716, "$.lng": 49.1 };
  for (const [path, value] of Object.entries(place))
    world.service.run("update accounts set profile = json_set(profile, ?, ?) where id = ?", path, value, vera?.account);
  const found = (await read(anna, `services?${query}`)) as { distance: number | null }[];
  expect(found).toHaveLength(count);
  // the distance isn't exact enough to find the address
  if (query.startsWith("lat") && count) expect(found[0]?.distance).toBe(3.3);
});

test("a master who takes no new conversations is written to about a visit", async () => {
  world.service.run(
    "update accounts set profile = json_set(profile, '$.allow_messages', 0) where id = ?",
    vera?.account,
  );
  // The default visit "1" doesn't exist, so naming just any visit doesn't open a conversation.
  const write = async (visit = "1") =>
    (await anna?.post("/api/chats", { peer: vera?.account, context: `Beauty: ${visit}` }))?.status;
  expect([await write(), (await read(anna, "services"))[0].allow_messages]).toEqual([403, false]);
  await post(anna, "book", { id: "b1", slot: "s1" });
  expect(await write((await visitsOf(anna))[0]?.id)).toBe(200);
  const inbox = (await anna?.get("/api/inbox"))?.body as { context: string; notification_section: string }[];
  // The subject is the title of the booked service, not the context text that the client sent.
  expect(inbox).toMatchObject([{ context: "Стрижка", notification_section: "beauty" }]);
});

test("a salon's service is found once its master has accepted, and no more when he has left", async () => {
  const { service } = world;
  service.run("insert into beauty_orgs values ('o', 'Студия', ?, 0)", boris?.account);
  service.run("insert into beauty_branches values ('north', 'o', 'Север', 'Казань, 1')");
  service.run("insert into beauty_members values ('o', ?, 'master', 'invited')", vera?.account);
  // Just the haircut moves to the salon. The dyeing with its slot s2 stays Vera's private service.
  service.run("update beauty_services set org = 'o', branch = 'north' where id = 'cut'");
  // Three counts: services found by the salon's name, free times of the haircut, and Vera's own
  // slots. The last never drops below 1 here, because s2 doesn't depend on the salon.
  const found = async () => [
    (await read(anna, "services?q=студия")).length,
    (await times()).length,
    (await read(vera, "my-slots")).length,
  ];
  const become = (status: string) => service.run("update beauty_members set status = ?", status);
  expect(await found()).toEqual([0, 0, 1]);
  become("accepted");
  expect(await found()).toEqual([1, 1, 2]);
  expect((await read(anna, "services?q=студия"))[0]).toMatchObject({ business_title: "Студия", address: "Казань, 1" });
  await post(anna, "book", { id: "b1", slot: "s1" });
  become("revoked");
  expect(await found()).toEqual([0, 0, 1]);
  // the visits of a master who has left stay with the salon
  const [visit] = await visitsOf(vera);
  // It is the same visit seen by both. The lock concerns the master who has left, so the client
  // can still cancel.
  expect([visit, (await visitsOf(anna))[0]]).toMatchObject([{ locked: true }, { locked: false }]);
  expect(await post(vera, "visit-action", { id: visit?.id, action: "cancel" })).toMatch(/^403/);
  expect(await post(anna, "visit-action", { id: visit?.id, action: "cancel" })).toBe("ok");
});

test("each start finds the sample salon with free hours, and a booked one stays", async () => {
  const { service, clock } = world;
  openSampleHours(service);
  // Removes the people of the common setup, so that the four services counted below come from the
  // samples. Clara is made afterwards for the same reason: she has to outlive this.
  service.run("delete from accounts");
  addSamples(service);
  openSampleHours(service);
  const client = world.person("Клара");
  const free = async () => {
    const services = (await read(client, "services")) as { id: string }[];
    return Promise.all(services.map(async ({ id }) => (await times(client, id)).length));
  };
  const first = await free();
  expect(first).toHaveLength(4);
  expect(Math.min(...first)).toBeGreaterThan(20);
  const [slot] = await times(client, "sample-service-1");
  await post(client, "book", { id: "b1", slot });
  // Thirty days carry the clock past the opened hours, so no service has a free time until they
  // are opened again.
  clock.now += 30 * 24 * hour;
  expect(await free()).toEqual([0, 0, 0, 0]);
  openSampleHours(service);
  expect(Math.min(...(await free()))).toBeGreaterThan(20);
  // Opening new hours must not remove old slots that have visits, since a deleted slot takes its
  // visits with it.
  expect(await visitsOf(client)).toHaveLength(1);
});
