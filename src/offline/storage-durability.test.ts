/*
 * Checks both the answer and how often the browser was asked to keep the data. Storage that is
 * already permanent is not asked for again, and without `request` nothing is asked at all.
 */
import { expect, test } from "vitest";
import { storageDurability } from "./storage-durability";

/** A browser that grants or refuses permanent storage. */
function managerOf({ isKept = false, agrees = false } = {}) {
  const asked = { times: 0 };
  const persist = async () => {
    asked.times += 1;
    // Consent has to last, because the code reads `persisted` once more after `persist` and
    // answers by that second reading.
    isKept ||= agrees;
    return isKept;
  };
  return { asked, manager: { persisted: async () => isKept, persist } };
}

for (const [state, request, durability, times] of [
  [{ isKept: true }, true, "persistent", 0],
  [{ agrees: true }, false, "temporary", 0],
  [{ agrees: true }, true, "persistent", 1],
  [{}, true, "temporary", 1],
] as const) {
  test(`${JSON.stringify(state)}${request ? ", asked" : ""}: ${durability}`, async () => {
    const { asked, manager } = managerOf(state);
    expect(await storageDurability(manager, { request })).toBe(durability);
    expect(asked.times).toBe(times);
  });
}

test("a browser that can't tell, or fails, is not believed", async () => {
  expect(await storageDurability(undefined)).toBe("unavailable");
  // The rejection must become an answer; if it got through, the await would throw and fail the
  // test.
  expect(await storageDurability({ persisted: () => Promise.reject(new Error("no")) })).toBe("unavailable");
});
