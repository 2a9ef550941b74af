/*
 * Drives the sections under channel posts through the service's routes as several people, and
 * reaches into the database where the API has no short way to a state. Before each test a new
 * world gets a channel owned by Анна with one post, "post", all of its sections enabled, and Борис
 * as a member. The helpers aim at that channel and post unless a test says otherwise, so a test
 * states just what differs. Time is the world's own clock, and an expiry equal to its present
 * value counts as passed.
 */
import { beforeEach, expect, test } from "vitest";
import { runHourly } from "../server";
import { openTestService, type TestBrowser } from "../test-service";

let world: ReturnType<typeof openTestService>;
let owner: TestBrowser;
let reader: TestBrowser;
let channel: string;

/**
 * The options route replaces the whole choice and wants all five keys, so tests spread this object
 * and override one. pollId has to be present even when there is no poll: null is accepted,
 * undefined is refused.
 */
const allOn = { comments: true, discuss: true, question: true, direct: true, pollId: null };

/**
 * The title doubles as the request id, which is why each group in a test has a title of its own.
 * Анна sends the request, so she owns every group made here.
 */
async function found(format: string, title: string): Promise<string> {
  const form = { requestId: title, title, topic: "Тема", format, access: "open", description: "О чём", radius: "5" };
  return (await owner.post("/api/groups", form)).body.id;
}
/**
 * The id given here becomes the id of the message, so later steps can name the post without
 * reading the reply.
 */
const publish = (group: string, id: string, body = "Первый снег") =>
  owner.post("/api/thread", { scope: "group", target: group, id, body, media: null });
const choose = (who: TestBrowser, actions: object, post = "post", group = channel) =>
  who.post("/api/channel-posts/options", { group, post, actions });
/**
 * The lane is the last part of the path. The id is a request key that counts per account: "c1"
 * from the reader and "c1" from the owner are two entries, while a repeat by the same person is
 * one.
 */
const write = (who: TestBrowser, id: string, { lane = "comments", post = "post", body = "Красиво" } = {}) =>
  who.post(`/api/channel-posts/${lane}`, { group: channel, post, id, body });
/**
 * `more` is spread last, so it can replace the default group and post or add `before` for an older
 * page.
 */
const get = (who: TestBrowser, name: string, more: Record<string, string> = {}) =>
  who.get(`/api/channel-posts/${name}?${new URLSearchParams({ group: channel, post: "post", ...more })}`);
const rows = async (who: TestBrowser) => (await who.get(`/api/thread?scope=group&target=${channel}`)).body.messages;

// The order matters: the channel must exist before anybody joins it, and the post before its
// buttons are chosen, since the options route answers 404 for an unknown post.
beforeEach(async () => {
  world = openTestService();
  [owner, reader] = [world.person("Анна"), world.person("Борис")];
  channel = await found("Канал", "forest");
  await reader.post("/api/groups/join", { group: channel });
  await publish(channel, "post");
  await choose(owner, allOn);
});

test("only who reads the channel now reaches what stands under its posts", async () => {
  const other = await found("Канал", "sea");
  const group = await found("Чат", "hills");
  await reader.post("/api/groups/join", { group });
  for (const [target, id] of [
    [other, "foreign"],
    [group, "talk"],
    [channel, "deleted"],
    [channel, "expired"],
  ] as const) {
    await publish(target, id);
  }
  // The deleted post gets its buttons first, which shows that a stored row in channel_posts
  // doesn't keep it reachable.
  await choose(owner, allOn, "deleted");
  world.service.run("update messages set expires = ? where id = 'expired'", world.clock.now);
  await owner.post("/api/message-action", { scope: "group", target: channel, message: "deleted", action: "delete" });
  const [stranger, late, refused] = ["Вера", "Глеб", "Дина"].map((name) => world.person(name)) as [
    TestBrowser,
    TestBrowser,
    TestBrowser,
  ];
  for (const who of [late, refused]) await who.post("/api/groups/join", { group: channel });
  // Both people have joined before their rights end, so a row in members alone isn't enough to
  // read the channel.
  world.service.run("update members set expires = ? where account = ?", world.clock.now, late.account);
  world.service.run("update members set status = 'rejected' where account = ?", refused.account);

  // 403 stands for a group that this person can't read, 404 for a readable group without such a
  // post. The post "foreign" gives both: 403 through its own channel, where the reader isn't a
  // member, and 404 through his channel, because the id is looked up within the chat. "talk" is a
  // 404 although he is a member there, as a plain chat has no channel posts.
  const cases: [TestBrowser, { group: string; post: string }, number][] = [
    [stranger, { group: channel, post: "post" }, 403],
    [late, { group: channel, post: "post" }, 403],
    [refused, { group: channel, post: "post" }, 403],
    [reader, { group: other, post: "foreign" }, 403],
    [reader, { group: channel, post: "foreign" }, 404],
    [reader, { group, post: "talk" }, 404],
    [reader, { group: channel, post: "deleted" }, 404],
    [reader, { group: channel, post: "expired" }, 404],
    [reader, { group: channel, post: "none" }, 404],
  ];
  for (const [who, target, status] of cases) {
    for (const name of ["options", "comments", "discussion", "questions", "poll", "direct"]) {
      // The name and the target are compared along with the status so that a failure says which
      // case it was.
      expect([name, target, (await get(who, name, target)).status]).toEqual([name, target, status]);
    }
    for (const name of ["options", "comments", "discussion", "questions"]) {
      // One body serves all four routes: options reads `actions`, the lanes read `id` and `body`.
      // The reader sends the key "c" again with other targets and still expects 403 or 404, so a
      // refused request must not take its key; otherwise 409 would come.
      const body = { ...target, id: "c", body: "Привет", actions: allOn };
      const reply = await who.post(`/api/channel-posts/${name}`, body);
      expect([name, target, reply.status]).toEqual([name, target, status]);
    }
  }
});

test("the owner chooses the buttons, and each reader sees them in the history", async () => {
  const revision = async () => (await reader.get("/api/inbox")).body[0].revision;
  const before = await revision();
  expect((await choose(reader, allOn)).status).toBe(403);
  // A number for a flag, a missing pollId, missing flags and no object at all: none of them may
  // fall back to a default.
  for (const wrong of [{ ...allOn, direct: 1 }, { ...allOn, pollId: undefined }, { comments: true }, null]) {
    expect((await choose(owner, wrong as object)).status).toBe(400);
  }
  expect((await choose(owner, { ...allOn, pollId: "elsewhere" })).status).toBe(404);
  await choose(owner, allOn);
  expect(await revision()).toBe(before);

  const actions = { ...allOn, discuss: false };
  expect((await choose(owner, actions)).body).toMatchObject({ group: channel, post: "post", actions });
  expect(await revision()).toBeGreaterThan(before);
  const counts = { comments: 0, discussion: 0, questions: 0 };
  expect((await rows(reader))[0].channelPostActions).toEqual({ ...actions, canConfigure: false, counts });
  expect((await rows(owner))[0].channelPostActions).toMatchObject({
    canConfigure: true,
    comments: true,
    direct: false,
  });
  const access = { checkedAt: world.clock.now, expiresAt: null };
  const source = { preview: "Первый снег" };
  expect((await get(reader, "options")).body).toMatchObject({
    actions,
    canConfigure: false,
    canDirect: true,
    access,
    source,
  });
  expect((await get(owner, "options")).body).toMatchObject({ canConfigure: true, canDirect: false });
  // a closed section is also closed for direct requests
  expect((await write(reader, "c1", { lane: "discussion" })).status).toBe(403);
  expect((await get(reader, "discussion")).status).toBe(403);
});

test("a comment stands once, is counted, and makes nobody read the history again", async () => {
  const { revision } = (await reader.get("/api/inbox")).body[0];
  // The repeat is answered with 200 as well but adds nothing, as the count of 1 below shows. The
  // same key with another text is a conflict.
  for (let time = 0; time < 2; time++) expect((await write(reader, "c1")).status).toBe(200);
  const changed = await write(reader, "c1", { body: "Иначе" });
  expect([changed.status, changed.body.code]).toEqual([409, "request-taken"]);
  expect((await write(reader, "c2", { body: "  " })).status).toBe(400);
  await write(owner, "c1", { lane: "questions", body: "Где это?" });
  expect((await get(owner, "comments")).body).toEqual({ comments: [{ name: "Борис", body: "Красиво" }], next: null });
  expect((await rows(reader))[0].channelPostActions.counts).toEqual({ comments: 1, discussion: 0, questions: 1 });
  expect((await reader.get("/api/inbox")).body[0].revision).toBe(revision);
});

test("a lane of 10,000 comments comes page by page, the newest first", async () => {
  const { service } = world;
  // The rows go straight into the table and bypass addComment, so comments_count stays 0 here; the
  // test looks at paging alone.
  service.atomic(() => {
    for (let number = 0; number < 10_000; number++) {
      service.run(
        "insert into channel_comments (post, lane, author, body) values ('post', 'comments', ?, ?)",
        reader.account,
        String(number),
      );
    }
  });
  const bodies: string[] = [];
  let next: Record<string, string> | null = {};
  // `next` is handed back as it came. Three pages of 30 reach the bound of 90: 9999 to 9970, 9969
  // to 9940, 9939 to 9910. Were `next` null too early, the loop would end and the comparison fail.
  while (next && bodies.length < 90) {
    const page: { comments: { body: string }[]; next: Record<string, string> | null } = (
      await get(reader, "comments", next)
    ).body;
    bodies.push(...page.comments.map(({ body }) => body));
    next = page.next;
  }
  expect(bodies).toEqual(Array.from({ length: 90 }, (_, index) => String(9999 - index)));
  // Row numbers begin at 1, so two entries lie below 3. That is less than a page, and nothing
  // older follows.
  expect((await get(reader, "comments", { before: "3" })).body.next).toBeNull();
});

test("the author is written to only where the button and his settings allow it", async () => {
  expect((await get(reader, "direct")).body).toEqual({ peer: owner.account, source: { message: "Первый снег" } });
  expect((await get(owner, "direct")).status).toBe(403);
  // json(?) stores a real JSON boolean. Bound as plain text, "true" would become a JSON string,
  // which an SQL condition takes for false.
  const allow = (value: string) =>
    world.service.run(
      "update accounts set profile = json_set(profile, '$.allow_messages', json(?)) where id = ?",
      value,
      owner.account,
    );
  allow("false");
  expect((await get(reader, "options")).body.canDirect).toBe(false);
  expect((await get(reader, "direct")).status).toBe(403);
  // The setting is restored first, so that the next 403 can come from the button alone.
  allow("true");
  await choose(owner, { ...allOn, direct: false });
  expect((await get(reader, "direct")).status).toBe(403);
});

test("a post leads to a poll of its own channel, for as long as that is there", async () => {
  // A poll is announced by a message with the same id, which is why message-action can delete it
  // further down.
  const create = (target: string, id: string) =>
    owner.post("/api/chat-polls", {
      action: "create",
      id,
      scope: "group",
      target,
      question: "Едем?",
      options: ["Да", "Нет"],
      multiple: false,
    });
  const other = await found("Канал", "sea");
  await create(other, "foreign");
  await create(channel, "poll");
  // "foreign" is a poll, but of another channel of the same owner; "post" is a message of this
  // channel, but no poll.
  for (const pollId of ["foreign", "post"]) expect((await choose(owner, { ...allOn, pollId })).status).toBe(404);
  expect((await choose(owner, { ...allOn, pollId: "poll" })).body.actions.pollId).toBe("poll");
  expect((await get(reader, "poll")).body).toEqual({ id: "poll" });
  await owner.post("/api/message-action", { scope: "group", target: channel, message: "poll", action: "delete" });
  expect((await get(reader, "poll")).status).toBe(404);
  expect((await rows(reader))[0].channelPostActions.pollId).toBeNull();
});

test("what was written under a deleted post leaves the disk", async () => {
  await write(reader, "c1");
  await owner.post("/api/message-action", { scope: "group", target: channel, message: "post", action: "delete" });
  runHourly(world.service);
  expect(world.service.all("select body from channel_comments")).toEqual([]);
});

test("what thousands have read costs a reader no more than what nobody has read", async () => {
  const other = await found("Канал", "lake");
  await reader.post("/api/groups/join", { group: other });
  for (const group of [channel, other])
    for (let number = 0; number < 40; number += 1) await publish(group, `${group}-${number}`);
  const { run } = world.service;
  run(
    `with recursive numbers (n) as (select 1 union all select n + 1 from numbers where n < 2000)
     insert into accounts (id, created) select 'reader-' || n, 0 from numbers`,
  );
  // Each of the 2000 accounts gets a mark on each post of `channel`: 41 posts make 82,000 rows.
  // The other channel gets none of them.
  run(
    `insert into marks (message, account, receipt)
       select messages.id, accounts.id, 2 from messages, accounts where chat = ? and accounts.id like 'reader-%'`,
    channel,
  );
  async function timeOf(group: string): Promise<number> {
    const times: number[] = [];
    for (let turn = 0; turn < 9; turn += 1) {
      const start = performance.now();
      await reader.get(`/api/thread?scope=group&target=${group}`);
      times.push(performance.now() - start);
    }
    // The least of nine readings counts, because a pause of the machine can lengthen a reading but
    // not shorten it.
    return Math.min(...times);
  }
  // This first round is thrown away, so that one-time costs such as compiling don't fall on the
  // channel measured first.
  await timeOf(other);
  expect(await timeOf(channel)).toBeLessThan(3 * (await timeOf(other)));
  // the sender of the post learns the number of comments
  const { messages } = (await owner.get(`/api/thread?scope=group&target=${channel}`)).body;
  expect(messages.at(-1).groupReceipts).toEqual({ delivered: 2000, read: 2000 });
});
