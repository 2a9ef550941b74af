/*
 * Checks who is told of a message, when, and how often, from the subscription of a browser to the
 * push that a receiver decodes. Anna writes and Boris is usually the one to be told; `told` lists
 * the message ids that have arrived. Messages wait in the `pushes` table until `sendNews` finds
 * them due, so a test can change the chat, the session or the receiver in between. The clock moves
 * by hand, and the receiver can be given faults to answer with.
 */
import { statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, test } from "vitest";
import { PushReceiver } from "../../tests/push-receiver";
import { hashOf, openSession } from "../session";
import { openTestService, type TestBrowser } from "../test-service";
import { sendNews } from "./push";
import { pushKeys } from "./push-sender";

let world: ReturnType<typeof openTestService>;
let receiver: PushReceiver;
let anna: TestBrowser;
let boris: TestBrowser;
let chat: string;

beforeEach(async () => {
  receiver = await PushReceiver.open();
  world = openTestService();
  // Makes `sendPush` trust the receiver and use an agent without the filter for public addresses,
  // which the last test needs back.
  world.service.settings.pushCertificate = receiver.certificate;
  [anna, boris] = [world.person("Анна"), world.person("Борис")];
  chat = (await anna.post("/api/chats", { peer: boris.account })).body.id;
  // Vitest runs a function returned from `beforeEach` after the test.
  return () => receiver.close();
});

async function subscribe(who: TestBrowser) {
  const { publicKey } = (await who.get("/api/push")).body;
  const subscription = receiver.subscribe(publicKey);
  expect((await who.post("/api/push", { action: "subscribe", subscription })).body).toEqual({ ok: true });
  return subscription;
}

/**
 * The id is chosen by the sender and comes back as `event_id` in the push.
 */
const say = (who: TestBrowser, id: string, body = "Привет", scope = "chat", target = chat) =>
  who.post("/api/thread", { scope, target, id, body, media: null });

/** Moves the clock by this time and sends what is due. */
async function wait(ms: number) {
  world.clock.now += ms;
  await sendNews(world.service);
}

const told = () => receiver.received.map(({ payload }) => payload.event_id);

test("who hasn't read a message is told of it once, after 5 s", async () => {
  await subscribe(anna);
  await subscribe(boris);
  await say(anna, "m1", "Едем?");
  await wait(4900);
  expect(told()).toEqual([]);
  // 4900 + 100 ms: the push is due at exactly 5 s, not a moment later.
  await wait(100);
  await wait(60_000);
  expect(receiver.received.map(({ payload }) => payload)).toEqual([
    {
      type: "message",
      message_scope: "chat",
      message_owner: boris.account,
      message_chat: chat,
      notification_section: "chats",
      event_id: "m1",
      body: "Едем?",
      expires: expect.any(Number),
    },
  ]);
});

test("of a group message nobody but the members learns what it says", async () => {
  const form = { requestId: "r1", title: "Лыжи", topic: "Спорт", format: "Чат", access: "open", description: "Зимой" };
  const group = (await anna.post("/api/groups", form)).body.id;
  await boris.post("/api/groups/join", { group });
  await subscribe(boris);
  await say(anna, "m1", "Сбор у вокзала", "group", group);
  await wait(5000);
  // The cast just tells TypeScript that there is a first push; without one, the destructuring
  // fails the test.
  const [{ payload, ttlSeconds }] = receiver.received as [(typeof receiver.received)[0]];
  // Compared as a whole, so a `body` or a group title in the payload would fail here.
  expect(payload).toEqual({
    type: "message",
    message_scope: "group",
    message_owner: boris.account,
    message_chat: group,
    event_id: "m1",
    expires: expect.any(Number),
  });
  const aheadMs = Number(payload.expires) - world.clock.now;
  expect(aheadMs).toBeGreaterThan(0);
  expect(aheadMs).toBeLessThan(86_400_000);
  // The clock hasn't moved since the sending, so the TTL can be worked out again: 1500 ms ahead
  // would give 1 s.
  expect(ttlSeconds).toBe(Math.floor(aheadMs / 1000));
});

const act = (who: TestBrowser, action: string, more = {}) =>
  who.post("/api/message-action", { scope: "chat", target: chat, message: "m1", action, ...more });
const choose = (action: string, value: unknown) =>
  boris.post("/api/chat-options", { scope: "chat", target: chat, action, value });

// Each row happens after m1 is written and before m2. With `isForAll` it silences the whole chat,
// so m2 stays untold as well; otherwise it concerns m1 alone. The row with `created + 4000` lets
// m1 run out one second before its push is due.
test.each<[what: string, happens: () => unknown, isForAll?: boolean]>([
  [
    "has seen it",
    () => boris.post("/api/demo-receipts", { scope: "chat", target: chat, messages: ["m1"], state: "read" }),
  ],
  ["has read the chat", () => choose("read_at", world.clock.now)],
  ["has hidden it", () => act(boris, "hide")],
  ["could no longer find it", () => act(anna, "delete")],
  ["could no longer find it, since it was called back", () => anna.post("/api/message-cancel", { id: "m1" })],
  [
    "could no longer find it, since its time is over",
    () => world.service.run("update messages set expires = created + 4000"),
  ],
  ["has muted the chat", () => choose("mute_until", -1), true],
  ["has muted the chat for an hour", () => choose("mute_until", world.clock.now + 3_600_000), true],
  [
    "has blocked the sender",
    () => boris.post("/api/privacy", { kind: "blocks", peer: anna.account, active: true }),
    true,
  ],
])("nobody is told of a message when he %s", async (_, happens, isForAll = false) => {
  await subscribe(boris);
  await say(anna, "m1");
  await happens();
  await say(anna, "m2");
  await wait(6000);
  // The arrival of m2 shows that pushes do work here, so the silence about m1 has its cause in the
  // row.
  expect(told()).toEqual(isForAll ? [] : ["m2"]);
});

test("a text that was changed meanwhile is told as it is now", async () => {
  await subscribe(boris);
  await say(anna, "m1", "Встреча в 7");
  // The edit falls into the 5 s of waiting, so the text has to be read when the push is sent, not
  // when the message is written.
  await act(anna, "edit", { body: "Встреча в 8" });
  await wait(5000);
  expect(receiver.received[0]?.payload.body).toBe("Встреча в 8");
});

/** Signs another person in to the same browser and makes that account the current one. */
function enter(browser: TestBrowser, name: string): void {
  const { account } = world.person(name);
  // The value after "=" in the cookie, hashed, is the id under which the service knows the
  // browser.
  openSession(world.service, hashOf(browser.cookie.split("=")[1] ?? ""), account);
}

/**
 * The id by which a browser refers to one of its saved accounts, found by the person's name.
 */
const savedAs = async (browser: TestBrowser, name: string) =>
  (await browser.get("/auth/accounts")).body.items.find((item: { name: string }) => item.name === name)?.id;
/**
 * Has to be asked before a step that ends the session, because the requests name the session that
 * they expect.
 */
const sessionOf = async (browser: TestBrowser) =>
  (await browser.get("/auth/sessions")).body.find((one: { current: boolean }) => one.current)?.id;

// Each row takes the subscribed account out of its browser, ends its session or switches the
// pushes off. They get the endpoint because some requests have to name the subscription.
test.each<[when: string, happens: (endpoint: string) => unknown]>([
  ["he signs out", async () => boris.post("/auth/logout", { all: true, expectedSession: await sessionOf(boris) })],
  [
    "he leaves this account",
    async () => {
      const expectedSession = await sessionOf(boris);
      return boris.post("/auth/account-forget", { id: await savedAs(boris, "Борис"), expectedSession });
    },
  ],
  [
    "he ends this session from another device",
    async () => {
      const other = world.person("Борис");
      // Read through the browser of Boris: this is the session to end, while `expectedSession` is
      // that of the device which asks.
      const id = await sessionOf(boris);
      return other.post("/auth/session-revoke", { id, expectedSession: await sessionOf(other) });
    },
  ],
  ["somebody else signs in there", () => enter(boris, "Вера")],
  [
    "he goes to another account and comes back",
    async () => {
      enter(boris, "Вера");
      // Being the current account again must not revive the old subscription.
      await boris.post("/auth/account-switch", { id: await savedAs(boris, "Борис") });
    },
  ],
  [
    "he goes to another account after his browser has lost its old cookie",
    async (pushEndpoint) => {
      // This browser has another cookie than the subscribed one, so nothing but the endpoint sent
      // with the last switch links the two.
      const anew = world.person("Борис");
      enter(anew, "Вера");
      await anew.post("/auth/account-switch", { id: await savedAs(anew, "Борис") });
      await anew.post("/auth/account-switch", { id: await savedAs(anew, "Вера"), pushEndpoint });
    },
  ],
  ["his session is over", () => world.service.run("update sessions set expires = 1")],
  ["he switches it off", (endpoint) => boris.post("/api/push", { action: "remove", endpoint })],
])("a browser is told nothing more when %s", async (_, happens) => {
  const { endpoint } = await subscribe(boris);
  await say(anna, "m1");
  await happens(endpoint);
  // m1 was already waiting when it happened and m2 is written afterwards, so neither an old nor a
  // new message may get through.
  await say(anna, "m2");
  await wait(6000);
  expect(told()).toEqual([]);
});

test("a browser that another account subscribes is told of that one's messages alone", async () => {
  const subscription = await subscribe(boris);
  const vera = world.person("Вера");
  // The same endpoint and keys as before, now under the account of Вера.
  await vera.post("/api/push", { action: "subscribe", subscription });
  const other = (await anna.post("/api/chats", { peer: vera.account })).body.id;
  await say(anna, "m1");
  await say(anna, "m2", "Привет", "chat", other);
  await wait(6000);
  expect(receiver.received.map(({ payload }) => payload.message_owner)).toEqual([vera.account]);
  // he can't switch off her notifications
  await boris.post("/api/push", { action: "remove", endpoint: subscription.endpoint });
  // Her trial is still accepted after his attempt to remove the endpoint.
  expect((await vera.post("/api/push", { action: "test" })).body).toEqual({ accepted: true });
});

test("a phone whose clock is an hour fast shows the trial, too", async () => {
  await subscribe(boris);
  await boris.post("/api/push", { action: "test" });
  const expires = Number(receiver.received[0]?.payload.expires);
  // A phone an hour ahead would take a push with a shorter life for expired.
  expect(expires - world.clock.now).toBeGreaterThan(3_600_000);
});

// Holds the request open in the middle: its headers are sent under one account and its body
// arrives under another. The session must therefore be checked after the body is read as well.
test("a subscription that comes after its browser has changed the account is refused", async () => {
  const { publicKey } = (await boris.get("/api/push")).body;
  const form = new TextEncoder().encode(
    JSON.stringify({ action: "subscribe", subscription: receiver.subscribe(publicKey) }),
  );
  const { readable, writable } = new TransformStream<Uint8Array, Uint8Array>();
  const headers = { "content-length": String(form.length) };
  // `fetch` demands `duplex: "half"` for a body that is a stream.
  const late = { method: "POST", body: readable, duplex: "half", headers };
  const reply = boris.fetch("/api/push", late);
  // Real time, not the world's clock: the service gets 20 ms to look up the session and start
  // waiting for the body.
  await new Promise((passed) => setTimeout(passed, 20));
  enter(boris, "Вера");
  const writer = writable.getWriter();
  await writer.write(form);
  await writer.close();
  expect((await reply).status).toBe(409);
});

test("who leaves one of the other accounts of his browser is still told", async () => {
  enter(boris, "Вера");
  await boris.post("/auth/account-switch", { id: await savedAs(boris, "Борис") });
  const { endpoint: pushEndpoint } = await subscribe(boris);
  const expectedSession = await sessionOf(boris);
  // The endpoint sent along belongs to the account that stays, so forgetting the other one must
  // not end its subscription.
  await boris.post("/auth/account-forget", { id: await savedAs(boris, "Вера"), expectedSession, pushEndpoint });
  await say(anna, "m1");
  await wait(5000);
  expect(told()).toEqual(["m1"]);
});

test("a push service that is away hears of it later; a browser that is gone is forgotten", async () => {
  const { endpoint } = await subscribe(boris);
  await say(anna, "m1");
  // 503 counts as "later". The first try is at 5 s and the next one 10 s after it, so 9 s more
  // bring nothing and the tenth does.
  receiver.faults.push(503);
  await wait(5000);
  expect(told()).toEqual([]);
  await wait(9000);
  expect(told()).toEqual([]);
  await wait(1000);
  expect(told()).toEqual(["m1"]);

  receiver.unsubscribe(endpoint);
  // The service learns that the browser is gone from the answer to this trial, and drops the row.
  expect((await boris.post("/api/push", { action: "test" })).body).toEqual({ accepted: false });
  expect(world.service.all("select * from push_subscriptions")).toEqual([]);
});

test("a push whose answer got lost is not sent again", async () => {
  await subscribe(boris);
  await say(anna, "m1");
  // The receiver got the whole request but its answer failed. `sendPush` then says "failed"
  // instead of "later", because another try could tell the message twice.
  receiver.faults.push("lost answer");
  await wait(5000);
  await wait(3_600_000);
  expect(told()).toEqual(["m1"]);
});

test("without a push service nothing is lost, and nobody is told otherwise", async () => {
  await subscribe(boris);
  await say(anna, "m1");
  await receiver.stop();
  expect((await boris.post("/api/push", { action: "test" })).body).toEqual({ accepted: false });
  await wait(5000);
  // The failed try is counted and the message keeps waiting; a day later it is given up.
  expect(world.service.all("select message, tries from pushes")).toEqual([{ message: "m1", tries: 1 }]);
  await wait(86_400_000);
  expect(world.service.all("select message from pushes")).toEqual([]);
});

test("a service that is killed while it sends does not send again", async () => {
  await subscribe(boris);
  await say(anna, "m1");
  world.clock.now += 5000;
  // Not awaited: it runs up to its first pause, and the next call starts while this push is still
  // under way. The push must be claimed before it is sent, or both calls would send it.
  const killed = sendNews(world.service);
  // sends what the next start would send
  await sendNews(world.service);
  await killed;
  expect(told()).toEqual(["m1"]);
});

test("of a post that thousands wait for a handful goes out at a time: the service answers in between", async () => {
  await subscribe(boris);
  const ids = Array.from({ length: 120 }, (_, number) => `m${number}`);
  for (const id of ids) await say(anna, id);
  world.clock.now += 5000 + ids.length;
  const sending = sendNews(world.service);
  // Checked before the first sending has finished: some of the 120 must still be waiting in the
  // table.
  expect(world.service.all("select message from pushes").length).toBeGreaterThan(0);
  await sending;
  // Sorted, because pushes that are under way together can arrive in any order.
  expect(told().toSorted()).toEqual(ids.toSorted());
});

test("the server's keys stay, and nobody else on the machine reads them", async () => {
  const { data } = world.service.settings;
  // a crash can leave a part of the first ones
  writeFileSync(join(data, "push-keys.json"), '{"publicKey":"BNc');
  const { publicKey } = (await anna.get("/api/push")).body;
  // The length of an uncompressed P-256 point: one leading byte and two coordinates of 32.
  expect(Buffer.from(publicKey, "base64url")).toHaveLength(65);
  expect(pushKeys(data).publicKey).toBe(publicKey);
  // 0o077 covers the rights of the group and of others: 0o600 & 0o077 is 0.
  expect(statSync(join(data, "push-keys.json")).mode & 0o077).toBe(0);
});

test.each([
  ["http://push.example/1"],
  ["https://127.0.0.1/1"],
  ["https://2130706433/1"],
  ["https://[::1]/1"],
  ["push.example"],
  [null],
])("the address %s is no push service", async (endpoint) => {
  const subscription = { ...receiver.subscribe(""), endpoint };
  expect((await boris.post("/api/push", { action: "subscribe", subscription })).status).toBe(400);
});

test("a name that leads into the service's own network is never called", async () => {
  await subscribe(boris);
  // Without the certificate the agent with `lookupPublic` is used. It finds no public address for
  // the receiver's name and gives up before a connection is opened.
  world.service.settings.pushCertificate = undefined;
  expect((await boris.post("/api/push", { action: "test" })).body).toEqual({ accepted: false });
  expect(receiver.connections).toBe(0);
});
