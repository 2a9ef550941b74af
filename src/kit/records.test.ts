import { expect, test } from "vitest";
import { messageOf } from "./records";

test("the browser's own English never reaches the user", () => {
  const full = new DOMException("The current transaction exceeded its quota limitations.", "QuotaExceededError");
  expect(messageOf(full)).toBe("На устройстве закончилось место. Освободите память и повторите.");
  const broken = new DOMException("Internal error opening backing store for indexedDB.open.", "UnknownError");
  expect(messageOf(broken, String(broken))).toBe("Устройство не смогло выполнить действие. Повторите.");
  expect(messageOf(new Error("Чат не найден"))).toBe("Чат не найден");
});
