/*
 * Runs the PIN entry against a stubbed server answer, with a clock and a timer that the test moves
 * by hand. `setUp` calls `begin` with ticket "t", so each test starts with an entry that accepts a
 * PIN. The calls sent, the last state and the number of completions are collected outside the
 * entry and read through getters, because they change after `setUp` has returned.
 */
import { expect, test } from "vitest";
import { AuthRequestError } from "./auth-request";
import { readVerifyResult } from "./auth-verify-result";
import { createDemoPinEntry, type PinEntryState } from "./demo-pin-entry";

function setUp(answer: () => Promise<unknown>) {
  const sent: unknown[] = [];
  let state: PinEntryState | undefined;
  let time = 0;
  let tick = () => {};
  let completed = 0;
  const pin = createDemoPinEntry({
    async call(action, data) {
      sent.push([action, data]);
      return answer();
    },
    onState: (next) => {
      state = next;
    },
    async onComplete() {
      completed += 1;
    },
    now: () => time,
    schedule: (run) => {
      tick = run;
      return 1;
    },
    cancel: () => {},
  });
  pin.begin(readVerifyResult({ pinRequired: true, pinTicket: "t" }));
  // The clock has to move before the callback runs, since the countdown works out the seconds left
  // from `now`.
  const pass = (ms: number) => {
    time += ms;
    tick();
  };
  return { pin, sent, pass, state: () => state, completed: () => completed };
}

test("a right PIN completes the sign-in once; anything but four digits is not even sent", async () => {
  const { pin, sent, state, completed } = setUp(async () => ({ ok: true }));
  expect(await pin.submit("12a4")).toBe(false);
  expect(state()?.message).toBe("PIN должен состоять из четырёх цифр.");
  // Not awaited, so that the second `submit` and `reset` meet a check that is still pending.
  const first = pin.submit("1234");
  expect([pin.busy, await pin.submit("1234"), pin.reset()]).toEqual([true, false, false]);
  expect(await first).toBe(true);
  expect([sent, completed()]).toEqual([[["pin-verify", { pinTicket: "t", pin: "1234" }]], 1]);
  expect([state()?.visible, await pin.submit("1234")]).toEqual([false, false]);
});

test("too many wrong PINs pause the entry", async () => {
  const { pin, sent, pass, state } = setUp(() => Promise.reject(new AuthRequestError("Хватит", 429, null, 30_000)));
  await pin.submit("1234");
  expect(state()).toEqual({
    visible: true,
    pending: false,
    seconds: 30,
    message: "Слишком много неверных попыток. Повторите через 30 секунд",
  });
  await pin.submit("1234");
  expect(sent).toHaveLength(1);
  // Exactly the 30 000 ms of the pause, so 0 seconds are left and the next PIN is sent.
  pass(30_000);
  expect(state()).toMatchObject({ seconds: 0, message: "Пауза закончилась. Введите PIN ещё раз." });
  await pin.submit("1234");
  expect(sent).toHaveLength(2);
});

test("what comes back after the page has gone changes nothing", async () => {
  let answer = (_: unknown) => {};
  const { pin, completed } = setUp(
    () =>
      new Promise((resolve) => {
        answer = resolve;
      }),
  );
  const checked = pin.submit("1234");
  // The answer is released only after `dispose`, when the check is no longer current.
  pin.dispose();
  answer({ ok: true });
  expect([await checked, completed()]).toEqual([false, 0]);
});
