/*
 * Drives the account choice dialog in a real document while a fake call stands in for the server.
 * Each test opens the dialog through the helper, presses buttons by name, and then compares both
 * the settled choice and the recorded requests with what is expected. The cases are a new account,
 * the old account with and without a PIN, and leaving by Escape.
 */
import { expect, test } from "vitest";
import { consentRecord } from "../model/consent-record";
import { readVerifyResult } from "./auth-verify-result";
import { requestPhoneAccountChoice } from "./phone-account-choice-ui";

function open(existingWithPin: boolean, call: (action: string, data: unknown) => Promise<unknown>) {
  const sent: unknown[] = [];
  const result = readVerifyResult({ accountChoiceRequired: true, choiceTicket: "t", existingWithPin });
  const choice = requestPhoneAccountChoice({
    result,
    async call(action, data) {
      // Recorded before the answer is awaited, so a request that fails still counts.
      sent.push([action, data]);
      return call(action, data);
    },
  });
  const dialog = document.querySelector("dialog") as HTMLDialogElement;
  const press = (name: string) => dialog.querySelector<HTMLButtonElement>(`button[name="${name}"]`)?.click();
  return { choice, sent, dialog, press };
}

test("a new account needs all three boxes", async () => {
  const { choice, sent, dialog, press } = open(true, async () => ({ ok: true, newAccount: true }));
  press("new");
  const submit = dialog.querySelector('[type="submit"]') as HTMLButtonElement;
  const boxes = [...dialog.querySelectorAll("input")];
  // The second box is clicked three times in all. Submit becomes enabled at the third click, when
  // every box is checked, is disabled again when box 1 is cleared, and enabled once more when it
  // is checked.
  const states = [...boxes, boxes[1], boxes[1]].map((box) => {
    box?.click();
    return submit.disabled;
  });
  expect(states).toEqual([true, true, false, true, false]);
  submit.click();
  expect(await choice).toMatchObject({ ok: true, newAccount: true, recover: false });
  const consents = consentRecord(true, true);
  expect(sent).toEqual([
    ["phone-account-choice", { choiceTicket: "t", action: "new", confirmNewAccount: true, consents }],
  ]);
  expect(document.querySelector("dialog")).toBeNull();
});

test("the old account opens by its PIN, or by the reserve address", async () => {
  const withPin = open(true, async () => ({ pinRequired: true, pinTicket: "p" }));
  withPin.press("existing");
  expect(await withPin.choice).toMatchObject({ pinRequired: true, pinTicket: "p" });

  const without = open(false, async () => ({ ok: true }));
  without.press("existing");
  expect(await without.choice).toMatchObject({ recover: true, ok: false });
  // Without a PIN, the ticket is only cancelled, and no choice of the existing account is sent.
  expect(without.sent).toEqual([["phone-account-choice-cancel", { choiceTicket: "t" }]]);
});

test("Escape releases the ticket before the dialog goes, and a failure keeps it open", async () => {
  let fails = true;
  const { choice, sent, dialog, press } = open(true, async () => {
    if (fails) throw new Error("Нет связи");
    return {};
  });
  const pressEscape = () => dialog.dispatchEvent(new Event("cancel", { cancelable: true }));
  pressEscape();
  // The cancel request is still running here, so this press must do nothing; that is why just one
  // request is counted below.
  press("existing");
  await expect.poll(() => dialog.querySelector('[role="status"]')?.textContent).toBe("Нет связи");
  expect([dialog.open, sent.length]).toEqual([true, 1]);
  fails = false;
  pressEscape();
  expect(await choice).toBeNull();
});
