/*
 * Checks which errors speak to the user in their own words: Russian text on an `Error` passes,
 * while browser and library errors and bare strings end in a stock text.
 */
import { afterEach, expect, test, vi } from "vitest";
import { messageOf } from "./records";

function errorOf(work: () => unknown): unknown {
  try {
    return work();
  } catch (error) {
    return error;
  }
}
const absent = undefined as unknown as { id: string };

afterEach(() => void vi.restoreAllMocks());

test.each([
  [new Error("Чат не найден"), "Чат не найден"],
  [
    new DOMException("The current transaction exceeded its quota limitations.", "QuotaExceededError"),
    "На устройстве закончилось место. Освободите память и повторите.",
  ],
  [new DOMException("Internal error", "UnknownError"), "Устройство не смогло выполнить действие. Повторите."],
  [errorOf(() => absent.id), "Чат не открылся."],
  [errorOf(() => JSON.parse("Привет")), "Чат не открылся."],
  [new Error("Invalid hash length"), "Чат не открылся."],
  ["Чат не найден", "Чат не открылся."],
])("%s is told as: %s", (error, expected) => {
  const report = vi.spyOn(window, "reportError").mockImplementation(() => undefined);
  expect(messageOf(error, "Чат не открылся.")).toBe(expected);
  // `messageOf` passes on every error, but only the real TypeError may arrive here, not the
  // SyntaxError from `JSON.parse`.
  expect(report.mock.calls).toEqual(error instanceof TypeError ? [[error]] : []);
});
