/*
 * Exercises the live position routes through test browsers, from creation and repeated requests to
 * each way a sharing ends and who may read or move it. Before each test a new service with two
 * people and a chat between them is set up, and the short helpers read these shared variables when
 * called. Time passes only where a test moves world.clock, so end times can be compared exactly.
 * Some tests also run SQL on the service to reach states that the helpers don't offer.
 */
import { beforeEach, expect, test } from "vitest";
import { runHourly } from "../server";
import { openTestService, type TestBrowser } from "../test-service";

let world: ReturnType<typeof openTestService>;
let anna: TestBrowser;
let boris: TestBrowser;
let chat: string;

const path = "/api/chat-live-locations";
const hour = 3_600_000;
/**
 * Serves both as the input of a request and as the expected part of an answer.
 */
const place = { lat: 55.75, lng: 37.62, accuracy: 12 };
/**
 * The fields in more come last and replace any default, so a test can change the id, the scope or
 * a single coordinate.
 */
const start = (who = anna, more: object = {}) =>
  who.post(path, { action: "create", id: "s1", scope: "chat", target: chat, hours: 2, ...place, ...more });
/**
 * The latitude differs from the starting one by default, which lets a test see whether the move
 * was stored.
 */
const move = (who: TestBrowser, sequence: number, lat = 56) =>
  who.post(path, { action: "update", id: "s1", sequence, ...place, lat });
const stop = (who: TestBrowser, id = "s1") => who.post(path, { action: "stop", id });
const read = (who: TestBrowser, id = "s1") => who.get(`${path}?id=${id}`);
const list = (who: TestBrowser, target = chat, scope = "chat") => who.get(`${path}?scope=${scope}&target=${target}`);
const thread = async (who = boris) => (await who.get(`/api/thread?scope=chat&target=${chat}&window=1`)).body;

beforeEach(async () => {
  world = openTestService();
  [anna, boris] = [world.person("Анна"), world.person("Борис")];
  chat = (await anna.post("/api/chats", { peer: boris.account })).body.id;
});

test("a place is shared once, follows its person and is announced by a message", async () => {
  const { body: sharing } = await start();
  expect(sharing).toMatchObject({ id: "s1", owner: anna.account, target: chat, active: true, sequence: 0, ...place });
  // Two hours are 7,200,000 ms after the clock's time, which hasn't moved since the request.
  expect(sharing.endsAt).toBe(world.clock.now + 2 * hour);
  // the answer was lost, and the position has changed before the next try
  expect((await start(anna, { lat: 10 })).body.id).toBe("s1");
  // The hours belong to the compared request, unlike the position: another latitude under the same
  // id passes as a repeat, while 8 hours instead of 2 is a conflict.
  expect((await start(anna, { hours: 8 })).body).toMatchObject({ code: "request-taken" });
  // Three creation requests were sent, but only one message may appear.
  const { messages, cards } = await thread();
  expect(messages.map(({ id, body }: Record<string, string>) => [id, body])).toEqual([
    ["s1", "Геопозиция в реальном времени на 2 ч"],
  ]);

  // The clock moves so that the time of the update differs from the time of creation.
  world.clock.now += 5000;
  const moved = await move(anna, 2);
  expect(moved.body.active).toBe(true);
  // the answer was lost, and the browser has sent the point again
  expect(await move(anna, 2)).toMatchObject({ status: 200, body: moved.body });
  // Number 1 arrives after number 2 and is too old. Its latitude of 50 must not be stored, which
  // the later check for 56 confirms.
  expect((await move(anna, 1, 50)).status).toBe(409);
  expect((await list(boris)).body).toEqual([(await read(boris)).body]);
  expect((await read(boris)).body).toMatchObject({ lat: 56, sequence: 2, updated: world.clock.now });
  expect((await thread()).cards.places).toBeGreaterThan(cards.places);
});

/**
 * Each entry has a name, an action that ends the sharing and the status expected when it is read
 * afterwards, 200 if left out. The helpers act and sessionOf are defined further down, which works
 * because the actions run only inside the tests.
 */
const endings: [string, () => unknown, number?][] = [
  ["a stop", () => stop(anna)],
  ["a deleted message", () => act("delete"), 404],
  ["the end time", () => Object.assign(world.clock, { now: world.clock.now + 2 * hour })],
  ["a sign-out", async () => anna.post("/auth/logout", { expectedSession: await sessionOf(anna) })],
  [
    "a sign-out from another device",
    async () => {
      // The second browser starts with an account of its own. Moving its session to Anna's account
      // makes it another device of hers, from which the first session can then be revoked.
      const other = world.person("Анна");
      const name = "update or ignore sessions set account = ? where account = ?";
      world.service.run(name, anna.account, other.account);
      const rows: { id: string; current: boolean }[] = (await other.get("/auth/sessions")).body;
      const [id, expectedSession] = [rows.find((row) => !row.current)?.id, rows.find((row) => row.current)?.id];
      return other.post("/auth/session-revoke", { id, expectedSession });
    },
  ],
];
const sessionOf = async (who: TestBrowser) => (await who.get("/auth/sessions")).body[0].id;
const act = (action: string, who = anna) =>
  who.post("/api/message-action", { scope: "chat", target: chat, message: "s1", action });

test.each(endings)("after %s nobody reads the point any more", async (_, end, status = 200) => {
  await start();
  // The revision before the end is kept to show later that devices are told about the change.
  const { cards } = await thread();
  await end();
  const { status: given, body } = await read(boris);
  expect(given).toBe(status);
  expect(body.lat ?? null).toBeNull();
  expect(body.active ?? false).toBe(false);
  expect((await list(boris)).body.filter(({ lat }: { lat: number | null }) => lat !== null)).toEqual([]);
  // a late position doesn't restart a finished sharing
  await move(anna, 9);
  expect((await read(boris)).body.lat ?? null).toBeNull();
  // When only the time runs out, nothing sets stopped, so the point may still be stored although
  // reads hide it. The hourly job has to clear it; in the other cases it is already gone.
  runHourly(world.service);
  expect(world.service.one("select lat, lng, accuracy from live_places")).toEqual({
    lat: null,
    lng: null,
    accuracy: null,
  });
  // the end of the time isn't counted as a change, because devices know it
  if (world.clock.now < body.endsAt) expect((await thread()).cards.places).toBeGreaterThan(cards.places);
});

test("a switch of account ends nothing", async () => {
  await start();
  const { service } = world;
  // This detaches the browsers while the sessions themselves remain. A sharing depends on its
  // session, so it is still active once the browsers are attached again.
  service.run("update browsers set session = null");
  expect((await read(boris)).status).toBe(401);
  service.run("update browsers set session = (select id from sessions where browser = hash)");
  expect((await read(boris)).body.active).toBe(true);
});

test("a stop that overtakes the creation, or comes from outside the conversation, holds", async () => {
  expect((await stop(anna)).status).toBe(200);
  // The early stop has used up the id s1 for Anna, so its creation is refused, while s2 isn't
  // affected.
  expect((await start()).status).toBe(409);
  expect((await start(anna, { id: "s2" })).body.active).toBe(true);
  await boris.post("/api/privacy", { kind: "blocks", peer: anna.account, active: true });
  expect((await read(anna, "s2")).status).toBe(403);
  // The block closes the conversation for reading, but its owner can still end the sharing.
  expect((await stop(anna, "s2")).status).toBe(200);
  expect(world.service.one("select lat from live_places")).toEqual({ lat: null });
});

test("who is not in the conversation, or no longer, has no part in it", async () => {
  const group = "g1";
  const { service, clock } = world;
  service.run(
    "insert into chats (id, scope, owner, title, format, created) values (?, 'group', ?, 'Лыжи', 'Чат', 0)",
    group,
    anna.account,
  );
  const add = (who: TestBrowser, expires: number | null) =>
    service.run("insert into members (chat, account, expires) values (?, ?, ?)", group, who.account, expires);
  const late = world.person("Вера");
  const stranger = world.person("Глеб");
  add(anna, null);
  add(boris, null);
  // The membership expires exactly at the current time, which already counts as over.
  add(late, clock.now);
  expect((await start(anna, { scope: "group", target: group })).status).toBe(200);
  expect((await read(boris)).body.lat).toBe(place.lat);

  for (const who of [late, stranger]) {
    expect([(await read(who)).status, (await list(who, group, "group")).status]).toEqual([403, 403]);
    expect((await move(who, 1)).status).toBe(403);
    expect((await start(who, { id: "s3", scope: "group", target: group })).status).toBe(403);
    // A stop from someone else isn't refused, it just has no effect; the last check of this test
    // shows the sharing still active.
    await stop(who);
  }
  // only the owner can move it, and the id of a conversation opens nothing in another one
  expect((await move(boris, 1)).status).toBe(403);
  expect((await start(boris, { scope: "group", target: group })).status).toBe(403);
  await stop(boris);
  expect((await list(anna)).body).toEqual([]);
  expect((await read(boris)).body).toMatchObject({ active: true, ...place });
});

// Each case spoils one field of a valid request. Three hours lie within the numeric range but
// aren't among the periods on offer, and the group scope doesn't fit the id of a chat.
test.each([{ lat: 90.5 }, { lng: null }, { hours: 3 }, { id: "a b" }, { accuracy: -1 }, { scope: "group" }])(
  "a sharing with %o is refused",
  async (more) => {
    expect((await start(anna, more)).status).toBeGreaterThanOrEqual(400);
    // A refusal must not leave the announcing message behind either.
    expect((await thread(anna)).messages).toEqual([]);
  },
);
