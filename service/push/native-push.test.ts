/*
 * Drives the registration of a phone through its route: subscribing, confirming, trial pushes and
 * leaving. The helpers send the same token for whichever person is given, so two people here stand
 * for two accounts on one phone. Native pushes are switched on before each test, and what was sent
 * is read back from the file that the service writes.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, test } from "vitest";
import { hashOf, openSession } from "../session";
import { openTestService, type TestBrowser } from "../test-service";

/**
 * 66 characters, above the 50 that `readToken` asks for.
 */
const token = `phone:${"a".repeat(60)}`;
const all = { bindingProtocol: 1, groupReminderProtocol: 1, diagnosticProtocol: 1 };
const [probeId, otherProbe] = ["0".repeat(32), "1".repeat(32)];

let world: ReturnType<typeof openTestService>;
let anna: TestBrowser;

beforeEach(() => {
  world = openTestService();
  world.service.settings.hasNativePush = true;
  anna = world.person("Анна");
});

const call = async (who: TestBrowser, action: string, more = {}) => {
  const { status, body } = await who.post("/api/native-push", { action, token, ...more });
  return { status, ...body };
};
const isSubscribed = async (who: TestBrowser) => (await who.get("/api/native-push")).body.subscribed;
const probe = (id: string) => call(anna, "probe", { probeId: id });

async function register(who: TestBrowser) {
  const { registrationId } = await call(who, "subscribe", all);
  return call(who, "ready", { bindingProtocol: 1, registrationId });
}

test("a phone is registered when it has confirmed whose pushes it takes", async () => {
  const first = await call(anna, "subscribe", all);
  expect(first).toMatchObject({ ok: true, ready: false, ...all });
  expect(first.refreshGrant).toMatch(/^[a-f0-9]{64}$/);
  expect(first.refreshExpires).toBeGreaterThan(world.clock.now);
  // A phone that is subscribed but not yet confirmed counts as not connected, so a probe finds
  // nothing.
  expect((await probe(probeId)).status).toBe(404);
  // Another registration id than the one just handed out must not confirm the phone.
  expect((await call(anna, "ready", { bindingProtocol: 1, registrationId: "older" })).status).toBe(409);
  expect(await isSubscribed(anna)).toBe(false);

  const { registrationId } = first;
  expect(await call(anna, "ready", { bindingProtocol: 1, registrationId })).toEqual({
    status: 200,
    ok: true,
    ready: true,
    registrationId,
    bindingProtocol: 1,
    groupReminderProtocol: 1,
  });
  expect(await isSubscribed(anna)).toBe(true);
  await call(anna, "remove");
  expect(await isSubscribed(anna)).toBe(false);
});

test("an older shell is registered in one step", async () => {
  // Without `bindingProtocol` the answer has no `ready` and no `registrationId`, and the phone is
  // ready at once.
  expect(Object.keys(await call(anna, "subscribe"))).toEqual(["status", "ok", "refreshGrant", "refreshExpires"]);
  expect(await isSubscribed(anna)).toBe(true);
});

test("a phone belongs to the account that it is in", async () => {
  await register(anna);
  const boris = world.person("Борис");
  await register(boris);
  expect([await isSubscribed(anna), await isSubscribed(boris)]).toEqual([false, true]);
  // Anna names the right token, but `remove` reaches just the sessions of her own account, so the
  // row of Boris stays.
  await call(anna, "remove");
  expect(await isSubscribed(boris)).toBe(true);

  // The browser is known by the hash of its cookie value. Going to Anna and back to Boris must not
  // bring his registration back.
  const browser = hashOf(boris.cookie.split("=")[1] ?? "");
  openSession(world.service, browser, anna.account);
  openSession(world.service, browser, boris.account);
  expect(await isSubscribed(boris)).toBe(false);
});

test("a test push goes out once a minute, and is never called delivered", async () => {
  await register(anna);
  const reply = { status: 200, probeId, accepted: true, outcome: "accepted", pending: false, deliveryConfirmed: false };
  expect(await probe(probeId)).toEqual(reply);
  // The same id again gets the same answer without a second push, as the two lines in the file
  // show at the end.
  expect(await probe(probeId)).toEqual(reply);
  world.clock.now += 20_000;
  // registering again doesn't shorten the wait
  await register(anna);
  // 60 s pause less the 20 s that have passed leaves 40 s.
  expect(await probe(otherProbe)).toMatchObject({ status: 429, retryAfterMs: 40_000 });
  world.clock.now += 40_000;
  expect((await probe(otherProbe)).accepted).toBe(true);
  const sent = readFileSync(join(world.service.settings.data, "phones.jsonl"), "utf8").trim().split("\n");
  expect(sent.map((line) => JSON.parse(line))).toEqual([
    { token, owner: anna.account, probe: probeId },
    { token, owner: anna.account, probe: otherProbe },
  ]);
});

test("in ordinary use no phone is registered, and one that was can leave", async () => {
  await register(anna);
  world.service.settings.hasNativePush = false;
  expect((await anna.get("/api/native-push")).body).toEqual({ enabled: false });
  expect((await call(anna, "subscribe", all)).status).toBe(409);
  // Leaving works although the pushes are off, since `remove` is handled before that check.
  expect(await call(anna, "remove")).toEqual({ status: 200, ok: true });
});
