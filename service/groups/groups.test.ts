/*
 * Follows a group through its life by requests: founding, joining, waiting, invitations, timed
 * access, and what then shows in the thread, the chat list, the discussions and the catalogue.
 * Each test starts with a new service and two people, and makes its groups from the shared form,
 * changing what it needs. States such as an ended term or a rejection are often written into the
 * database directly. The tests move world.clock.now themselves, so an end can be met to the
 * millisecond.
 */
import { beforeEach, expect, test } from "vitest";
import { invitationsHeader } from "../../src/model/chat-records";
import { openTestService, type TestBrowser } from "../test-service";

let world: ReturnType<typeof openTestService>;
let owner: TestBrowser;
let boris: TestBrowser;

// Борис is merely registered here and belongs to no group until a test lets him join.
beforeEach(() => {
  world = openTestService();
  [owner, boris] = [world.person("Анна"), world.person("Борис")];
});

/**
 * requestId is fixed, so a test that needs a second group of the same owner has to pass another
 * one; otherwise the call counts as a repeat.
 */
const form = {
  requestId: "r1",
  title: "Лыжи по выходным",
  topic: "Спорт",
  format: "Чат",
  access: "open",
  description: "Собираемся по субботам",
  rules: "",
  country: "Россия",
  city: "Казань",
  district: "",
  lat: null,
  lng: null,
  radius: "5",
};

const create = async (more: Record<string, unknown> = {}): Promise<string> =>
  (await owner.post("/api/groups", { ...form, ...more })).body.id;
/**
 * Gives the membership from the reply: accepted, pending, or undefined when the reply has none.
 */
const join = async (who: TestBrowser, group: string) =>
  (await who.post("/api/groups/join", { group, note: "Возьмите" })).body.membership;
const thread = (who: TestBrowser, group: string) => who.get(`/api/thread?scope=group&target=${group}&window=1`);
const say = (who: TestBrowser, group: string, id: string) =>
  who.post("/api/thread", { scope: "group", target: group, id, body: "Привет", media: null });

test("a group is made once, and its thread names the access", async () => {
  const group = await create();
  // The same requestId and form lead to the same group, while another title under that id is a
  // conflict.
  expect(await create()).toBe(group);
  expect((await owner.post("/api/groups", { ...form, title: "Другое" })).status).toBe(409);
  const { headers, status } = await thread(owner, group);
  expect(status).toBe(200);
  expect(headers.get("x-quilba-group")).toBe(group);
  expect(headers.get("x-quilba-access-checked-at")).toBe(String(world.clock.now));
  // An access without an end is sent as the word none.
  expect(headers.get("x-quilba-access-expires-at")).toBe("none");
  // The group is open to join, but its thread stays shut until Борис has joined.
  expect((await thread(boris, group)).status).toBe(403);
});

test("who joins sees the row at once, with nothing unread", async () => {
  const group = await create();
  // This message is older than the membership, so it serves as the preview but doesn't count as
  // unread.
  await say(owner, group, "m1");
  expect(await join(boris, group)).toBe("accepted");
  expect((await boris.get("/api/inbox")).body).toMatchObject([
    { id: group, scope: "group", unread: 0, preview: "Анна: Привет" },
  ]);
  // The clock hasn't moved since Борис joined, so a message from the same millisecond has to count
  // as unread.
  await say(owner, group, "m2");
  expect((await boris.get("/api/inbox")).body[0].unread).toBe(1);
});

// The chat list keeps two counters for a forum: unread for the messages of the conversation and
// unread_entries for the discussions. The test moves the clock between the steps, so that each
// mark of reading falls at a known time.
test("a forum's page and its conversation each count what is new, until somebody has read it there", async () => {
  const group = await create({ format: "Форум" });
  const write = (who: TestBrowser, id: string, fields: object) =>
    who.post("/api/discussions", { group, id, ...fields });
  const row = async (who: TestBrowser) => (await who.get("/api/inbox")).body[0];
  await write(owner, "d1", { title: "Мази", body: "Чем мажете?" });
  await join(boris, group);
  expect(await row(boris)).toMatchObject({ unread: 0, unread_entries: 0, preview: "Анна: Мази. Чем мажете?" });
  world.clock.now += 1000;
  await write(boris, "d2", { parent: "d1", body: "Ничем" });
  // The writer's own answer isn't new to the writer, but it does become the preview and moves the
  // time of the row.
  expect(await row(boris)).toMatchObject({ unread_entries: 0, preview: "Вы: Ничем", updated: world.clock.now });
  // For the owner the same answer raises unread_entries alone, and the message below raises unread
  // alone.
  expect(await row(owner)).toMatchObject({ unread: 0, unread_entries: 1, preview: "Борис: Ничем" });
  world.clock.now += 1000;
  await say(boris, group, "m1");
  expect(await row(owner)).toMatchObject({ unread: 1, unread_entries: 1, preview: "Борис: Привет" });
  // The value asks to mark everything up to the present moment as read; the reply tells which time
  // has been set.
  const read = async (action: string) => {
    const mark = { scope: "group", target: group, action, value: world.clock.now };
    return (await owner.post("/api/chat-options", mark)).body;
  };
  world.clock.now += 1000;
  await write(boris, "d3", { parent: "d1", body: "Парафином" });
  expect(await read("entries_read_at")).toMatchObject({ readAt: world.clock.now });
  // Reading the forum's page clears its own counter and leaves the message in the conversation
  // unread.
  expect(await row(owner)).toMatchObject({ unread: 1, unread_entries: 0 });
  await write(boris, "d4", { parent: "d1", body: "И щёткой" });
  // The mark is 1000 ms earlier than the value sent. That is the time of m1, the newest message of
  // the conversation; the entries d3 and d4, written later, don't move it.
  expect(await read("read_at")).toMatchObject({ readAt: world.clock.now - 1000 });
  expect(await row(owner)).toMatchObject({ unread: 0 });
});

test("whoever the owner has turned away from an open group stays outside", async () => {
  const group = await create();
  await join(boris, group);
  // Joining an open group accepts at once and leaves no request to refuse, so the rejection is
  // written directly.
  world.service.run("update members set status = 'rejected' where account = ?", boris.account);
  // The reply names no membership, and the rejection isn't replaced by a new acceptance.
  expect(await join(boris, group)).toBeUndefined();
  expect((await thread(boris, group)).status).toBe(403);
});

test("a closed group waits for its creator", async () => {
  const group = await create({ access: "closed" });
  expect(await join(boris, group)).toBe("pending");
  expect((await thread(boris, group)).status).toBe(403);
  // Somebody who waits can neither see the requests nor accept their own.
  expect((await boris.get(`/api/groups/requests?group=${group}`)).status).toBe(403);
  expect((await boris.post("/api/groups/requests", { group, user: boris.account, status: "accepted" })).status).toBe(
    403,
  );
  // The creator's row counts those who wait; once the last one is decided, the field is absent
  // instead of 0.
  expect((await owner.get("/api/inbox")).body[0].requests).toBe(1);
  const [request] = (await owner.get(`/api/groups/requests?group=${group}`)).body;
  expect(request).toMatchObject({ user_id: boris.account, name: "Борис", note: "Возьмите" });
  await owner.post("/api/groups/requests", { group, user: boris.account, status: "accepted" });
  expect((await owner.get("/api/inbox")).body[0].requests).toBeUndefined();
  expect((await thread(boris, group)).status).toBe(200);
  const info = (await boris.get(`/api/group-info?scope=group&target=${group}`)).body;
  expect(info.members.map((member: { name: string }) => member.name)).toEqual(["Анна", "Борис"]);
});

test("timed access ends by the server's clock", async () => {
  const group = await create();
  await join(boris, group);
  const end = world.clock.now + 1000;
  world.service.run("update members set expires = ? where account = ?", end, boris.account);
  expect((await thread(boris, group)).headers.get("x-quilba-access-expires-at")).toBe(String(end));
  // At the very moment of the end the thread is already refused, and the group is gone from the
  // chat list, too.
  world.clock.now = end;
  expect((await thread(boris, group)).status).toBe(403);
  expect((await boris.get("/api/inbox")).body).toEqual([]);
});

test("in a channel only the owner publishes, and receipts are counted", async () => {
  const group = await create({ format: "Канал" });
  const vera = world.person("Вера");
  for (const who of [boris, vera]) await join(who, group);
  expect((await say(boris, group, "m1")).status).toBe(403);
  expect((await say(owner, group, "m2")).status).toBe(200);
  const ack = { action: "ack", scope: "group", target: group, messages: ["m2"] };
  await boris.post("/api/demo-receipts", { ...ack, state: "read" });
  await vera.post("/api/demo-receipts", { ...ack, state: "delivered" });
  // A message that was read counts as delivered, too: Борис has read it and Вера has received it,
  // which gives 2 delivered and 1 read.
  expect((await thread(owner, group)).body.messages[0].groupReceipts).toEqual({ delivered: 2, read: 1 });
});

// Each row has the invite policy, the list of allowed inviters and the status of the invitation.
// That status is also what the invited person gets from the thread at the end.
test.each([
  ["all", [], 200],
  ["none", [], 403],
  ["contacts", [], 403],
  ["selected", ["owner"], 200],
])("an invitation under the policy %s", async (policy, allowed, status) => {
  const group = await create({ access: "closed" });
  // The table is built before beforeEach has made any account, so each entry in allowed is turned
  // into the owner's account here.
  const ids = JSON.stringify(allowed.map(() => owner.account));
  // The list is bound as text, so json_set stores it in the profile as a string that contains
  // JSON, not as an array.
  world.service.run(
    "update accounts set profile = json_set(profile, '$.invite_policy', ?, '$.invite_allow', ?) where id = ?",
    policy,
    ids,
    boris.account,
  );
  // The tag is taken before the invitation, so that the poll below can show that the chat list
  // itself hasn't changed.
  const tag = (await boris.fetch("/api/inbox")).headers.get("etag") ?? "";
  const invitation = await owner.post("/api/group-invite", { group, peer: boris.account });
  expect(invitation.status).toBe(status);
  if (status === 403)
    expect(invitation.body.error).toMatch(
      policy === "none"
        ? /^Этот человек не принимает приглашения\. Он может подать заявку: «Лыжи/
        : /^Этот человек принимает приглашения только от .*, а вас среди них нет\. Он может подать заявку: «Лыжи/,
    );
  expect((await boris.get("/api/group-invite")).body).toHaveLength(status === 200 ? 1 : 0);
  // a page polls only the chat list, which is itself the same as before
  const known = { "if-none-match": tag };
  const poll = await boris.fetch("/api/inbox", { headers: known });
  // The answer stays 304 in both cases; just the header tells the page that an invitation is
  // waiting.
  expect([poll.status, poll.headers.has(invitationsHeader)]).toEqual([304, status === 200]);
  // A refused invitation leaves nothing to accept, hence 404, and the closed group stays shut.
  const answer = await boris.post("/api/group-invite", { group, action: "accept" });
  expect(answer.status).toBe(status === 200 ? 200 : 404);
  expect((await thread(boris, group)).status).toBe(status);
});

test("what each may do, by a direct request too", async () => {
  const group = await create({ format: "Форум", access: "closed" });
  // This group keeps the open access of the form, so Борис is accepted there at once, while the
  // joins to the closed group wait for the owner.
  const other = await create({ requestId: "r2", title: "Другое" });
  const [outside, asking, turned] = [world.person("Вера"), world.person("Глеб"), world.person("Дина")];
  const [ended, member, late] = [world.person("Егор"), world.person("Жанна"), world.person("Захар")];
  await join(boris, other);
  for (const who of [asking, turned, ended, member, late]) await join(who, group);
  const decide = (who: TestBrowser, user: string, status: string) =>
    who.post("/api/groups/requests", { group, user, status });
  // Жанна and Егор are accepted, and then the term of Егор is ended at the current time. Захар
  // stays pending, as the person on whom the others try to decide.
  for (const who of [ended, member]) await decide(owner, who.account, "accepted");
  await decide(owner, turned.account, "rejected");
  world.service.run("update members set expires = ? where account = ?", world.clock.now, ended.account);
  await owner.post("/api/discussions", { id: "d1", group, title: "Тема", body: "Текст" });
  await owner.post("/api/discussions", { id: "d2", group: other, title: "Тема", body: "Текст" });

  // Each call gets a new id, so no write passes for a repeat of somebody else's.
  let key = 0;
  const id = () => `n${++key}`;
  const acts: Record<string, (who: TestBrowser) => Promise<{ status: number }>> = {
    info: (who) => who.get(`/api/group-info?scope=group&target=${group}`),
    read: (who) => who.get(`/api/discussions?group=${group}`),
    write: (who) => who.post("/api/discussions", { id: id(), group, title: "Тема", body: "Текст" }),
    answer: (who) => who.post("/api/discussions", { id: id(), group, parent: "d1", body: "Ответ" }),
    // a topic of another group isn't part of this one
    "answer elsewhere": (who) => who.post("/api/discussions", { id: id(), group, parent: "d2", body: "Ответ" }),
    requests: (who) => who.get(`/api/groups/requests?group=${group}`),
    // For the owner this accepts Захар, and the approval that follows still answers 200, though he
    // has been accepted already.
    decide: (who) => decide(who, late.account, "accepted"),
    approve: (who) => who.post("/api/groups/approve", { group, member: late.account }),
    invite: (who) => who.post("/api/group-invite", { group, peer: outside.account }),
    "let oneself in": (who) => who.post("/api/group-invite", { group, action: "accept" }),
  };
  const shut = { info: 403, read: 403, write: 403, answer: 403, "answer elsewhere": 403 };
  // A member who may answer gets 404 for a parent in another group, while the people outside get
  // 403 before the parent matters.
  const open = { info: 200, read: 200, write: 200, answer: 200, "answer elsewhere": 404 };
  const led = { requests: 403, decide: 403, approve: 403, invite: 403 };
  // The creator has to come last: the creator's calls decide on Захар and invite Вера, after which
  // Вера could let herself in with 200 instead of 404.
  const expected: [string, TestBrowser, Record<string, number>][] = [
    ["somebody", outside, { ...shut, ...led, "let oneself in": 404 }],
    ["a member of another group", boris, { ...shut, ...led, "let oneself in": 404 }],
    ["who waits", asking, { ...shut, ...led, "let oneself in": 404 }],
    ["who was turned away", turned, { ...shut, ...led, "let oneself in": 404 }],
    ["whose term is over", ended, { ...shut, ...led, "let oneself in": 200 }],
    ["a member", member, { ...open, ...led, "let oneself in": 200 }],
    ["the creator", owner, { ...open, requests: 200, decide: 200, approve: 200, invite: 200, "let oneself in": 200 }],
  ];
  for (const [name, who, statuses] of expected) {
    // All statuses of a person are collected before the comparison, so a failure shows the whole
    // set next to the name.
    const found: Record<string, number> = {};
    for (const [act, run] of Object.entries(acts)) found[act] = (await run(who)).status;
    expect([name, found]).toEqual([name, statuses]);
  }
  // accepting an old invitation again doesn't restore an ended access
  expect((await ended.get(`/api/discussions?group=${group}`)).status).toBe(403);
  // the decision is final, and the creator's other device is told so
  expect((await decide(owner, late.account, "rejected")).status).toBe(409);
});

test("readers of a channel start no discussions in it", async () => {
  const group = await create({ format: "Канал" });
  await join(boris, group);
  // Without a parent the entry starts a discussion instead of answering one.
  const write = (who: TestBrowser, id: string) => who.post("/api/discussions", { id, group, body: "Текст" });
  expect([(await write(boris, "d1")).status, (await write(owner, "d2")).status]).toEqual([403, 200]);
});

test("the catalogue is searched by words and place, and tells whose term is over", async () => {
  const skis = await create();
  const garden = await create({ requestId: "r2", title: "Сад и огород", city: "Пермь", district: "Мотовилиха" });
  const find = async (query: Record<string, string>) =>
    (await boris.get(`/api/groups?${new URLSearchParams(query)}`)).body.map(({ id }: { id: string }) => id);
  // One millisecond makes the third group newer than the first two, so that its place at the top
  // is certain.
  world.clock.now += 1;
  const last = await create({ requestId: "r3", title: "Последнее" });
  expect((await find({}))[0]).toBe(last);
  // The search ignores outer spaces and the case of letters. The case needs a check with Cyrillic,
  // because the built-in comparison of SQLite folds just ASCII letters.
  expect(await find({ q: " ЛЫЖИ " })).toEqual([skis]);
  // A part of the name is enough for the district.
  expect(await find({ city: "пермь", district: "мото" })).toEqual([garden]);
  // All the conditions must hold at once: the garden matches the word but lies in Пермь, and the
  // group in Казань is about skis.
  expect(await find({ q: "сад", city: "Казань" })).toEqual([]);

  await join(boris, skis);
  // The term still has 1 ms to run, so the row says nothing about an end yet.
  world.service.run("update members set expires = ? where account = ?", world.clock.now + 1, boris.account);
  const row = async () => (await boris.get("/api/groups?q=лыжи")).body[0];
  expect(await row()).toMatchObject({ membership: "accepted", author: "Анна", owner: owner.account });
  expect(await row()).not.toHaveProperty("ended");
  world.clock.now += 1;
  // The membership remains accepted after the term; ended is what tells the two cases apart.
  expect(await row()).toMatchObject({ membership: "accepted", ended: true });
});

test("a long catalogue comes in pages: first the own communities, then the newest", async () => {
  const own = await create({ title: "Своё" });
  const { service, clock } = world;
  // The 250 groups are inserted directly, with a creation time shared by each pair: n = 248 and n
  // = 249 both get clock.now + 124. Pages therefore have to keep a firm order among equal times.
  service.atomic(() => {
    for (let n = 0; n < 250; n += 1)
      service.run(
        "insert into chats (id, scope, owner, title, created) values (?, 'group', ?, ?, ?)",
        `g${n}`,
        boris.account,
        n % 2 ? "Нечёт" : "Чёт",
        clock.now + Math.floor(n / 2),
      );
  });
  await join(owner, "g7");
  // Reads page after page, sending the last id received as after; the first request sends it
  // empty. An empty page ends the loop, so a page that ignored after would repeat without end.
  async function readAll(query: string): Promise<string[]> {
    const found: string[] = [];
    for (;;) {
      const path = `/api/groups?${query}&after=${found.at(-1) ?? ""}`;
      const page = (await owner.get(path)).body.map(({ id }: { id: string }) => id);
      if (page.length === 0) return found;
      expect(page.length).toBeLessThanOrEqual(102);
      found.push(...page);
    }
  }
  const all = await readAll("");
  // The owner's communities come first, the newer g7 before the one made at the start. Then
  // follows the newest of the rest, where g249 stands before g248 in spite of the equal time.
  expect(all.slice(0, 3)).toEqual(["g7", own, "g249"]);
  // The 250 inserted groups and the owner's own make 251; the equal size of the set shows that no
  // group came twice across the pages.
  expect([all.length, new Set(all).size]).toEqual([251, 251]);
  // Odd numbers from 0 to 249 give 125 groups. The joined g7 is one of them and is counted once.
  expect(await readAll("q=нечёт")).toHaveLength(125);
});
