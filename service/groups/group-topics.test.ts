/*
 * Drives the topic routes of a group through requests of test users and checks the replies,
 * statuses and rights. Before each test a new service gets a channel owned by Анна, with Борис as
 * an accepted member. The helpers read the shared variable group at the moment of the call, so a
 * test may put another group there. Time is moved through world.clock.now, and a waiting or ended
 * membership is written straight into the database.
 */
import { beforeEach, expect, test } from "vitest";
import { openTestService, type TestBrowser } from "../test-service";

let world: ReturnType<typeof openTestService>;
let owner: TestBrowser;
let boris: TestBrowser;
let group: string;

const dayMs = 86_400_000;

beforeEach(async () => {
  world = openTestService();
  [owner, boris] = [world.person("Анна"), world.person("Борис")];
  group = await found(owner, "g1");
  await boris.post("/api/groups/join", { group });
});

/**
 * The requestId marks a repeated request, so a founder's second group needs a new one: the owner's
 * first group is g1, and a later one is g3.
 */
async function found(who: TestBrowser, requestId: string, format = "Канал"): Promise<string> {
  const texts = { title: "Переплёт", topic: "Ремёсла", description: "Книги", rules: "", radius: "5" };
  return (await who.post("/api/groups", { requestId, ...texts, format, access: "open" })).body.id;
}

/**
 * The spaces around the title are expected to be gone in the reply. With withDiscussion on, one
 * create adds two topics.
 */
const form = { title: " Клей ", kind: "materials", closed: false, withDiscussion: true };
const create = async (requestId: string, more = {}) =>
  (await owner.post("/api/group-topics/create", { ...form, group, requestId, ...more })).body;
/**
 * The spread of body comes after group, so a caller can aim at another group by naming it in body.
 */
const call = (who: TestBrowser, path: string, body: Record<string, unknown>) =>
  who.post(`/api/group-topics/${path}`, { group, ...body });
const list = async (who: TestBrowser) => (await who.get(`/api/group-topics?group=${group}`)).body;
const read = (who: TestBrowser, topic: string) => who.get(`/api/group-topics/messages?group=${group}&topic=${topic}`);
/**
 * A source message turns the text into a question for the comment route; without one it goes to
 * post.
 */
const say = (who: TestBrowser, topic: string, id: string, sourceMessage: string | null = null) =>
  call(who, sourceMessage ? "comment" : "post", { topic, id, body: "Привет", sourceMessage });

test("a topic is made once, with its discussion, and its materials are asked about", async () => {
  const topic = await create("t1");
  expect(topic).toMatchObject({ requestId: "t1", group_id: group, title: "Клей", kind: "materials", closed: 0 });
  // The repeated request gets the first reply back, with the same id, and a changed title under
  // the same requestId is refused. The list then holds two topics, the materials and their
  // discussion, so neither call has added a row.
  expect(await create("t1")).toEqual(topic);
  expect(await create("t1", { title: "Нитки" })).toMatchObject({ code: "request-taken" });
  expect((await list(boris)).topics).toHaveLength(2);

  expect((await say(owner, topic.id, "m1")).body).toEqual({
    ok: true,
    id: "m1",
    topicId: topic.id,
    sourceMessage: null,
  });
  const question = { ok: true, id: "q1", topicId: topic.comments_topic, sourceMessage: "m1" };
  // The second pass sends the same id and body and must get the same reply; the reading below
  // shows a single message.
  for (const _ of [1, 2]) expect((await say(boris, topic.comments_topic, "q1", "m1")).body).toEqual(question);
  expect((await read(owner, topic.comments_topic)).body).toEqual({
    messages: [
      {
        id: "q1",
        sender: boris.account,
        sender_name: "Борис",
        body: "Привет",
        source_message: "m1",
        source_topic: topic.id,
      },
    ],
    access: { checkedAt: world.clock.now, expiresAt: null },
  });
  // only the discussion of a topic accepts questions about its materials
  const other = await create("t2");
  expect((await say(boris, other.comments_topic, "q2", "m1")).status).toBe(404);
});

test("what is closed to somebody is closed by a direct request, too", async () => {
  const topic = await create("t1");
  await say(owner, topic.id, "m1");
  const [stranger, waiting, late, neighbour] = ["Вера", "Глеб", "Дина", "Егор"].map((name) => world.person(name));
  for (const who of [waiting, late]) await who?.post("/api/groups/join", { group });
  world.service.run("update members set status = 'pending' where account = ?", waiting?.account);
  // An end equal to the current time already counts as over.
  world.service.run("update members set expires = ? where account = ?", world.clock.now, late?.account);
  const foreign = await found(neighbour as TestBrowser, "g2");

  // One body carries the fields that all these calls need, so the status depends on who asks and
  // in which group.
  const about = { topic: topic.id, member: boris.account, sourceMessage: "m1", body: "Привет", expiresAt: null };
  const reads = { "": "member", "/messages": "member", "/topic-access": "owner" };
  // The order matters: configure comes without commentsTopic and so unlinks the discussion, after
  // which comment would answer 404 to the owner and to Борис.
  const writes = {
    create: "owner",
    post: "publisher",
    comment: "member",
    configure: "owner",
    "topic-access/configure": "owner",
    "topic-access/grant": "owner",
    "topic-access/revoke": "owner",
  };
  // Each write takes a new number for its id and requestId, so no call is taken for a repeat of an
  // earlier one.
  let count = 0;
  const status = async (who: TestBrowser, path: string, isRead: boolean, at: string) => {
    if (isRead) return (await who.get(`/api/group-topics${path}?group=${at}&topic=${topic.id}`)).status;
    const ids = { id: `x${++count}`, requestId: `x${count}` };
    const place = path === "comment" ? { topic: topic.comments_topic } : {};
    return (await call(who, path, { ...form, ...about, ...ids, ...place, group: at })).status;
  };
  for (const [calls, isRead] of [[reads, true] as const, [writes, false] as const]) {
    for (const [path, role] of Object.entries(calls)) {
      for (const who of [stranger, waiting, late]) {
        expect([path, await status(who as TestBrowser, path, isRead, group)]).toEqual([path, 403]);
      }
      // the owner of another group can't reach a topic of this one
      if (path !== "" && path !== "create") {
        // The neighbour asks within a group of their own, so membership is no obstacle and the
        // lookup of the topic has to fail. The list and create are left out because they would
        // succeed there.
        expect([path, await status(neighbour as TestBrowser, path, isRead, foreign)]).toEqual([path, 404]);
      }
      // What Борис gets as a plain member. A publisher's route gives 400, since he may read the
      // materials but not write there.
      const refused = { member: 200, publisher: 400, owner: 403 }[role];
      expect([path, await status(boris, path, isRead, group)]).toEqual([path, refused]);
      expect([path, await status(owner, path, isRead, group)]).toEqual([path, 200]);
    }
  }
});

test.each([
  ["Канал", "materials", false, 400],
  ["Канал", "discussion", false, 200],
  ["Форум", "materials", false, 200],
  ["Форум", "discussion", true, 400],
])("a member of a %s writes in %s, closed: %s", async (format, kind, closed, status) => {
  group = await found(owner, "g3", format);
  await boris.post("/api/groups/join", { group });
  // withDiscussion is off because the route refuses it for a topic of kind discussion.
  const topic = await create("t1", { kind, closed, withDiscussion: false });
  // In the first row mayWrite finds a channel, materials and no right to publish, hence 400. In
  // the last row closed decides before the format is looked at.
  expect((await say(boris, topic.id, "m1")).status).toBe(status);
  expect((await say(owner, topic.id, "m2")).status).toBe(200);
});

test("a topic by permission opens for the member's time, and its discussion with it", async () => {
  const topic = await create("t1");
  // Gives canRead in the order of the list. Both topics have the same creation time, so the
  // discussion, inserted first, stands before its materials.
  const open = async () =>
    (await list(boris)).topics.map((one: { access: { canRead: boolean } }) => one.access.canRead);
  await call(owner, "topic-access/configure", { topic: topic.id, restricted: true });
  expect(await open()).toEqual([false, false]);
  for (const id of [topic.id, topic.comments_topic]) expect((await read(boris, id)).status).toBe(403);

  const end = world.clock.now + 2 * dayMs;
  const grant = { topic: topic.id, member: boris.account, expiresAt: end, canPublish: true };
  // An end must lie at least 1 ms ahead and within the upper limit, so the current moment and 9e15
  // are both refused.
  for (const expiresAt of [world.clock.now, 9e15])
    expect((await call(owner, "topic-access/grant", { ...grant, expiresAt })).status).toBe(400);
  await call(owner, "topic-access/grant", grant);
  // The discussion isn't restricted itself; its end comes from the materials that refer to it.
  expect((await read(boris, topic.comments_topic)).body.access).toEqual({
    checkedAt: world.clock.now,
    expiresAt: end,
  });
  const access = { restricted: true, canRead: true, canPublish: true, reminder: { kind: "3days", expiresAt: end } };
  expect((await list(boris)).topics.find((one: { id: string }) => one.id === topic.id).access).toEqual(access);
  expect((await say(boris, topic.id, "m1")).status).toBe(200);
  const settings = async () =>
    (await owner.get(`/api/group-topics/topic-access?group=${group}&topic=${topic.id}`)).body.grants;
  expect(await settings()).toEqual([{ member: boris.account, expiresAt: end, canPublish: true }]);

  // Exactly one day is left, which is not more than dayMs, so the reminder changes from 3days to
  // 1day. The discussion has none, because a reminder goes by the topic's own permission.
  world.clock.now = end - dayMs;
  const reminders = (await list(boris)).topics.map((one: { access: { reminder?: unknown } }) => one.access.reminder);
  expect(reminders).toEqual([undefined, { kind: "1day", expiresAt: end }]);
  // The moment of the end is already outside the term. The row of the permission stays in the
  // table, but the settings leave it out.
  world.clock.now = end;
  expect(await open()).toEqual([false, false]);
  expect((await say(boris, topic.id, "m2")).status).toBe(403);
  expect(await settings()).toEqual([]);

  // A new permission replaces the ended row, and null means that it has no end.
  await call(owner, "topic-access/grant", { ...grant, expiresAt: null });
  expect(await open()).toEqual([true, true]);
  await call(owner, "topic-access/revoke", { topic: topic.id, member: boris.account });
  expect(await open()).toEqual([false, false]);
});

test("a discussion without its materials stays closed to those who couldn't read them", async () => {
  const vera = world.person("Вера");
  await vera.post("/api/groups/join", { group });
  const { id: topic, comments_topic: discussion } = await create("t1");
  const end = world.clock.now + dayMs;
  const grant = (member: string) =>
    call(owner, "topic-access/grant", { topic, member, expiresAt: end, canPublish: false });
  // configure writes closed at each call, so the value goes along with the link.
  const link = (commentsTopic: string | null) => call(owner, "configure", { topic, closed: false, commentsTopic });
  const readers = async () =>
    Promise.all([boris, vera].map(async (who) => (await read(who, discussion)).status === 200));

  await call(owner, "topic-access/configure", { topic, restricted: true });
  await grant(boris.account);
  expect(await readers()).toEqual([true, false]);
  // Without the link the materials no longer limit the discussion, so the permission of Борис is
  // copied to it with its end, and Вера stays outside.
  await link(null);
  expect(await readers()).toEqual([true, false]);
  expect((await read(boris, discussion)).body.access.expiresAt).toBe(end);

  // with its materials it opens to their new readers again
  await link(discussion);
  // This permission is for the materials alone. Вера gets into the discussion because linking it
  // again has lifted its own restriction.
  await grant(vera.account);
  expect(await readers()).toEqual([true, true]);

  // another discussion in its place opens it to nobody, either
  await call(owner, "topic-access/revoke", { topic, member: vera.account });
  await link((await create("t2", { kind: "discussion", withDiscussion: false })).id);
  expect(await readers()).toEqual([true, false]);
});
