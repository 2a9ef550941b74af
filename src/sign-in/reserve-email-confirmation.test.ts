/*
 * Tests the linking of a reserve address against a fake server and a fake signed-in account, both
 * held in a small `world` object. The cases run a request and then a verification, and change the
 * account or cancel in the middle of a call to see that nothing gets confirmed.
 */
import { expect, test } from "vitest";
import { consentRecord } from "../model/consent-record";
import { createReserveEmailLink, normalizeReserveEmail } from "./reserve-email-confirmation";

const consents = consentRecord(true, true);

function setUp(answer: object = { ok: true }) {
  const sent: unknown[] = [];
  // `during` runs inside each call, after it is recorded and before it is answered, so a test can
  // change things while a request is under way.
  const world = { owner: "u1", during: () => {} };
  const link = createReserveEmailLink({
    async call(action, data) {
      sent.push([action, data]);
      world.during();
      return action === "request" ? { challenge: "c" } : answer;
    },
    readOwner: async () => world.owner,
    primaryContact: "Main@b.example",
  });
  return { link, sent, world };
}

// The last address has 245 + 10 = 255 characters, one more than the limit of 254.
test.each([
  [" Reserve@B.example ", "reserve@b.example"],
  ["a@b", null],
  ["a b@c.example", null],
  ["<a>@c.example", null],
  [`${"a".repeat(245)}@b.example`, null],
])("the address %s becomes %s", (typed, expected) => {
  if (expected) expect(normalizeReserveEmail(typed)).toBe(expected);
  else expect(() => normalizeReserveEmail(typed)).toThrow("Укажите корректную резервную почту.");
});

test("a confirmed code links the address", async () => {
  const { link, sent } = setUp();
  expect(await link.request("R@b.example", { consents })).toMatchObject({ pending: true, email: "r@b.example" });
  // The fake reply names no code length, so 8 applies, and four digits are refused before anything
  // is sent. That leaves two calls in total: the request and one verification.
  await expect(link.verify("1234")).rejects.toThrow("Введите 8 цифры из письма.");
  expect(await link.verify("12345678")).toEqual({ confirmed: true, email: "r@b.example" });
  expect(sent).toHaveLength(2);
  // A success drops the pending address, so the same code can't be used twice.
  await expect(link.verify("12345678")).rejects.toThrow("Сначала запросите код");
});

test("nothing is sent for the main contact or without both consents", async () => {
  const { link, sent } = setUp();
  await expect(link.request("main@b.example", { consents })).rejects.toThrow("должна отличаться");
  await expect(link.request("r@b.example", { consents: consentRecord(true, false) })).rejects.toThrow("подтвердите");
  expect(sent).toEqual([]);
});

test("another account, a cancel or a missing PIN never confirms", async () => {
  // The owner is read as "u1" before the call and as "u2" after it.
  const switched = setUp();
  switched.world.during = () => {
    switched.world.owner = "u2";
  };
  await expect(switched.link.request("r@b.example", { consents })).rejects.toThrow("Аккаунт изменился");

  const cancelled = setUp();
  await cancelled.link.request("r@b.example", { consents });
  // Set only after the request has succeeded, so that the cancel hits the verification.
  cancelled.world.during = cancelled.link.cancel;
  await expect(cancelled.link.verify("12345678")).rejects.toThrow("Подтверждение не получено");

  // A reply that is `ok` but still asks for a PIN doesn't count as a confirmation.
  const withPin = setUp({ ok: true, pinRequired: true });
  await withPin.link.request("r@b.example", { consents });
  await expect(withPin.link.verify("12345678")).rejects.toThrow("Подтверждение не получено");
});
