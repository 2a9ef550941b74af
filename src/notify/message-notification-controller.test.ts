/*
 * Runs the controller against an in-memory page whose waiting fragment, owner and busy flag a test
 * can change at will. The callbacks in setUp read that page and record what was opened, said and
 * offered, so the tests compare these records and the answer of request. Where timing matters, a
 * gate holds flush or open half-way while the test changes the page or asks again.
 */
import { expect, test } from "vitest";
import {
  createMessageNotificationController,
  type MessageNotificationOptions,
} from "./message-notification-controller";

const fragment = (chat: string, owner = "boris") => `#chats?notification_owner=${owner}&notification_chat=${chat}`;

function setUp(options: Partial<MessageNotificationOptions> = {}) {
  const page = { pending: fragment("c1"), owner: "boris", busy: false, offered: false };
  const opened: (string | null)[] = [];
  const said: string[] = [];
  const controller = createMessageNotificationController({
    getOwner: () => page.owner,
    peek: () => page.pending,
    take(expected) {
      // A fragment that was replaced meanwhile stays in place, and the empty answer tells the
      // controller that it got nothing.
      if (page.pending !== expected) return "";
      page.pending = "";
      return expected;
    },
    isBusy: () => page.busy,
    async open({ chat }) {
      opened.push(chat);
      return true;
    },
    onDeferred: (isOffered) => {
      page.offered = isOffered;
    },
    onError: (text) => said.push(text),
    ...options,
  });
  return { page, opened, said, ...controller };
}

/** A promise that the test settles. */
function gate() {
  // The promise runs its executor at once, so this placeholder is already replaced by the real
  // resolve when gate returns.
  let open: (value: boolean) => void = () => {};
  const passed = new Promise<boolean>((resolve) => {
    open = resolve;
  });
  return { passed, open };
}

test("a target opens once", async () => {
  const { page, opened, request } = setUp();
  expect(await request()).toBe(true);
  expect(await request()).toBe(false);
  expect([opened, page.offered]).toEqual([["c1"], false]);
});

test("another account's target opens nothing and is gone", async () => {
  const { page, opened, said, request } = setUp();
  page.owner = "anna";
  await request();
  // The first request has dropped the foreign fragment, so this one reads an empty text. That is
  // why one message is expected and not two.
  await request();
  expect(said).toEqual(["Уведомление относится к другому аккаунту."]);
  expect([opened, page.pending, page.offered]).toEqual([[], "", false]);
});

test("whoever is busy is offered it, and it opens when he asks", async () => {
  const { page, opened, request } = setUp();
  page.busy = true;
  expect(await request()).toBe(false);
  expect([opened, page.offered]).toEqual([[], true]);
  page.busy = false;
  expect(await request()).toBe(true);
  expect(page.offered).toBe(false);
});

const failure = "Не удалось открыть переписку. Нажмите «Открыть» для повторной попытки.";
// Only a thrown error leads to a message. A plain false from flush or open just makes the offer,
// hence the empty lists.
for (const [name, options, words] of [
  ["what is being written isn't safe", { flush: async () => false }, []],
  ["its saving fails", { flush: () => Promise.reject(new Error("no room")) }, [failure]],
  ["the conversation doesn't open", { open: async () => false }, []],
] as const)
  test(`when ${name}, the target goes on waiting`, async () => {
    const { page, said, request } = setUp(options);
    expect(await request()).toBe(false);
    expect([page.pending, page.offered, said]).toEqual([fragment("c1"), true, words]);
  });

test("what comes during an attempt is opened after it, however often it was asked for", async () => {
  const saving = gate();
  const { page, opened, request } = setUp({ flush: () => saving.passed });
  const first = request();
  // The first attempt has read c1 and is waiting in flush. The two requests below make it
  // outdated, so it ends without opening c1, and together they cause a single further attempt,
  // which finds c2.
  page.pending = fragment("c2");
  expect(await Promise.all([request(), request()])).toEqual([false, false]);
  saving.open(true);
  expect(await first).toBe(false);
  await expect.poll(() => page.pending).toBe("");
  expect(opened).toEqual(["c2"]);
});

for (const [name, change] of [
  ["another account", ({ page }) => Object.assign(page, { owner: "anna" })],
  ["a page that was put away", ({ suspend }) => suspend()],
] as [string, (of: ReturnType<typeof setUp>) => void][])
  test(`${name} ends an attempt without a trace`, async () => {
    const opening = gate();
    const world = setUp({ open: () => opening.passed });
    const attempt = world.request();
    // A timer runs after the waiting microtasks, so the attempt is past flush and held inside open
    // when the change comes.
    await new Promise((resolve) => setTimeout(resolve));
    change(world);
    opening.open(true);
    expect(await attempt).toBe(false);
    expect([world.page.pending, world.page.offered, world.said]).toEqual([fragment("c1"), false, []]);
  });

test("a page that comes back opens what arrived meanwhile", async () => {
  const { opened, request, suspend } = setUp();
  suspend();
  // No separate call is needed after suspend, because request itself lifts the suspension.
  expect(await request()).toBe(true);
  expect(opened).toEqual(["c1"]);
});
