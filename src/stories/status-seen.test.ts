/*
 * Checks how marks of watched statuses are stored, expire and stay with their account. The tests
 * move `now` by hand, and each `open()` makes a new store object over the same device, like
 * another window.
 */
import { beforeEach, expect, test } from "vitest";
import type { OfflineStore } from "../store/offline-store";
import { useDevice } from "../store/store-testing";
import { createStatusSeenStore } from "./status-seen";

const dayMs = 86_400_000;
const openDevice = useDevice();
let store: OfflineStore;
let now: number;

beforeEach(() => {
  store = openDevice();
  now = 1_800_000_000_000;
});

const open = () => createStatusSeenStore({ owner: "anna", store, clock: () => now });
const seen = async () => [...(await open().read())].sort();

test("a status counts as seen until it ends, in every window", async () => {
  const [one, other] = [open(), open()];
  expect(await one.mark({ id: "day", expires: now + dayMs })).toBe(true);
  expect(await other.mark({ id: "three", expires: now + 3 * dayMs })).toBe(true);
  // `null` becomes 0 and `undefined` becomes NaN, `now` is already over, and five days exceed the
  // longest life of a status.
  for (const expires of [null, undefined, now, now + 5 * dayMs])
    expect(await one.mark({ id: "odd", expires })).toBe(false);
  expect(await seen()).toEqual(["day", "three"]);
  now += 2 * dayMs;
  expect(await seen()).toEqual(["three"]);
});

test("a full record forgets what ends first", async () => {
  const entries = Array.from({ length: 10_000 }, (_, index) => ({ id: `s${index}`, expires: now + 1000 + index }));
  await store.saveSnapshot("anna", "ui/status-seen/v1", { version: 1, entries });
  // The mark would be number 10,001 and ends first of all, so it is itself cut off. "late" pushes
  // out "s0" instead, which ends at `now + 1000`.
  expect(await open().mark({ id: "soon", expires: now + 1 })).toBe(false);
  expect(await open().mark({ id: "late", expires: now + dayMs })).toBe(true);
  const left = await open().read();
  expect([left.size, left.has("s0"), left.has("s1"), left.has("late")]).toEqual([10_000, false, true, true]);
});

test("the marks of one account stay with it", async () => {
  const marks = open();
  await marks.mark({ id: "day", expires: now + dayMs });
  // `marks` has already bound itself to the sign-in of "anna", so reading throws and marking gives
  // false.
  await store.activateOfflineOwner("boris", undefined, true);
  await expect(marks.read()).rejects.toThrow("Аккаунт изменился");
  expect(await marks.mark({ id: "other", expires: now + dayMs })).toBe(false);
});
