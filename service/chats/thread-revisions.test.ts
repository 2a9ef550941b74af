/*
 * Tests the revision that the inbox gives for a chat: it has to grow for each reader whose stored
 * history is out of date, and stay the same for changes that don't concern that history. Every
 * test starts with a new service in which Anna and Boris share one chat, and the helpers reach it
 * through the variables below. The longest test plays a device that stores pages by cursor and
 * asks again only for changed ones, and compares its result with a full reading.
 */
import { beforeEach, expect, test } from "vitest";
import { openTestService, type TestBrowser } from "../test-service";

const kazan = { lat: 55.79, lng: 49.12, accuracy: 15 };

let world: ReturnType<typeof openTestService>;
let anna: TestBrowser;
let boris: TestBrowser;
let chat: { scope: string; target: string };

beforeEach(async () => {
  world = openTestService();
  [anna, boris] = [world.person("Анна"), world.person("Борис")];
  chat = { scope: "chat", target: (await anna.post("/api/chats", { peer: boris.account })).body.id };
  // Awaited one by one, because the second message quotes the first. The id also serves as the
  // text.
  await say("first");
  await say("second", "first");
  await place("create");
});

const say = (id: string, replyTo: string | null = null) =>
  anna.post("/api/thread", { ...chat, id, body: id, media: null, replyTo });
const place = (action: string) =>
  anna.post("/api/chat-live-locations", { ...chat, id: "place", action, hours: 1, sequence: 1, ...kazan });
const act = (who: TestBrowser, action: string, more: object = {}) =>
  who.post("/api/message-action", { ...chat, message: "first", action, ...more });
/**
 * Both messages are Anna's, and receipts for one's own messages are skipped, so only Boris can
 * make this call count.
 */
const read = (who: TestBrowser) =>
  who.post("/api/demo-receipts", { ...chat, state: "read", messages: ["first", "second"] });
/**
 * The pair is in the order Anna, Boris, and so are the expected values in the table. `body[0]` is
 * enough because they have a single chat.
 */
const revisions = async () => {
  const rows = await Promise.all([anna, boris].map((who) => who.get("/api/inbox")));
  return rows.map(({ body }) => body[0].revision as number);
};

const both = [true, true];
// The changes are wrapped in functions, so they run inside the test, after `beforeEach`, and may
// use `rename`, which is declared further down.
test.each<[string, () => unknown, boolean[]]>([
  ["a message", () => say("third"), both],
  ["an edit", () => act(anna, "edit", { body: "Иначе" }), both],
  ["a deletion", () => act(anna, "delete"), both],
  ["a reaction", () => act(boris, "reaction", { emoji: "👍", active: true }), both],
  ["a star", () => act(boris, "favorite", { active: true }), both],
  ["a pin", () => act(boris, "pin", { active: true }), both],
  ["another timer", () => anna.post("/api/chat-options", { ...chat, action: "ttl", value: 86_400_000 }), both],
  ["another name", () => rename("Анна Белова"), both],
  ["a stopped place", () => place("stop"), both],
  ["a receipt", () => read(boris), [true, false]],
  ["looking at it", () => boris.get(`/api/thread?${new URLSearchParams(chat)}`), [false, false]],
  ["a draft", () => anna.post("/api/chat-options", { ...chat, action: "draft", value: "Ещё" }), [false, false]],
  ["a step on the way", () => place("update"), [false, false]],
  ["the same name", () => rename("Анна"), [false, false]],
])("%s", async (_, change, expected) => {
  const before = await revisions();
  await change();
  expect((await revisions()).map((revision, index) => revision > (before[index] ?? 0))).toEqual(expected);
});

const rename = (name: string) =>
  world.service.run("update accounts set profile = json_set(profile, '$.name', ?) where id = ?", name, anna.account);

interface Page {
  messages: { id: string }[];
  nextCursor: string | null;
  changedCursor?: string | null;
}

test("a device that reads again only what has changed holds the same history", async () => {
  // What the device keeps between readings: its pages by cursor and the revision it has caught up
  // with. `asked` counts only the requests of the latest reading.
  const pages = new Map<string, Page>();
  let held = 0;
  let asked = 0;
  /** Reads the history in the way of the offline preparation, and returns what the device has stored then. */
  async function follow(who: TestBrowser): Promise<unknown[]> {
    // The revision is taken before the pages, so a change made during the reading would count as
    // new next time and not be missed.
    const { revision } = (await who.get("/api/inbox")).body[0];
    // Equal to the first cursor, so the newest page is requested on every reading, even if it is
    // stored.
    let changed: string | null = "";
    asked = 0;
    const history: unknown[] = [];
    for (let cursor: string | null = ""; cursor !== null; cursor = pages.get(cursor)?.nextCursor ?? null) {
      // A page is requested when it isn't stored or when the last answer named it as the next
      // changed one. Otherwise the stored copy supplies both the messages and the cursor to go on
      // with.
      if (cursor === changed || !pages.has(cursor)) {
        const query = new URLSearchParams({ ...chat, before: cursor, since: String(held) });
        const page: Page = (await who.get(`/api/thread?${query}`)).body;
        pages.set(cursor, page);
        changed = page.changedCursor ?? null;
        asked += 1;
      }
      // Pages run from the newest to the oldest, so each one goes in front of those already
      // collected.
      history.unshift(...(pages.get(cursor)?.messages ?? []));
    }
    held = revision;
    return history;
  }
  // The yardstick: reads every page without `since` and without the store.
  async function whole(who: TestBrowser): Promise<unknown[]> {
    const history: unknown[] = [];
    for (let before: string | null = ""; before !== null; ) {
      const page: Page = (await who.get(`/api/thread?${new URLSearchParams({ ...chat, before })}`)).body;
      history.unshift(...page.messages);
      before = page.nextCursor;
    }
    return history;
  }

  const sayMany = (name: string, length: number) =>
    Promise.all(Array.from({ length }, (_, number) => say(`${name}${number}`)));
  // Message m1000 quotes m20, so a later edit of m20 changes two places that are far apart in the
  // history.
  for (let number = 0; number < 1200; number++) await say(`m${number}`, number === 1000 ? "m20" : null);
  expect(await follow(anna)).toEqual(await whole(anna));
  // Nothing is stored yet, so this is the number of pages in the whole history.
  expect(asked).toBe(5);

  // The numbers are requests, with the newest page always among them. The receipt takes 3: that
  // page, the one with m500 and the one with "first". The steps build on each other's messages and
  // stored pages, so their order matters.
  const steps: [change: () => unknown, pages: number][] = [
    [() => say("new"), 1],
    // the quote of the message is on the newest pages
    [() => act(anna, "edit", { message: "m20", body: "Иначе" }), 2],
    [() => act(boris, "reaction", { message: "m300", emoji: "👍", active: true }), 2],
    [() => boris.post("/api/demo-receipts", { ...chat, state: "read", messages: ["first", "m500"] }), 3],
    // a short newest page is extended by the one before it
    [() => sayMany("late", 320), 2],
    [() => sayMany("latest", 70), 2],
  ];
  for (const [change, count] of steps) {
    await change();
    expect(await follow(anna)).toEqual(await whole(anna));
    expect(asked).toBe(count);
  }
});

test("a receipt that says nothing new changes nothing", async () => {
  await read(boris);
  // The first reading has already raised the receipts and `read_at`, and the second finds both at
  // their highest.
  const before = await revisions();
  await read(boris);
  expect(await revisions()).toEqual(before);
});

test("the history after a return to a backup has no revision that a device knows", async () => {
  const { db } = world.service;
  const [before = 0] = await revisions();
  // The rollback plays the return to a backup: the device has seen the revision with "lost", but
  // the database no longer knows it.
  db.exec("begin");
  await say("lost");
  const [lost] = await revisions();
  db.exec("rollback");
  // Waits until the clock in milliseconds is past both revisions: with 1000 and 1005 the loop ends
  // at 1007. Revisions are therefore expected to keep pace with the clock and not merely count up
  // from the stored value.
  while (Date.now() <= Math.max(before, Number(lost)) + 1);
  await say("new");
  const [now] = await revisions();
  // With an equal or smaller number the device would take its history for current and keep the
  // lost message.
  expect(now).toBeGreaterThan(Number(lost));
});
