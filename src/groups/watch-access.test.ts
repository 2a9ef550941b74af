/*
 * Drives the watch by hand: `start` passes mocks for its check, revocation and timer, `tick`
 * stands for a second going by, and `settle` lets pending promises finish before the calls are
 * counted.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { watchTopicAccess } from "./watch-access";

let tick: () => void;
let events: EventTarget;
const check = vi.fn<() => Promise<boolean>>();
const revoke = vi.fn();
const cancel = vi.fn();
const settle = () => new Promise((resolve) => setTimeout(resolve));

const start = (isCurrent = () => true) =>
  watchTopicAccess({
    check,
    revoke,
    isCurrent,
    events,
    document: null,
    cancel,
    repeat(work, periodMs) {
      expect(periodMs).toBe(1000);
      tick = work;
    },
  });

beforeEach(() => {
  vi.resetAllMocks();
  events = new EventTarget();
  check.mockResolvedValue(true);
});

for (const [name, end] of [
  ["no", async () => false],
  ["a failure", async () => Promise.reject(new Error("storage"))],
] as const) {
  test(`${name} ends the watch once and for all`, async () => {
    start();
    await settle();
    expect(revoke).not.toHaveBeenCalled();
    check.mockImplementation(end);
    tick();
    await settle();
    expect(cancel).toHaveBeenCalledOnce();
    // The focus event and the second tick find the watch ended, so only the check at the start and
    // that of the first tick are counted.
    events.dispatchEvent(new Event("focus"));
    tick();
    await settle();
    expect(revoke).toHaveBeenCalledOnce();
    expect(check).toHaveBeenCalledTimes(2);
  });
}

test("checks never overlap, and a closed watch revokes nothing any more", async () => {
  let answer = (_isAllowed: boolean) => {};
  check.mockReturnValue(new Promise((resolve) => (answer = resolve)));
  const watch = start();
  await settle();
  tick();
  events.dispatchEvent(new Event("focus"));
  // The first check hasn't been answered, so neither the tick nor the focus starts a second one.
  expect(check).toHaveBeenCalledOnce();
  watch.close();
  watch.close();
  answer(false);
  await settle();
  expect(revoke).not.toHaveBeenCalled();
});

test("a screen that is left is not revoked", async () => {
  let isOpen = true;
  start(() => isOpen);
  await settle();
  isOpen = false;
  check.mockResolvedValue(false);
  // The screen is found closed before access is asked for, so the refusal that `check` holds ready
  // isn't even read.
  tick();
  await settle();
  expect(cancel).toHaveBeenCalledOnce();
  expect(revoke).not.toHaveBeenCalled();
});
