/*
 * Drives the retry memory with a clock and a chance that the test sets, so the pauses are exact
 * numbers.
 */
import { expect, test } from "vitest";
import { createOfflineReadRetry } from "./offline-read-retry";

function setUp(chance = 0.5, maxEntries = 256) {
  const time = { now: 0 };
  return { time, retry: createOfflineReadRetry({ clock: () => time.now, random: () => chance, maxEntries }) };
}

// Chance 0 gives the factor 0.8 and chance 1 gives 1.2. The count stops at 5: 2000 * 16 * 0.8 =
// 25600 repeats, while 2000 * 16 * 1.2 = 38400 is cut to 30000.
for (const [chance, delays] of [
  [0, [1600, 3200, 6400, 12_800, 25_600, 25_600]],
  [1, [2400, 4800, 9600, 19_200, 30_000, 30_000]],
] as const) {
  test(`each failure in a row doubles the pause, up to 30 s (chance ${chance})`, () => {
    const { time, retry } = setUp(chance);
    for (const delay of delays) {
      retry.failed("a", "network");
      expect(retry.cooling("a")).toEqual({ reason: "network", retryAfterMs: delay });
      time.now += delay;
      expect(retry.cooling("a")).toBeNull();
    }
    retry.clear("a");
    retry.failed("a", "server");
    expect(retry.cooling("a")?.retryAfterMs).toBe(delays[0]);
  });
}

test("a clock that goes back forgets, and the oldest failure makes room", () => {
  const { time, retry } = setUp(0.5, 2);
  time.now = 100;
  retry.failed("a", "network");
  time.now = 50;
  expect(retry.cooling("a")).toBeNull();
  // The second failure of a moves it behind b, so c pushes out b.
  for (const key of ["a", "b", "a", "c"]) retry.failed(key, "network");
  expect(["a", "b", "c"].filter((key) => retry.cooling(key))).toEqual(["a", "c"]);
});
