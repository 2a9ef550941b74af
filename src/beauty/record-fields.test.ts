/*
 * Checks that prices and times survive the way from form to record and back.
 */
import { expect, test } from "vitest";
import { localDateInput } from "../kit/local-time";
import { fieldsOfPayload, payloadOf } from "./record-fields";

// In floating point 0.29 * 100 is 28.999999999999996 and 1.1 * 100 is 110.00000000000001, so these
// fail without rounding.
test.each([
  ["0.29", 29],
  ["2200", 220_000],
  ["1.1", 110],
  ["4.35", 435],
])("%s rubles are %i kopecks, and back", (price, kopecks) => {
  expect(payloadOf({ price })).toEqual({ price: kopecks });
  expect(Number(fieldsOfPayload({ price: kopecks }).price)).toBe(Number(price));
});

test("a time is that of the device, to the minute", () => {
  // Months count from 0: 11 is December.
  const start = new Date(2026, 11, 24, 9, 5).getTime();
  expect(localDateInput(start)).toBe("2026-12-24T09:05");
  expect(payloadOf(fieldsOfPayload({ start, marketingConsent: true }))).toEqual({ start, marketingConsent: true });
});
