/*
 * Runs the lease against a store in memory and a clock that the tests set by hand. The records
 * outlive each `open()`, so two leases behave like two windows over one store. `grant` captures
 * and saves at one moment, while tests that need a gap between the request and its answer call
 * `capture` and `save` themselves.
 */
import { beforeEach, expect, test, vi } from "vitest";
import type { OfflineStore } from "../store/offline-store";
import { createTopicLease } from "./topic-lease";

type Store = Pick<OfflineStore, "loadSnapshot" | "updateSnapshot">;

let now: number;
let records: Map<string, unknown>;
let writes: number;
beforeEach(() => {
  [now, writes] = [40, 0];
  records = new Map();
});

const store: Store = {
  loadSnapshot: async (_, path) => ({ value: records.get(path), epoch: 1 }) as never,
  // Mirrors what the lease relies on: a foreign epoch gives null, and a change that returns
  // undefined writes nothing and gives back the record as it is. Only real writes are counted.
  updateSnapshot: async (_, path, change, epoch) => {
    if (epoch !== 1) return null;
    const value = change(records.get(path) ?? null);
    if (value === undefined) return records.get(path) ?? null;
    writes += 1;
    records.set(path, value);
    return value;
  },
};
/** Each window has a lease store of its own. */
const open = () => createTopicLease({ store, clock: () => now });
const allowedAt = (time: number, leases = open()) => {
  now = time;
  return leases.allowed("anna", "g1", 1);
};
async function grant(access: unknown, at = now): Promise<boolean> {
  now = at;
  const leases = open();
  return leases.save("anna", await leases.capture("anna", "g1"), access, 1);
}

// Asked at 40 with 160 - 100 = 60 ms left, the deadline is 100, although the answer was saved at
// 90. Access holds at 99 and is over at 100. A record read under epoch 2 does not count, since the
// store holds epoch 1.
test("the time that the server gives is counted from the moment of asking, by the device's clock", async () => {
  expect(await allowedAt(40)).toBe(false);
  const leases = open();
  const captured = await leases.capture("anna", "g1");
  now = 90;
  expect(await leases.save("anna", captured, { checkedAt: 100, expiresAt: 160 }, 1)).toBe(true);
  expect([await allowedAt(99), await allowedAt(100)]).toEqual([true, false]);
  await grant({ checkedAt: 100, expiresAt: null });
  expect(await allowedAt(10 ** 12)).toBe(true);
  expect(await leases.allowed("anna", "g1", 2)).toBe(false);
});

test("a clock that went back locks until the server has said it anew, also for other windows", async () => {
  await grant({ checkedAt: 0, expiresAt: 1000 });
  const leases = open();
  expect(await allowedAt(70, leases)).toBe(true);
  expect(await allowedAt(69, leases)).toBe(false);
  expect(await leases.look("anna", "g1", 1)).toBe("clock changed");
  // A new window at 500 is still within the term, which ends at 1040, but the stored mark of the
  // changed clock keeps it locked.
  expect(await allowedAt(500)).toBe(false);
  await grant({ checkedAt: 0, expiresAt: 1000 }, 60);
  expect(await allowedAt(60, leases)).toBe(true);
});

// Granted at 40 for 100 ms, the term ends at 140. Once that end was seen, setting the clock to 100
// does not reopen it.
test("time that has run out does not come back with the clock", async () => {
  await grant({ checkedAt: 0, expiresAt: 100 });
  expect(await allowedAt(140)).toBe(false);
  now = 100;
  expect(await open().look("anna", "g1", 1)).toBe("ended");
});

test.each([
  ["once", 3_600_000, 1],
  ["nothing where access has no end", null, 0],
])("a minute of watching writes %s", async (_name, expiresAt, expected) => {
  await grant({ checkedAt: 0, expiresAt }, 0);
  const leases = open();
  // The grant itself wrote a record, so the count starts after it.
  writes = 0;
  for (let second = 1; second <= 60; second += 1) await allowedAt(second * 1000, leases);
  expect(writes).toBe(expected);
});

test("an older answer never replaces a newer decision", async () => {
  const leases = open();
  // Both captures hold a null token. The first save stores a new token, so the second no longer
  // matches and neither its save nor its revoke is accepted.
  const [one, other] = [await leases.capture("anna", "g1"), await leases.capture("anna", "g1")];
  expect(await leases.save("anna", one, { checkedAt: 0, expiresAt: null }, 1)).toBe(true);
  expect(await leases.save("anna", other, { checkedAt: 0, expiresAt: 0 }, 1)).toBe(false);
  expect(await leases.revoke("anna", other, 1)).toBe(false);
  expect(await allowedAt(50)).toBe(true);
  expect(await leases.revoke("anna", await leases.capture("anna", "g1"), 1)).toBe(true);
  expect(await allowedAt(50)).toBe(false);
});

test.each([
  [undefined, "Не удалось проверить срок доступа"],
  [{ checkedAt: -1, expiresAt: null }, "Не удалось проверить срок доступа"],
  [{ checkedAt: 5, expiresAt: 4 }, "Не удалось проверить срок доступа"],
  [{ checkedAt: 5 }, "Не удалось проверить срок доступа"],
  [{ checkedAt: 0, expiresAt: Number.MAX_SAFE_INTEGER }, "Неверный срок доступа"],
])("the stamp %j is refused, and the older decision stays", async (stamp, text) => {
  await grant({ checkedAt: 0, expiresAt: null });
  await expect(grant(stamp)).rejects.toThrow(text);
  expect(await allowedAt(50)).toBe(true);
});

test("an id is a text of a hundred characters at most", async () => {
  for (const id of ["", "я".repeat(101)]) await expect(open().capture("anna", id)).rejects.toThrow("Invalid group");
  const clock = vi.fn(() => 50);
  const leases = createTopicLease({ store, clock });
  const captured = await leases.capture("anna", "я".repeat(100));
  // The clock reads 49 after a capture at 50, so the time since asking can't be measured and the
  // save is refused.
  clock.mockReturnValue(49);
  const access = { checkedAt: 0, expiresAt: null };
  await expect(leases.save("anna", captured, access, 1)).rejects.toThrow("Часы устройства изменились");
});
