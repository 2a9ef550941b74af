/*
 * Follows one unread message from the thread request to the payload that a push receiver gets.
 * Each test starts with a new world, a new receiver and one chat between two people. Time passes
 * by moving the world's clock, and nothing is sent until `sendNews` runs, so `wait` does both.
 */
import { beforeEach, expect, test } from "vitest";
import { PushReceiver } from "../tests/push-receiver";
import { sendNews } from "./push";
import { openTestService, type TestBrowser } from "./test-service";

let world: ReturnType<typeof openTestService>;
let receiver: PushReceiver;
let anna: TestBrowser;
let boris: TestBrowser;
let chat: string;

beforeEach(async () => {
  receiver = await PushReceiver.open();
  world = openTestService();
  // With a certificate set, `sendPush` skips the agent that resolves public addresses alone, and
  // so can reach the receiver.
  world.service.settings.pushCertificate = receiver.certificate;
  [anna, boris] = [world.person("Анна"), world.person("Борис")];
  chat = (await anna.post("/api/chats", { peer: boris.account })).body.id;
  return () => receiver.close();
});

async function subscribe(who: TestBrowser) {
  const { publicKey } = (await who.get("/api/push")).body;
  const subscription = receiver.subscribe(publicKey);
  expect((await who.post("/api/push", { action: "subscribe", subscription })).body).toEqual({ ok: true });
  return subscription;
}

const say = (who: TestBrowser, id: string, body = "Привет", scope = "chat", target = chat) =>
  who.post("/api/thread", { scope, target, id, body, media: null });

/** So much later. */
async function wait(ms: number) {
  world.clock.now += ms;
  await sendNews(world.service);
}

const payloads = () => receiver.received.map(({ payload }) => payload);

test("an unread message is told once, after 5 s, to its reader alone", async () => {
  await subscribe(anna);
  await subscribe(boris);
  await say(anna, "m1", "Едем?");
  await wait(4900);
  expect(payloads()).toEqual([]);
  await wait(100);
  // A second push, or one to the author, who is subscribed too, would show up in this minute.
  await wait(60_000);
  expect(payloads()).toEqual([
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
