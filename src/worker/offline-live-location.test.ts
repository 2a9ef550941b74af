/*
 * Runs offlineLiveLocations against a real store and checks what a saved sharing may still show.
 * The store gets three sessions of anna and the marks of two messages, and a saved row meets its
 * session by id and its mark by conversation and id. All of it is set up anew before each test,
 * under random names, so no test sees what another has stored.
 */
import { beforeEach, expect, test } from "vitest";
import { liveSessionsPath } from "../store/live-sessions";
import { createOfflineStore, type OfflineStore } from "../store/offline-store";
import { offlineLiveLocations } from "./offline-live-location";
import { rememberMessageAction } from "./offline-message-marks";

const now = 1_000_000;
const place = { scope: "chat", target: "boris" };
const point = { lat: 55.75, lng: 37.62, accuracy: 10 };
const noPoint = { lat: null, lng: null, accuracy: null };
/**
 * A sharing still runs by default, since it ends 1 ms after now. The overrides come last and win.
 */
const saved = (id: string, more: object = {}) => ({
  id,
  owner: "anna",
  ...place,
  hours: 1,
  endsAt: now + 1,
  updated: now,
  active: true,
  stopped: false,
  ...point,
  ...more,
});

let store: OfflineStore;
let epoch: number;

beforeEach(async () => {
  store = createOfflineStore({ name: `places-${crypto.randomUUID()}`, ownerStorageKey: crypto.randomUUID() });
  await store.activateOfflineOwner("anna");
  // The epoch is read after the activation, because marks are refused under an epoch that isn't
  // current.
  ({ epoch } = await store.offlineIdentity());
  const session = (id: string, status: string) => ({ ...saved(id), sequence: 0, status });
  const items = [session("pending", "stop-pending"), session("stopped", "stopped"), session("running", "tracking")];
  await store.saveSnapshot("anna", liveSessionsPath, { items });
  await rememberMessageAction(store, { owner: "anna", epoch, ...place, message: "hidden", action: "hide" });
  await rememberMessageAction(store, { owner: "anna", epoch, ...place, message: "deleted", action: "delete" });
});

/**
 * When the account has changed this gives undefined, not null, so toBeNull below passes just for a
 * sharing that was left out.
 */
const view = async (value: unknown) => (await offlineLiveLocations(store, { owner: "anna", epoch, value, now }))?.value;

test.each([
  ["a running one", saved("running"), { active: true, pendingStop: false, ...point }],
  ["one that was stopped here without a network", saved("pending"), { active: false, pendingStop: true, ...noPoint }],
  ["one that was stopped here", saved("stopped"), { active: false, stopped: true, pendingStop: false, ...noPoint }],
  ["one of somebody else with such an id", saved("pending", { owner: "boris" }), { active: true, ...point }],
  ["one that is over by now", saved("past", { endsAt: now }), { active: false, stopped: false, ...noPoint }],
])("%s shows what it may", async (_, sharing, shown) => {
  expect(await view(sharing)).toMatchObject(shown);
  expect(await view([sharing])).toMatchObject([shown]);
});

test("what hangs on a message goes with it", async () => {
  // An expiry equal to now already counts as past, and null is skipped because it is no record.
  const gone = [saved("hidden"), saved("deleted"), saved("expired", { expires: now }), null];
  expect(await view([...gone, saved("running")])).toMatchObject([{ id: "running" }]);
  for (const sharing of gone) expect(await view(sharing)).toBeNull();
});

test("another account sees none", async () => {
  await store.activateOfflineOwner("boris", undefined, true);
  // The whole answer is null here, not an empty list: the marks can't be read for an owner who has
  // left.
  expect(await offlineLiveLocations(store, { owner: "anna", epoch, value: [saved("running")], now })).toBeNull();
});
