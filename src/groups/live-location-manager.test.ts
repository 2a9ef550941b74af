/*
 * Runs the manager, the tracker and the ledger together against a pretended server, clock,
 * geolocation and lock service. These stand in module variables that `beforeEach` sets anew, so
 * several windows opened in one test share them, as the windows of one device would. A test opens
 * windows, changes the position with `moveTo`, lets time go by with `pass`, and then looks at the
 * requests in `asked`, the running `watchers` and the stored `statuses`. Nothing that is scheduled
 * runs until `pass` moves the clock.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { ApiError } from "../kit/request-json";
import { createOfflineStore, type OfflineStore } from "../store/offline-store";
import { createLiveLocationLedger } from "./live-location-ledger";
import { createLiveLocationManager } from "./live-location-manager";
import type { LiveLocationSharing } from "./live-location-records";
import type { LiveLocationChange } from "./live-location-tracker";

const hour = 3_600_000;
const input = { id: "s1", scope: "chat" as const, target: "boris", hours: 1, lat: 55, lng: 37, accuracy: 9 };

/** The server: answers from its sharings, until a test puts something in its way. */
let server: Map<string, LiveLocationSharing>;
let asked: Record<string, unknown>[];
let hinder: (body: Record<string, unknown>) => unknown;
async function api(path: string, body: Record<string, unknown> | undefined): Promise<unknown> {
  // A read has no body, so its id is taken from the query of the path, and it is noted in the same
  // form as the others.
  const request = body ?? { action: "read", id: new URLSearchParams(path.split("?")[1]).get("id") };
  // Noted before `hinder` has its turn, so that requests which fail are counted too.
  asked.push(request);
  // Runs before the server changes anything: it can reject the request, or do something else while
  // the request is under way.
  await hinder(request);
  const sharing = server.get(String(request.id));
  switch (request.action) {
    case "create":
      server.set("s1", {
        ...input,
        ...request,
        owner: "anna",
        endsAt: now + hour,
        updated: now,
        active: true,
        stopped: false,
        sequence: 0,
      });
      return server.get("s1");
    case "stop":
      if (sharing) server.set(sharing.id, { ...sharing, active: false, stopped: true });
      return { ok: true };
    case "read":
      if (!sharing) throw new ApiError("Трансляция не найдена.", 404);
      return sharing;
    // Updates end up here. Only the number of the point is kept, since no test reads the place
    // from the server.
    default:
      if (sharing) server.set(sharing.id, { ...sharing, sequence: Number(request.sequence) });
      return sharing;
  }
}
const actions = () => asked.map(({ action }) => action);

let now: number;
let timers: { at: number; work: () => void }[];
/** Moves the clock, and runs what is due by then in its order. */
async function pass(ms: number): Promise<void> {
  const end = now + ms;
  // Looks at the timers afresh in each round, because work that runs may schedule more that is due
  // before `end`.
  for (;;) {
    const [next] = timers.filter(({ at }) => at <= end).sort((one, other) => one.at - other.at);
    if (!next) break;
    timers.splice(timers.indexOf(next), 1);
    now = Math.max(now, next.at);
    next.work();
    // Lets the promises of this work go on before the clock moves again; otherwise a request would
    // still count as busy when the next timer runs.
    await new Promise((resolve) => setTimeout(resolve));
  }
  now = end;
}

let watchers: Map<number, PositionCallback>;
let loseSignal: () => void;
const moveTo = (latitude: number, longitude = 37) => {
  for (const tell of watchers.values())
    tell({ coords: { latitude, longitude, accuracy: Number.NaN } } as GeolocationPosition);
};

let store: OfflineStore;
let epoch: number;
let locks: Set<string>;
/**
 * Each call makes a new ledger on the same store, so what one window writes is read by the others.
 */
const ledgerOf = () => createLiveLocationLedger(store, () => now);
const statuses = async () => (await ledgerOf().list("anna", epoch)).map(({ id, status }) => [id, status]);

/** A window of this device. */
function openWindow() {
  const changes: LiveLocationChange[] = [];
  const held = new Set<string>();
  const request = async (name: string, _: LockOptions, work: (lock: Lock | null) => Promise<unknown>) => {
    // Answers as the browser does with `ifAvailable`: null at once when the lock is taken, instead
    // of waiting for it.
    if (locks.has(name)) return work(null);
    locks.add(name);
    held.add(name);
    // The lock is held until the promise of the work settles, which in the manager happens on
    // release.
    return work({ name, mode: "exclusive" }).finally(() => locks.delete(name));
  };
  let last = 0;
  const manager = createLiveLocationManager({
    api,
    ledger: ledgerOf(),
    isCurrent: () => true,
    geolocation: {
      watchPosition(tell, fail) {
        loseSignal = () => fail?.({ code: 2, message: "" } as GeolocationPositionError);
        watchers.set(++last, tell);
        return last;
      },
      clearWatch: (id) => watchers.delete(id),
    },
    onChange: (change) => changes.push(change),
    locks: { request: request as LockManager["request"] },
    trackerOptions: {
      now: () => now,
      // The number returned is just the new length of the list; nothing here looks it up again.
      schedule: (work, ms) => timers.push({ at: now + ms, work }),
      // Timers that were called off still run in `pass`, so the tracker's own checks must make
      // them harmless.
      unschedule: () => undefined,
    },
  });
  manager.bind("anna", epoch);
  return { manager, changes };
}
const start = ({ manager }: ReturnType<typeof openWindow>) => manager.start(input, "anna", epoch);
const restore = ({ manager }: ReturnType<typeof openWindow>) => manager.restore("anna", epoch);
const stop = ({ manager }: ReturnType<typeof openWindow>) => manager.stop("s1", "anna", epoch);

beforeEach(async () => {
  [now, timers, watchers, locks] = [1_000_000, [], new Map(), new Set()];
  [server, asked, hinder] = [new Map(), [], () => undefined];
  // Random names keep the records of one test out of the next.
  store = createOfflineStore({ name: `places-${crypto.randomUUID()}`, ownerStorageKey: crypto.randomUUID() });
  await store.activateOfflineOwner("anna");
  // Windows are bound to this epoch, and the ledger checks it with each call, so it is read after
  // the owner is set and before a window opens.
  epoch = await store.offlineEpoch();
});

test("of a way the newest point goes out every five seconds, until the end", async () => {
  await start(openWindow());
  for (let step = 1; step <= 12; step += 1) {
    moveTo(step);
    // Latitude 91 isn't a place, so it must not replace the point before it.
    moveTo(91);
    await pass(1000);
  }
  // The first point waits the full five seconds from the start, and by then the fifth step is the
  // newest; the next request takes the tenth. Steps 11 and 12 wait for a third that isn't due
  // within these twelve seconds. The accuracy NaN goes out as null.
  const updates = asked.filter(({ action }) => action === "update");
  expect(updates).toMatchObject([
    { sequence: 1, lat: 5, accuracy: null },
    { sequence: 2, lat: 10 },
  ]);
  await pass(hour);
  expect(watchers.size).toBe(0);
});

test("the point of somebody who stands still stays fresh, as long as the device knows it", async () => {
  await start(openWindow());
  moveTo(1);
  const updates = () => asked.filter(({ action }) => action === "update").length;
  await pass(5000);
  for (let minute = 1; minute <= 3; minute += 1) {
    await pass(60_000);
    // The first point goes out after 5 s and is repeated after 25, 45 and 65 s: three for each
    // minute, on top of the first.
    expect(updates()).toBe(1 + 3 * minute);
  }
  // one that got lost is followed by the next
  hinder = () => Promise.reject(new Error("no connection"));
  // The eleventh request fails, but its repeat was planned before it was sent, so the twelfth
  // follows 20 s later.
  await pass(20_000);
  hinder = () => undefined;
  await pass(20_000);
  expect(updates()).toBe(12);
  // Without a known place the repeat that comes due sends nothing and plans no other.
  loseSignal();
  await pass(60_000);
  expect(updates()).toBe(12);
  moveTo(2);
  await pass(25_000);
  // The last request is long ago, so the new point goes out at once as the thirteenth, and its
  // repeat after 20 s is the fourteenth.
  expect(updates()).toBe(14);
});

test("a phone that sets its clock back goes on telling where it is", async () => {
  await start(openWindow());
  // The last sending now seems to lie half an hour ahead. Without a limit the next point would
  // wait 30 minutes and 5 seconds.
  now -= hour / 2;
  moveTo(1);
  await pass(5000);
  expect(actions()).toEqual(["create", "update"]);
});

test.each([
  [
    "no longer runs there",
    () => server.set("s1", { ...(server.get("s1") as LiveLocationSharing), active: false }),
    "ended",
  ],
  ["is closed to its person", () => (hinder = () => Promise.reject(new ApiError("Нет", 403))), "access-revoked"],
] as const)("the device falls silent when the sharing %s", async (_, change, status) => {
  const page = openWindow();
  await start(page);
  change();
  moveTo(1);
  await pass(5000);
  expect([watchers.size, page.changes.at(-1)?.status]).toEqual([0, status]);
});

test("a stop without a network holds at once, and reaches the server after a reload", async () => {
  const page = openWindow();
  await start(page);
  hinder = () => Promise.reject(new Error("Нет сети"));
  await expect(stop(page)).rejects.toThrow("Нет сети");
  expect(watchers.size).toBe(0);
  expect(await statuses()).toEqual([["s1", "stop-pending"]]);
  page.manager.dispose();

  const next = openWindow();
  // The server still can't be reached, so the stop stays pending, and the position must not be
  // watched again.
  await restore(next);
  expect([next.changes.at(-1)?.status, watchers.size]).toEqual(["stop-pending", 0]);
  hinder = () => undefined;
  await restore(next);
  expect([server.get("s1")?.stopped, await statuses()]).toEqual([true, [["s1", "stopped"]]]);
  asked = [];
  await restore(next);
  // A stopped entry stays in the ledger until it expires, but costs no more requests.
  expect(asked).toEqual([]);
});

test("a stop that comes during the creation ends what the server then begins", async () => {
  const page = openWindow();
  hinder = async ({ action }) => {
    // The other window's stop reaches the server before the sharing exists there, so it changes
    // nothing on it. The ledger keeps the stop, and the first window must send it again after the
    // creation.
    if (action === "create") await stop(openWindow());
  };
  expect(await start(page)).toMatchObject({ active: false });
  expect([server.get("s1")?.stopped, watchers.size]).toEqual([true, 0]);
});

test("looking for what was left leaves alone what is just being created", async () => {
  const page = openWindow();
  hinder = async ({ action }) => {
    if (action === "create") await restore(page);
  };
  expect(await start(page)).toMatchObject({ active: true });
  expect(actions()).toEqual(["create"]);
});

test("a creation whose answer got lost is followed; one that never arrived is given up", async () => {
  const page = openWindow();
  const lost = () => Promise.reject(new Error("Нет ответа"));
  hinder = lost;
  await expect(start(page)).rejects.toThrow("Нет ответа");
  hinder = () => undefined;
  // Puts the sharing on the server directly, as if the creation had arrived and only its answer
  // was lost.
  await api("", { ...input, action: "create" });
  await restore(page);
  expect([watchers.size, await statuses()]).toEqual([1, [["s1", "tracking"]]]);

  page.manager.dispose();
  server.clear();
  const next = openWindow();
  await restore(next);
  // The read now fails with 404, which ends the entry instead of leaving it to wait.
  expect([watchers.size, await statuses()]).toEqual([0, [["s1", "stopped"]]]);
});

test("one window follows the device, each may stop, and the next one takes over", async () => {
  const [first, second] = [openWindow(), openWindow()];
  await start(first);
  // Refused for want of the lock, before the ledger is written, so no entry for `s2` is left
  // behind.
  await expect(second.manager.start({ ...input, id: "s2" }, "anna", epoch)).rejects.toThrow("в другом окне QUILBA");
  await restore(second);
  expect([watchers.size, second.changes.at(-1)?.status]).toEqual([1, "waiting"]);
  first.manager.dispose();
  // The lock is given back only after some promises have settled, not within `dispose` itself.
  await vi.waitFor(() => expect(locks.size).toBe(0));
  await restore(second);
  expect(watchers.size).toBe(1);
  // The first window is bound to nobody after `dispose`, so its call is refused and the second one
  // does the stopping.
  await stop(first).catch(() => stop(second));
  expect(server.get("s1")?.stopped).toBe(true);
});

test("with another account nothing goes on here, and nothing is stopped there", async () => {
  const page = openWindow();
  await start(page);
  // Changing the account ends the watching here without a word to the server, where the sharing
  // stays active.
  page.manager.bind("boris", epoch + 1);
  expect([watchers.size, server.get("s1")?.active]).toEqual([0, true]);
  await expect(start(page)).rejects.toThrow("Аккаунт изменился");
});

test("the ledger takes the server's end time once, and no more sharings than it can hold", async () => {
  const ledger = ledgerOf();
  await ledger.rememberIntent("anna", input, epoch);
  const sharing = (await api("", { ...input, action: "create" })) as LiveLocationSharing;
  await ledger.remember("anna", sharing, epoch);
  // The end time reckoned on the device may be replaced once by the server's; after that another
  // one counts as a different sharing.
  await expect(ledger.remember("anna", { ...sharing, endsAt: now + 5 }, epoch)).rejects.toThrow("изменилась");
  await expect(ledger.rememberIntent("anna", { ...input, hours: 3 }, epoch)).rejects.toThrow("Некорректная");
  // Adds 31 entries to the one already there, which makes 32, the most that the ledger takes.
  for (let count = 1; count < 32; count += 1)
    await ledger.rememberIntent("anna", { ...input, id: `more${count}` }, epoch);
  await expect(ledger.rememberIntent("anna", { ...input, id: "last" }, epoch)).rejects.toThrow("Слишком много");
  // All entries have expired by now, and the next change removes them before it counts.
  now += 2 * hour;
  await ledger.rememberIntent("anna", { ...input, id: "last" }, epoch);
  expect(await statuses()).toEqual([["last", "creating"]]);
});
