/*
 * Checks how the server's time is worked out from the `Date` of answers, with a device clock that
 * each test sets itself. A correction need only be right within 2000 ms, since `Date` has whole
 * seconds. The later tests cover clocks that are right, unusable answers and a clock that is set
 * back.
 */
import { expect, test } from "vitest";
import { createServerTime } from "./server-time";

const hour = 3_600_000;
const start = Date.parse("2026-03-05T12:00:00Z");
const answerOf = (time: number) => new Response("", { headers: { date: new Date(time).toUTCString() } });

test.each([
  ["an hour ahead", hour],
  ["an hour behind", -hour],
])("a device whose clock is %s knows the server's time after one answer", (_, off) => {
  let time = start;
  const server = createServerTime(() => time + off);
  expect(server.now()).toBe(start + off);
  const askedAt = time + off;
  time += 400;
  server.follow(answerOf(time), askedAt);
  // For the clock an hour ahead, the date loses the 400 ms, `ahead` becomes 2000 - 3,600,000, and
  // `now()` is exactly 2000 ms above `time`.
  expect(Math.abs(server.now() - time)).toBeLessThanOrEqual(2000);
  time += hour;
  expect(Math.abs(server.now() - time)).toBeLessThanOrEqual(2000);
});

test.each([
  ["a slow answer", 900, 8000],
  ["an answer that a busy server has dated late", -900, 30],
])("a clock that is right stays as it is after %s", (_, dated, tookMs) => {
  const server = createServerTime(() => start + tookMs);
  server.follow(answerOf(start + dated), start);
  // The -900 is cut to a full second early, which gives bounds of -1030 and 1000; 0 lies between
  // them and stays.
  expect(server.now()).toBe(start + tookMs);
});

test("an answer without a time changes nothing, nor does one during which the clock was set back", () => {
  const server = createServerTime(() => start);
  server.follow(new Response(""), start);
  server.follow(answerOf(start - hour), start + hour);
  expect(server.now()).toBe(start);
});

test("a clock that is set back goes on from the latest time, until the server says another", () => {
  let clock = start;
  const server = createServerTime(() => clock);
  server.goOn();
  clock -= hour;
  server.goOn();
  expect(server.now()).toBe(start);
  clock += 1000;
  expect(server.now()).toBe(start + 1000);
  server.follow(answerOf(clock), clock);
  // The answer cuts `ahead` from an hour to 2000 ms.
  expect(server.now()).toBeLessThanOrEqual(clock + 2000);
});
