/*
 * Drives the address book watch with a plain event target, a page whose `hidden` can be set, and a
 * plugin that keeps its listeners in a set. The tests count the calls of `onChange` after real
 * waiting, without fake timers.
 */
import { expect, test, vi } from "vitest";
import { watchPhonebookChanges } from "./phonebook-watch";

/** A watch on a phone that may take its time to register the listener. */
function openWatch(attach = Promise.resolve()) {
  const events = new EventTarget();
  const page = Object.assign(new EventTarget(), { hidden: false });
  const listeners = new Set<() => void>();
  const onChange = vi.fn();
  const plugin: QuilbaPhoneContacts = {
    openSettings: async () => undefined,
    async addListener(_, listener) {
      await attach;
      listeners.add(listener);
      return { remove: async () => listeners.delete(listener) };
    },
  };
  const document = page as unknown as Document;
  return { events, page, listeners, onChange, stop: watchPhonebookChanges({ events, document, plugin, onChange }) };
}

/**
 * 350 ms is longer than the 250 ms during which the watch gathers events, so a call that is due
 * has been made by then.
 */
const settled = () => new Promise((done) => setTimeout(done, 350));

test("coming back brings several signs and one look; behind other apps there is none", async () => {
  const { events, page, listeners, onChange, stop } = openWatch();
  await settled();
  page.dispatchEvent(new Event("visibilitychange"));
  events.dispatchEvent(new Event("focus"));
  for (const tell of listeners) tell();
  await settled();
  expect(onChange).toHaveBeenCalledTimes(1);
  events.dispatchEvent(new Event("focus"));
  // The focus has already started the timer, so only the second look at `hidden`, when the timer
  // fires, can hold the call back.
  page.hidden = true;
  await settled();
  for (const tell of listeners) tell();
  await settled();
  expect(onChange).toHaveBeenCalledTimes(1);
  stop();
  expect(listeners.size).toBe(0);
});

test("a watch that is over before the phone listens leaves nothing behind", async () => {
  let attach = () => {};
  const { events, listeners, onChange, stop } = openWatch(
    new Promise((resolve) => {
      attach = resolve;
    }),
  );
  events.dispatchEvent(new Event("focus"));
  stop();
  // Only now does the plugin add the listener, so the set ends up empty only if the watch removes
  // a listener that it receives after its end.
  attach();
  await settled();
  expect([listeners.size, onChange.mock.calls.length]).toEqual([0, 0]);
});
