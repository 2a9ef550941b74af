/*
 * Checks how long a code counts as valid, and which codes are accepted meanwhile. A window begins
 * with a server reply and is then asked through refresh and accepts. Fake timers let time pass,
 * while setSystemTime moves the wall clock alone.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createOtpWindow } from "./otp-window";

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

/**
 * A fixed server time, unrelated to the test's own clock.
 */
const issuedAt = 1_700_000_000_000;
/**
 * The life of 300 s less the 1.5 s of the request leaves 298.5 s, shown as 299.
 */
const replyNow = (more: object = {}) => ({
  challenge: "c",
  issuedAt,
  expires: issuedAt + 300_000,
  requestElapsedMs: 1500,
  receivedAtMonotonic: performance.now(),
  ...more,
});

test("a code ends with the server's time, the way included, and cannot be prolonged", () => {
  const otp = createOtpWindow();
  expect(otp.begin(replyNow())).toEqual({ active: true, expired: false, seconds: 299, codeLength: 8 });
  vi.advanceTimersByTime(200_000);
  // The same challenge arrives again and keeps its first end: 298.5 less 200 gives 98.5, shown as
  // 99.
  expect(otp.begin(replyNow()).seconds).toBe(99);
  expect(otp.accepts("c", "12345678")).toBe(true);
  for (const [challenge, code] of [
    ["d", "12345678"],
    ["c", "1234"],
    ["c", "1234567x"],
    [null, "12345678"],
  ] as const)
    expect(otp.accepts(challenge, code)).toBe(false);
  vi.advanceTimersByTime(98_500);
  expect(otp.refresh()).toMatchObject({ active: true, expired: true, seconds: 0 });
  expect(otp.accepts("c", "12345678")).toBe(false);
});

// A lead of 1.5 s changes nothing, but 60 s is subtracted: 238.5, shown as 239. A clock set back
// by 3 s ends the code.
test.each([
  [1_500, 299],
  // after the phone has slept, the server still accepts the code
  [60_000, 239],
  [299_000, 0],
  [-3_000, 0],
])("a wall clock that is %i ms ahead of the other one leaves %i s", (ahead, seconds) => {
  const otp = createOtpWindow();
  otp.begin(replyNow());
  vi.setSystemTime(Date.now() + ahead);
  // Asked twice, because the same lead must not be subtracted again.
  for (const _ of [1, 2]) expect(otp.refresh()).toMatchObject({ seconds, expired: seconds === 0 });
});

test.each([
  [
    "a longer life than five minutes",
    { expires: issuedAt + 300_001 },
    "Не удалось проверить срок кода. Запросите новый.",
  ],
  ["an end before its beginning", { expires: issuedAt - 1 }, "Не удалось проверить срок кода. Запросите новый."],
  ["an unknown length", { codeLength: 6 }, "Неизвестный формат кода. Запросите новый код."],
  ["no challenge", { challenge: "" }, "Сервер не подтвердил запрос кода."],
  ["an arrival in the future", { receivedAtMonotonic: 1e12 }, "Не удалось проверить время запроса."],
])("%s is refused and closes the old window", (_, more, message) => {
  const otp = createOtpWindow();
  otp.begin(replyNow());
  expect(() => otp.begin(replyNow(more))).toThrow(message);
  // The refused reply also ends the good window that was open before it.
  expect(otp.refresh().active).toBe(false);
});

test("without the time of issue the end is wall-clock time", () => {
  const otp = createOtpWindow();
  expect(otp.begin({ challenge: "c" }).seconds).toBe(300);
  // An end that has just passed is accepted as expired, while one beyond five minutes throws.
  expect(otp.begin({ challenge: "c", codeLength: 4, expires: Date.now() - 1 })).toMatchObject({
    expired: true,
    codeLength: 4,
  });
  expect(() => otp.begin({ challenge: "c", expires: Date.now() + 300_001 })).toThrow("срок кода");
});
