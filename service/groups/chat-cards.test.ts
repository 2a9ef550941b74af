/*
 * Takes the polls and events of a group through their life as four people: the owner of the group,
 * two members and an outsider. The fixtures carry the fixed ids "p1" and "e1", which are also the
 * ids of the messages that announce them, and the helpers for answers rely on these. The first
 * tests treat what is special to one kind; the block at the end runs the rules on access,
 * deletion, hiding and channels for both kinds with the same code. Time passes by moving the
 * world's clock, not by waiting.
 */
import { beforeEach, describe, expect, test } from "vitest";
import { runHourly } from "../server";
import { openTestService, type TestBrowser } from "../test-service";

let world: ReturnType<typeof openTestService>;
let owner: TestBrowser;
let boris: TestBrowser;
let vera: TestBrowser;
let stranger: TestBrowser;
let target: string;

const hour = 3_600_000;

beforeEach(async () => {
  world = openTestService();
  // The names stand in the order of the variables. Глеб doesn't join the group below, and the
  // tests on outsiders depend on that.
  [owner, boris, vera, stranger] = ["Анна", "Борис", "Вера", "Глеб"].map(world.person) as [
    TestBrowser,
    TestBrowser,
    TestBrowser,
    TestBrowser,
  ];
  const group = { title: "Поход", topic: "Лес", format: "Чат", access: "open", description: "Идём" };
  target = (await owner.post("/api/groups", { requestId: "r", ...group })).body.id;
  for (const who of [boris, vera]) await who.post("/api/groups/join", { group: target });
});

/**
 * A function and not a constant, because `target` is new for each test. `more` comes last, so it
 * can replace any field.
 */
const poll = (more: Record<string, unknown> = {}) => ({
  action: "create",
  id: "p1",
  scope: "group",
  target,
  question: "Где ночуем?",
  multiple: false,
  options: ["У мыса", "Турбаза"],
  ...more,
});
/**
 * Starts in one hour and lasts another. The clock is read at the call, so the times suit the
 * moment at which the event is made.
 */
const event = (more: Record<string, unknown> = {}) => ({
  action: "create",
  id: "e1",
  scope: "group",
  target,
  title: "Сбор",
  location: "Под часами",
  description: "",
  startsAt: world.clock.now + hour,
  endsAt: world.clock.now + 2 * hour,
  ...more,
});
/**
 * The key `question` tells a poll from an event, so even a poll with a blank question has to carry
 * it.
 */
const make = (who: TestBrowser, card: Record<string, unknown>) =>
  who.post(`/api/chat-${"question" in card ? "polls" : "events"}`, card);
/**
 * Without options this sends an empty list, which takes the vote back. It wraps its arguments in
 * an array, so a selection that is no list has to be posted by hand.
 */
const vote = (who: TestBrowser, ...selection: unknown[]) =>
  who.post("/api/chat-polls", { action: "vote", id: "p1", selection });
/**
 * A null status takes the answer back.
 */
const respond = (who: TestBrowser, status: unknown) =>
  who.post("/api/chat-events", { action: "respond", id: "e1", status });
const list = async (who: TestBrowser, kind: string) =>
  (await who.get(`/api/chat-${kind}?scope=group&target=${target}`)).body;
const page = async (who: TestBrowser) => (await who.get(`/api/thread?scope=group&target=${target}&window=1`)).body;

test("a poll is announced once, and counts what people chose last", async () => {
  // The same request twice is one poll: both get 200, and the history below holds a single
  // message. The same id with another question is a conflict.
  for (const _ of [1, 2]) expect((await make(boris, poll())).status).toBe(200);
  expect(await make(boris, poll({ question: "Когда?" }))).toMatchObject({
    status: 409,
    body: { code: "request-taken" },
  });
  const body = "Опрос: Где ночуем?\n• У мыса\n• Турбаза";
  expect((await page(vera)).messages).toMatchObject([{ id: "p1", sender: boris.account, body }]);

  // Вера repeats 0 and then moves to 1, so her last choice alone counts. The owner takes his vote
  // back in the next step. That leaves Борис on 0 and Вера on 1: two voters, and one vote for each
  // option.
  for (const [who, choice] of [
    [owner, 0],
    [boris, 0],
    [vera, 0],
    [vera, 0],
    [vera, 1],
  ] as const)
    await vote(who, choice);
  expect((await vote(owner)).body).toMatchObject({
    id: "p1",
    scope: "group",
    target,
    owner: boris.account,
    voters: 2,
    closed: false,
  });
  expect((await list(vera, "polls"))[0].options).toEqual([
    { index: 0, text: "У мыса", count: 1, selected: false },
    { index: 1, text: "Турбаза", count: 1, selected: true },
  ]);
});

test("an event may take months", async () => {
  const course = event({ endsAt: world.clock.now + 300 * 24 * hour });
  expect((await make(boris, course)).status).toBe(200);
  expect(await list(vera, "events")).toMatchObject([{ endsAt: course.endsAt }]);
});

test("a forwarded event says when and where", async () => {
  // Months count from 0 in Date.UTC, so 11 is December. 15:00 UTC is 18:00 in Moscow, which is the
  // time the forwarded text must name.
  await make(boris, event({ startsAt: Date.UTC(2030, 11, 25, 15), endsAt: Date.UTC(2030, 11, 25, 17) }));
  const copy = { action: "forward", scope: "group", target, destinationScope: "group", destination: target };
  await vera.post("/api/message-action", { ...copy, message: "e1", requestId: "r1" });
  const { messages } = await page(owner);
  expect(messages.at(-1)).toMatchObject({
    forwarded: 1,
    body: "Мероприятие: Сбор\n25 декабря 2030 г. в 18:00 по Москве\nПод часами",
  });
});

test("one person counts as one voter, however many options he takes", async () => {
  await make(boris, poll({ multiple: true }));
  // Option 1 is named twice but counted once, and two chosen options still make one voter.
  expect((await vote(vera, 0, 1, 1)).body).toMatchObject({ voters: 1, options: [{ count: 1 }, { count: 1 }] });
});

test("after its end a poll takes no new answer, and knows the old ones again", async () => {
  await make(boris, poll());
  await vote(vera, 0);
  // Вера created neither the poll nor the group, so she can't close it.
  expect((await vera.post("/api/chat-polls", { action: "close", id: "p1" })).status).toBe(403);
  // the creator of the group can close it, too
  for (const who of [owner, boris])
    expect((await who.post("/api/chat-polls", { action: "close", id: "p1" })).body.closed).toBe(true);
  // The poll has closed with Вера on 0. Another option and a withdrawal would both change that and
  // are refused, while repeating the stored answer succeeds, so a request sent again after the end
  // doesn't fail.
  expect((await vote(vera, 1)).status).toBe(409);
  expect((await vote(vera)).status).toBe(409);
  expect((await vote(vera, 0)).body.options[0]).toMatchObject({ count: 1, selected: true });
});

test("an event counts the answers until it is over or cancelled", async () => {
  await make(boris, event());
  await respond(vera, "going");
  await respond(owner, "maybe");
  // The new answer replaces "maybe": with Вера that makes two who go and nobody undecided.
  expect((await respond(owner, "going")).body).toMatchObject({
    counts: { going: 2, maybe: 0, declined: 0 },
    response: "going",
    cancelled: false,
    owner: boris.account,
  });
  expect((await respond(vera, null)).body).toMatchObject({ counts: { going: 1 }, response: null });
  // The clock now stands exactly at endsAt, which already counts as over. Вера has withdrawn, so
  // "going" would be a change and gets 409; for the owner it repeats what is stored and gets 200.
  world.clock.now += 2 * hour;
  expect((await respond(vera, "going")).status).toBe(409);
  expect((await respond(owner, "going")).status).toBe(200);
  expect((await vera.post("/api/chat-events", { action: "cancel", id: "e1" })).status).toBe(403);
  // The owner of the group didn't create this event but can cancel it, and a second cancellation
  // is answered like the first.
  for (const _ of [1, 2])
    expect((await owner.post("/api/chat-events", { action: "cancel", id: "e1" })).body.cancelled).toBe(true);
  expect((await list(vera, "events"))[0]).toMatchObject({ title: "Сбор", cancelled: true, counts: { going: 1 } });
});

// The cards are functions because this table is built before beforeEach sets the world and the
// target. Some times sit right at a limit: a start equal to now, an end equal to the start, and an
// end 365 days and one hour after the start. 9e15 lies beyond 8.64e15 milliseconds, the last
// moment that a Date can hold.
test.each([
  ["one option", () => poll({ options: ["Да"] })],
  ["options that differ in their capitals only", () => poll({ options: ["Да", " да "] })],
  ["an empty option", () => poll({ options: ["Да", " "] })],
  ["a long option", () => poll({ options: ["Да", "я".repeat(101)] })],
  ["a blank question", () => poll({ question: " " })],
  ["a blank title", () => event({ title: " " })],
  ["a start that has passed", () => event({ startsAt: world.clock.now })],
  ["no time between start and end", () => event({ endsAt: world.clock.now + hour })],
  ["a mistyped year of the end", () => event({ endsAt: world.clock.now + (2 + 365 * 24) * hour })],
  ["an end that no date can name", () => event({ endsAt: 9e15 })],
  ["no times", () => event({ startsAt: null, endsAt: "завтра" })],
])("%s is refused", async (_, card) => {
  expect((await make(boris, card())).status).toBe(400);
  // A refused card must not leave its announcement behind.
  expect((await page(boris)).messages).toEqual([]);
});

test("a vote names options that are there, and one of them where one is asked for", async () => {
  await make(boris, poll());
  // The poll has the indexes 0 and 1 and takes one answer. So these are an index above the range,
  // one below it, a fraction, two answers at once, and a string in place of a list.
  for (const selection of [[2], [-1], [0.5], [0, 1], "0"])
    expect([selection, (await vera.post("/api/chat-polls", { action: "vote", id: "p1", selection })).status]).toEqual([
      selection,
      400,
    ]);
});

test("the history tells of a change that can be seen, and of no other", async () => {
  await make(boris, poll());
  await make(boris, event());
  expect((await page(vera)).cards).toEqual({ polls: 1, events: 1 });
  // The second round repeats the answers of the first and changes nothing, so each number rises
  // from 1 to 2 and not to 3.
  for (const _ of [1, 2]) {
    await vote(vera, 0);
    await respond(vera, "going");
  }
  expect((await page(vera)).cards).toEqual({ polls: 2, events: 2 });
});

// `answer` is what a member may do with a card, `end` is what closes or cancels it. Both name the
// id of the matching fixture.
describe.each([
  ["polls", { action: "vote", id: "p1", selection: [0] }, { action: "close", id: "p1" }],
  ["events", { action: "respond", id: "e1", status: "going" }, { action: "cancel", id: "e1" }],
])("%s", (kind, answer, end) => {
  const path = `/api/chat-${kind}`;
  const card = () => (kind === "polls" ? poll() : event());
  const id = kind === "polls" ? "p1" : "e1";

  // The order of the result is fixed: the list, the card by its id, the answer, the end. The reads
  // may run side by side, but the writes wait for each other, because a card that has ended would
  // refuse the answer.
  async function statuses(who: TestBrowser): Promise<number[]> {
    const reads = [`${path}?scope=group&target=${target}`, `${path}?id=${id}`].map((url) => who.get(url));
    const replies = [...(await Promise.all(reads)), await who.post(path, answer), await who.post(path, end)];
    return replies.map(({ status }) => status);
  }

  test("somebody outside learns nothing and changes nothing", async () => {
    // Taken before the card exists. The reply for the real id must have the same body later, so an
    // outsider can't tell a card that is there from one that isn't.
    const unknown = await stranger.get(`${path}?id=none`);
    await make(boris, card());
    expect(await statuses(stranger)).toEqual([403, 403, 403, 403]);
    expect((await stranger.get(`${path}?id=${id}`)).body).toEqual(unknown.body);
    expect((await make(stranger, { ...card(), id: "x" })).status).toBe(403);
    // the id of one's own conversation doesn't open somebody else's card
    const own = (await stranger.post("/api/chats", { peer: vera.account })).body.id;
    expect((await make(stranger, { ...card(), scope: "chat", target: own })).status).toBe(403);
    expect((await stranger.get(`${path}?scope=chat&target=${own}`)).body).toEqual([]);
  });

  test("whose access has ended is outside", async () => {
    await make(boris, card());
    // The row in members stays and merely ends at this moment, yet all four requests must fail as
    // they do for a stranger.
    world.service.run("update members set expires = ? where account = ?", world.clock.now, vera.account);
    expect(await statuses(vera)).toEqual([403, 403, 403, 403]);
  });

  test.each(["deleted", "expired"])("with a message that is %s its card is gone", async (way) => {
    // The lifetime is one day in milliseconds, and the case "expired" moves the clock by exactly
    // as much.
    await owner.post("/api/chat-options", { scope: "group", target, action: "ttl", value: 86_400_000 });
    await make(boris, card());
    await boris.post(path, answer);
    if (way === "expired") world.clock.now += 86_400_000;
    else await boris.post("/api/message-action", { scope: "group", target, message: id, action: "delete" });
    expect(await list(boris, kind)).toEqual([]);
    // Борис is still a member, so the list answers 200 and is empty. What names the card gets 404,
    // where an outsider would get 403.
    expect(await statuses(boris)).toEqual([200, 404, 404, 404]);
    runHourly(world.service);
    // After the hourly run the row itself must be gone, not just left out of the replies.
    expect(world.service.one(`select id from chat_${kind}`)).toBeUndefined();
  });

  test("the text that announces it stays", async () => {
    await make(boris, card());
    const edit = { scope: "group", target, message: id, action: "edit", body: "Другое", reason: "Другое" };
    // Борис sent the message himself and is refused all the same: a changed text would no longer
    // match its card.
    expect((await boris.post("/api/message-action", edit)).status).toBe(403);
  });

  test("who has hidden the message has hidden the card for himself", async () => {
    await make(boris, card());
    await vera.post("/api/message-action", { scope: "group", target, message: id, action: "hide" });
    expect(await list(vera, kind)).toEqual([]);
    expect(await list(owner, kind)).toHaveLength(1);
  });

  test("in a channel its owner asks and the readers answer", async () => {
    // The group becomes a channel after everybody has joined, so Борис is a plain reader of it: he
    // may answer a card but not make one.
    world.service.run("update chats set format = 'Канал' where id = ?", target);
    expect((await make(boris, card())).status).toBe(403);
    await make(owner, card());
    expect((await boris.post(path, answer)).status).toBe(200);
  });
});
