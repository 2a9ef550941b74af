/*
 * Checks the terms of group members from the outside, through requests of test browsers, and calls
 * the reminder round directly. Time is the clock of the test world, which the tests move forward
 * by hand, so terms of several days end without waiting. Pushes go to a local receiver whose
 * payloads are compared.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { PushReceiver } from "../../tests/push-receiver";
import { openTestService, type TestBrowser } from "../test-service";
import { remindOfTerms } from "./group-terms";

const dayMs = 86_400_000;

let world: ReturnType<typeof openTestService>;
let anna: TestBrowser;
let boris: TestBrowser;
let vera: TestBrowser;
let group: string;

// Each test starts with a new world: Anna owns the group, Boris is a member, and Vera stays
// outside.
beforeEach(async () => {
  world = openTestService();
  [anna, boris, vera] = [world.person("Анна"), world.person("Борис"), world.person("Вера")];
  const form = { requestId: "r1", title: "Лыжи", topic: "Спорт", format: "Чат", access: "open", description: "Зимой" };
  group = (await anna.post("/api/groups", form)).body.id;
  await boris.post("/api/groups/join", { group });
});

/**
 * Counts the days from the present of the test clock, so a negative number gives a date in the
 * past.
 */
const grant = (who: TestBrowser, member: string, days: number) =>
  who.post("/api/group-topics/grant", { group, member, expiresAt: world.clock.now + days * dayMs });
const reminders = async () => (await boris.get("/api/group-topics/reminders")).body.reminders;
const read = () => boris.get(`/api/thread?scope=group&target=${group}`);

test("a member reads until his term is over, and again when it is prolonged", async () => {
  expect((await grant(anna, boris.account, 2)).body).toEqual({
    memberId: boris.account,
    expiresAt: world.clock.now + 2 * dayMs,
  });
  expect((await read()).status).toBe(200);
  // This lands exactly on the end of the term, which shows that the last moment no longer belongs
  // to it.
  world.clock.now += 2 * dayMs;
  expect((await read()).status).toBe(403);
  await grant(anna, boris.account, 2);
  expect((await read()).status).toBe(200);
});

// The requests are wrapped in functions because the table is built before beforeEach has filled
// the variables. 1e8 days are 8.64e15 milliseconds, the largest time a Date can hold, so adding
// them to the present goes beyond it.
test.each<[string, () => Promise<{ status: number }>, number]>([
  ["a member", () => grant(boris, boris.account, 400), 403],
  ["a stranger", () => grant(vera, boris.account, 1), 403],
  ["the owner, for himself", () => grant(anna, anna.account, 1), 404],
  ["the owner, for a stranger", () => grant(anna, vera.account, 1), 404],
  ["the owner, for yesterday", () => grant(anna, boris.account, -1), 400],
  ["the owner, for a day that no date can name", () => grant(anna, boris.account, 1e8), 400],
  ["a member who reads the terms", () => boris.get(`/api/group-topics/access?group=${group}`), 403],
])("%s sets no term", async (_, ask, status) => {
  expect((await ask()).status).toBe(status);
  // The status alone wouldn't show that nothing was stored, so the owner's list is read as well.
  expect((await anna.get(`/api/group-topics/access?group=${group}`)).body).toEqual({ grants: [] });
});

test("three days and one day before the end the member is reminded, once each", async () => {
  const receiver = await PushReceiver.open();
  world.service.settings.pushCertificate = receiver.certificate;
  const { publicKey } = (await boris.get("/api/push")).body;
  const subscription = receiver.subscribe(publicKey);
  await boris.post("/api/push", { action: "subscribe", subscription, groupReminderProtocol: 1 });
  // Runs two rounds, so that a repeated reminder would appear as a second payload. Taking the
  // payloads out leaves the receiver empty for the next step.
  const told = async () => {
    await remindOfTerms(world.service);
    await remindOfTerms(world.service);
    return receiver.received.splice(0).map(({ payload }) => payload);
  };

  // Four days are outside the window of three, so nothing is due yet.
  const expiresAt = world.clock.now + 4 * dayMs;
  await grant(anna, boris.account, 4);
  expect(await told()).toEqual([]);
  expect(await reminders()).toEqual([]);
  // The steps add up: after one day three days are left, and after two more exactly one, which
  // already counts as "1day".
  for (const [days, kind] of [
    [1, "3days"],
    [2, "1day"],
  ] as const) {
    world.clock.now += days * dayMs;
    expect(await reminders()).toMatchObject([{ groupId: group, groupName: "Лыжи", kind, expiresAt }]);
    expect(await told()).toMatchObject([
      { type: "group_access_reminder", reminder_owner: boris.account, reminder_group: group },
    ]);
  }
  // a new end date causes new reminders
  await grant(anna, boris.account, 2);
  // Two days are left again, so the kind is "3days". Its mark still has the old end, and that
  // difference makes it due once more.
  expect(await told()).toHaveLength(1);
  await receiver.close();
});

test("members whose time ends together cost one write: nobody waits while the disk takes thousands", async () => {
  for (let number = 0; number < 9; number += 1) {
    const member = world.person(`Лыжник ${number}`);
    await member.post("/api/groups/join", { group });
    await grant(anna, member.account, 2);
  }
  // The spy starts after the preparation, so it sees only the writes of the round itself.
  const write = vi.spyOn(world.service, "run");
  await remindOfTerms(world.service);
  // These members have no subscribed browser, and their marks must remain all the same.
  expect(world.service.one("select count(*) as count from term_reminders")).toEqual({ count: 9 });
  expect(write.mock.calls.length).toBeLessThan(2);
});
