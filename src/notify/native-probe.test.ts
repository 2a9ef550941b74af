/*
 * Drives the probe controller and its dialog against a pretended phone and a scripted server.
 * `setUp` ties them together: `sent` collects the id of each posted test, and `arrive` puts a
 * receipt for the latest one on the phone. The controller tests read the returned view or the
 * rejection, while the last test goes through the real dialog and its buttons. The phone is
 * replaced before each test, so receipts don't leak from one to the next.
 */
import { beforeEach, expect, test } from "vitest";
import { notifications, type PhoneNotifications } from "../../tests/native-shell/notifications";
import {
  createNativeProbeController,
  nativeProbeMessage,
  type ProbeControllerOptions,
} from "./native-probe-controller";
import { mountNativeProbe } from "./native-probe-ui";
import { Refusal } from "./server-word";

let phone: PhoneNotifications;

beforeEach(() => {
  Reflect.deleteProperty(window, "QuilbaDevice");
  notifications();
  // Read only after `notifications()` has run, so that it is the phone of the current test.
  phone = window.phone.notifications;
});

const minute = 60_000;
const accepted = { deliveryConfirmed: false, accepted: true, outcome: "accepted" };
type Reply = Record<string, unknown> | Error;

/** A server that answers the tests one after the other, and a clock that only the test moves. */
function setUp(replies: Reply[], options: Partial<ProbeControllerOptions> = {}) {
  // The sources read these fields at the time of the call, so a test can change account, protocol
  // or time while a controller is at work.
  const world = { owner: "anna", now: Date.now(), protocol: 1 };
  const sent: string[] = [];
  const sources = {
    readOwner: async () => world.owner,
    readToken: async () => "token",
    async request(body: object | undefined) {
      // A request without a body only asks for the protocol, and doesn't count as a sent test.
      if (!body) return { diagnosticProtocol: world.protocol };
      const { probeId } = body as { probeId: string };
      sent.push(probeId);
      // The last reply is never used up: with one entry each test gets it, with two the second
      // serves all tests after the first.
      const reply = replies.length > 1 ? replies.shift() : replies[0];
      if (reply instanceof Error) throw reply;
      // The reply is spread last, so a `probeId` of its own replaces the echoed one. The case of
      // another test's id relies on that.
      return { probeId, ...reply };
    },
    now: () => world.now,
  };
  // Later spreads win: `more` over `options` over the shared sources. Controllers opened this way
  // share one server, phone and clock.
  const open = (more: Partial<ProbeControllerOptions> = {}) =>
    createNativeProbeController({ device: window.QuilbaDevice ?? {}, ...sources, ...options, ...more });
  const arrive = (change: Partial<PhoneNotifications["receipts"][number]> = {}) => {
    const receipt = { probeId: sent.at(-1) ?? "", owner: "anna", protocol: 1, receivedAt: world.now };
    phone.receipts.push({ ...receipt, presentation: "notification-requested", ...change });
  };
  return { world, sent, sources, open, controller: open(), arrive };
}

test("what was sent isn't received yet, and no second test goes out within a minute", async () => {
  const { controller, sent, arrive, world } = setUp([accepted]);
  expect(nativeProbeMessage(await controller.start())).toMatch(/^Сервис принял отправку/);
  await controller.start();
  expect(sent).toHaveLength(1);
  arrive();
  expect(nativeProbeMessage(await controller.refresh())).toMatch(
    /^Тест получен этим устройством. Android получил запрос/,
  );
  // Exactly 60,000 ms later the wait counts as over. The old receipt is still on the phone, but
  // the new test has another id, so `received` is false again.
  world.now += minute;
  expect(await controller.start()).toMatchObject({ received: false, outcome: "accepted" });
  expect(new Set(sent).size).toBe(2);
});

const unconfirmed = "Подтверждения отправки пока нет. Проверьте получение на телефоне.";
// An unclear outcome, such as a wrong id or a 502, holds the next test back for a minute, since
// the notification may still arrive. A 403 is final and leaves no wait. A 429 sets its own wait of
// 5000 ms, but a missing or year-long one becomes a minute.
for (const [name, reply, text, waitMs] of [
  ["speaks of another test", { ...accepted, probeId: "0".repeat(32) }, unconfirmed, minute],
  ["claims the delivery", { ...accepted, deliveryConfirmed: true }, unconfirmed, minute],
  ["is still sending", { deliveryConfirmed: false, pending: true }, unconfirmed, minute],
  ["fails", new Refusal("Сбой", 502), unconfirmed, minute],
  ["forbids it", new Refusal("Нельзя", 403), "Нельзя", 0],
  ["asks to wait", new Refusal("Позже", 429, 5000), "Позже", 5000],
  ["asks to wait for nobody knows how long", new Refusal("Позже", 429), "Позже", minute],
  ["asks to wait for a year", new Refusal("Позже", 429, 365 * 24 * 60 * minute), "Позже", minute],
] as [string, Reply, string, number][]) {
  test(`a server that ${name}`, async () => {
    const { controller, world } = setUp([reply]);
    const view = await controller.start();
    expect(nativeProbeMessage(view)).toBe(text);
    // The clock stands still during `start`, so the difference is the exact wait.
    expect((view.expiresAt ?? 0) - world.now).toBe(waitMs);
  });
}

test("only a receipt of this test, of this account and of today counts", async () => {
  const { controller, arrive, world } = setUp([accepted]);
  await controller.start();
  // A day is 86,400,000 ms. The last two changes miss the allowed span by a single millisecond,
  // one in the future and one too old.
  const day = 24 * 60 * minute;
  for (const change of [
    { probeId: "0".repeat(32) },
    { owner: "boris" },
    { protocol: 2 },
    { receivedAt: world.now + 1 },
    { receivedAt: world.now - day - 1 },
  ]) {
    // Emptied each time, so that the altered receipt is the only one that could count.
    phone.receipts = [];
    arrive(change);
    expect((await controller.refresh()).received).toBe(false);
  }
});

test("an account that goes takes its test along", async () => {
  const { controller, world, sent } = setUp([accepted], {
    // The account changes while the token is being read. Nothing may be sent, so the owner has to
    // be compared again between reading the token and posting.
    async readToken() {
      world.owner = "boris";
      return "token";
    },
  });
  await expect(controller.start()).rejects.toThrow("Аккаунт изменился. Повторите проверку");
  expect(sent).toEqual([]);
  expect(controller.state()).toEqual({ busy: false, received: false });
});

test("an older server is asked for nothing, and who has closed the dialog hears nothing", async () => {
  // Reading the token would fail with "asked". The text about the server shows that the protocol
  // is checked first.
  const { controller, world, open } = setUp([accepted], { readToken: () => Promise.reject(new Error("asked")) });
  world.protocol = 0;
  await expect(controller.start()).rejects.toThrow("Сервер пока не поддерживает этот тест");
  // The protocol is still 0 here, so the error also shows that a closed controller reports its
  // closing before the server's lack of support.
  const closed = open();
  const start = closed.start();
  closed.dispose();
  await expect(start).rejects.toThrow("Проверка закрыта");
});

test("the next dialog goes on where the last one was, unless the server had stretched the wait", async () => {
  const { controller, open, arrive, world } = setUp([accepted]);
  const view = await controller.start();
  arrive();
  // A second passes, yet `expiresAt` has to stay the same: the wait is taken over, not started
  // anew.
  world.now += 1000;
  expect(await open({ restoreRecord: view }).refresh()).toMatchObject({ expiresAt: view.expiresAt, received: true });
  phone.receipts = [];
  // One millisecond beyond the usual minute is enough for the record to be dropped as a whole.
  const stretched = { ...view, expiresAt: Number(view.expiresAt) + 1 };
  expect(await open({ restoreRecord: stretched }).refresh()).toEqual({ busy: false, received: false });
  expect(await open({ restoreRecord: { ...view, owner: "boris" } }).refresh()).toEqual({
    busy: false,
    received: false,
  });
});

test("the dialog counts down, tells received from sent and remembers its test", async () => {
  const { sources, arrive, world } = setUp([accepted]);
  const target = document.body;
  // Knowing the protocol isn't enough: this device has no way to hand over receipts, so no entry
  // is added.
  expect(mountNativeProbe({ target, device: { diagnosticProbeProtocol: () => 1 }, ...sources })).toBeNull();
  const entry = mountNativeProbe({ target, device: window.QuilbaDevice, ...sources });
  const dialog = () => document.querySelector<HTMLDialogElement>(".call-probe");
  const part = (selector: string) => dialog()?.querySelector(selector) as HTMLButtonElement;
  entry?.click();
  // Opening starts a refresh that locks both buttons, so the test has to wait for its end before
  // clicking.
  await expect.poll(() => part(".primary").disabled).toBe(false);
  part(".primary").click();
  await expect.poll(() => part("[data-wait]").textContent).toBe("Повторный тест через 60 сек.");
  expect(part(".primary").disabled).toBe(true);
  part("[data-close]").click();
  await expect.poll(dialog).toBeNull();
  // 20 of the 60 seconds pass while the dialog is closed, which leaves the 40 expected below.
  world.now += 20_000;
  arrive();
  entry?.click();
  await expect.poll(() => part("[role=status]").textContent).toMatch(/^Тест получен/);
  expect(part("[data-wait]").textContent).toBe("Повторный тест через 40 сек.");
  // This completes the 60 seconds. No click follows; the dialog's redraw every second notices it
  // and unlocks the button.
  world.now += 40_000;
  await expect.poll(() => part(".primary").disabled).toBe(false);
  dialog()?.close();
  entry?.remove();
});
