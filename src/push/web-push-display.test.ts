/*
 * Runs the display of pushes against a registration that only records, a clock that the test
 * moves, and a ledger in a real database or one that fails. A payload passes the checks of time
 * and scope, then a group event is looked up in the ledger, shown and remembered. The tests look
 * at the answer and at the recorded notifications, so they also notice a push that was refused but
 * shown all the same.
 */
import { deleteDB } from "idb";
import { expect, test } from "vitest";
import { createPushDisplayLedger, createWebPushDisplay, type PushDisplayLedger } from "./web-push-display";

const now = 1_800_000_000_000;
const hour = 3_600_000;
const group = {
  type: "message",
  message_scope: "group",
  message_owner: "boris",
  message_chat: "g1",
  event_id: "e1",
  body: "тайна",
  expires: now + hour,
};

/**
 * The random name gives each set-up a ledger of its own. `restart` opens a second display under
 * that name: it shares the stored tags, but not the queue in memory.
 */
function setUp(ledger?: PushDisplayLedger) {
  const shown: (NotificationOptions & { title: string })[] = [];
  const clock = { now };
  const registration = {
    async showNotification(title: string, options?: NotificationOptions) {
      if (options?.body === "broken") throw new Error("the platform refuses");
      shown.push({ title, ...options });
    },
  };
  const name = `push-${crypto.randomUUID()}`;
  const open = () =>
    createWebPushDisplay({ registration, clock: () => clock.now, ledger: ledger ?? createPushDisplayLedger(name) });
  return { display: open(), restart: open, shown, clock, end: () => deleteDB(name) };
}

test("a personal message shows its beginning and knows its conversation", async () => {
  const { display, shown } = setUp();
  const message = { type: "message", message_owner: "boris", message_chat: "c1", body: "ы".repeat(300) };
  expect(await display(message)).toBe(true);
  expect(shown).toEqual([
    {
      title: "QUILBA",
      body: "ы".repeat(160),
      icon: "/quilba-icon.png",
      data: { target: "#chats?notification_owner=boris&notification_chat=c1" },
    },
  ]);
  await display("nonsense");
  expect(shown[1]).toMatchObject({ body: "Откройте QUILBA", data: { target: "" } });
});

test("an event of a group is shown once on this device, without its words", async () => {
  const { display, restart, shown, clock, end } = setUp();
  // Both calls start together. The second waits its turn, so it finds the tag that the first has
  // stored; side by side both could find the ledger empty.
  expect(await Promise.all([display(group), display(group)])).toEqual([true, false]);
  expect(shown).toHaveLength(1);
  expect(shown[0]?.body).toBe("Новое сообщение — откройте QUILBA.");
  expect(shown[0]?.tag).toMatch(/^quilba-group-[0-9a-f]{64}$/);
  // the platform may stop the worker at any time
  const later = restart();
  expect(await later(group)).toBe(false);
  expect(await later({ ...group, event_id: "e2" })).toBe(true);
  // The stored tag ran out one hour after `now`, so two hours later the same event is new again.
  // It needs a later `expires`, because the old one would be over by itself.
  clock.now += 2 * hour;
  expect(await later({ ...group, expires: clock.now + hour })).toBe(true);
  await end();
});

test("a reminder names no group", async () => {
  const { display, shown } = setUp();
  const reminder = { type: "group_access_reminder", reminder_owner: "boris", reminder_group: "g1", id: "r1" };
  expect(await display({ ...reminder, expires: now + hour })).toBe(true);
  expect(shown[0]).toMatchObject({ body: "Срок доступа к группе скоро закончится." });
  expect(shown[0]?.tag).toMatch(/^quilba-reminder-/);
});

// The end must lie strictly after the clock and at most 24 hours ahead, so `now` is too early and
// 25 hours are too late. A missing end passes the first check and fails at the type check for
// groups.
for (const [name, change] of [
  ["is over", { expires: now }],
  ["would last more than a day", { expires: now + 25 * hour }],
  ["has no end", { expires: undefined }],
  ["has no id", { event_id: undefined }],
  ["leads nowhere", { message_chat: "" }],
  ["is of an unknown scope", { message_scope: "all" }],
] as const)
  test(`a push that ${name} is not shown`, async () => {
    const { display, shown } = setUp();
    expect(await display({ ...group, ...change })).toBe(false);
    expect(shown).toEqual([]);
  });

test("neither a broken memory nor a failed notification holds up the next one", async () => {
  const refuse = () => Promise.reject(new Error("no room"));
  const { display, shown } = setUp({ has: refuse, remember: refuse });
  // Not awaited here, so that the next push queues up behind a failing one.
  const failure = display({ type: "message", body: "broken" });
  const next = display(group);
  await expect(failure).rejects.toThrow();
  expect(await next).toBe(true);
  expect(shown).toHaveLength(1);
});
