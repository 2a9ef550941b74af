/*
 * Tests groups through HTTP requests to a test service: creating and joining them, who may read
 * and publish, and invitations. Anna owns each group, and Boris is the one who tries to get in.
 * Where a test needs a state such as a rejection or an end of access, it writes that to the
 * database itself and then looks at what the routes answer. Reading the thread is the usual proof
 * of access: 200 for members and 403 for others.
 */
import { beforeEach, expect, test } from "vitest";
import { openTestService, type TestBrowser } from "./test-service";

let world: ReturnType<typeof openTestService>;
let owner: TestBrowser;
let boris: TestBrowser;

beforeEach(() => {
  world = openTestService();
  [owner, boris] = [world.person("Анна"), world.person("Борис")];
});

/**
 * The fixed `requestId` makes a second `create` in the same test a repetition of the first.
 */
const form = {
  requestId: "r1",
  title: "Лыжи по выходным",
  topic: "Спорт",
  format: "Чат",
  access: "open",
  description: "Собираемся по субботам",
  rules: "",
  ...{ country: "Россия", city: "Казань", district: "", lat: null, lng: null, radius: "5" },
};

const create = async (more: Record<string, unknown> = {}): Promise<string> =>
  (await owner.post("/api/groups", { ...form, ...more })).body.id;
/**
 * Gives undefined when joining is refused, since that answer has no `membership`.
 */
const join = async (who: TestBrowser, group: string) =>
  (await who.post("/api/groups/join", { group, note: "Возьмите" })).body.membership;
const thread = (who: TestBrowser, group: string) => who.get(`/api/thread?scope=group&target=${group}&window=1`);
/**
 * The sender chooses the id of the message, and receipts refer to it later.
 */
const say = (who: TestBrowser, group: string, id: string) =>
  who.post("/api/thread", { scope: "group", target: group, id, body: "Привет", media: null });

test("a group is made once, and its thread names the access", async () => {
  const group = await create();
  expect(await create()).toBe(group);
  // The same request id with another title is a conflict, not a repetition.
  expect((await owner.post("/api/groups", { ...form, title: "Другое" })).status).toBe(409);
  const { headers, status } = await thread(owner, group);
  expect(status).toBe(200);
  expect(headers.get("x-quilba-group")).toBe(group);
  expect(headers.get("x-quilba-access-checked-at")).toBe(String(world.clock.now));
  // The word stands for access without an end, while timed access gives the time in milliseconds.
  expect(headers.get("x-quilba-access-expires-at")).toBe("none");
  // Even an open group has to be joined before its thread can be read.
  expect((await thread(boris, group)).status).toBe(403);
});

test("who joins sees the row at once, with nothing unread", async () => {
  const group = await create();
  // Sent before Boris joins, so it shows in his preview but doesn't count as unread. The second
  // message does.
  await say(owner, group, "m1");
  expect(await join(boris, group)).toBe("accepted");
  expect((await boris.get("/api/inbox")).body).toMatchObject([
    { id: group, scope: "group", unread: 0, preview: "Анна: Привет" },
  ]);
  await say(owner, group, "m2");
  expect((await boris.get("/api/inbox")).body[0].unread).toBe(1);
});

test("whoever the owner has turned away from an open group stays outside", async () => {
  const group = await create();
  await join(boris, group);
  world.service.run("update members set status = 'rejected' where account = ?", boris.account);
  // Joining an open group normally accepts at once, but must not overwrite the rejection.
  expect(await join(boris, group)).toBeUndefined();
  expect((await thread(boris, group)).status).toBe(403);
});

test("a closed group waits for its creator", async () => {
  const group = await create({ access: "closed" });
  expect(await join(boris, group)).toBe("pending");
  expect((await thread(boris, group)).status).toBe(403);
  // Boris may neither see the requests nor accept his own.
  expect((await boris.get(`/api/groups/requests?group=${group}`)).status).toBe(403);
  expect((await boris.post("/api/groups/requests", { group, user: boris.account, status: "accepted" })).status).toBe(
    403,
  );
  const [request] = (await owner.get(`/api/groups/requests?group=${group}`)).body;
  expect(request).toMatchObject({ user_id: boris.account, name: "Борис", note: "Возьмите" });
  await owner.post("/api/groups/requests", { group, user: boris.account, status: "accepted" });
  expect((await thread(boris, group)).status).toBe(200);
  const info = (await boris.get(`/api/group-info?scope=group&target=${group}`)).body;
  // Boris appears here because he is accepted by now, next to the owner, who never had to join.
  expect(info.members.map((member: { name: string }) => member.name)).toEqual(["Анна", "Борис"]);
});

test("timed access ends by the server's clock", async () => {
  const group = await create();
  await join(boris, group);
  const end = world.clock.now + 1000;
  world.service.run("update members set expires = ? where account = ?", end, boris.account);
  expect((await thread(boris, group)).headers.get("x-quilba-access-expires-at")).toBe(String(end));
  // Exactly the end and not a millisecond later: access is already over at that time. The group
  // then leaves the inbox as well.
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
  // Whoever has read a message has also received it, so one "read" and one "delivered" make 2
  // delivered and 1 read.
  expect((await thread(owner, group)).body.messages[0].groupReceipts).toEqual({ delivered: 2, read: 1 });
});

// The last value is the status expected both for the invitation and for Boris's look at the thread
// in the end. The word in the list only stands for the owner, whose id isn't known before the test
// runs.
test.each([
  ["all", [], 200],
  ["none", [], 403],
  ["contacts", [], 403],
  ["selected", ["owner"], 200],
])("an invitation under the policy %s", async (policy, allowed, status) => {
  const group = await create({ access: "closed" });
  // Passed as text, so `json_set` stores the list as a string within the profile and not as an
  // array.
  const ids = JSON.stringify(allowed.map(() => owner.account));
  world.service.run(
    "update accounts set profile = json_set(profile, '$.invite_policy', ?, '$.invite_allow', ?) where id = ?",
    policy,
    ids,
    boris.account,
  );
  expect((await owner.post("/api/group-invite", { group, peer: boris.account })).status).toBe(status);
  expect((await boris.get("/api/group-invite")).body).toHaveLength(status === 200 ? 1 : 0);
  const answer = await boris.post("/api/group-invite", { group, action: "accept" });
  // A refused invitation leaves nothing to accept, hence the 404.
  expect(answer.status).toBe(status === 200 ? 200 : 404);
  // Accepting an invitation is enough for a closed group, without a request to the owner.
  expect((await thread(boris, group)).status).toBe(status);
});
