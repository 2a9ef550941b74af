/*
 * Checks that a pressed notification is handed out once, and which source wins when both the
 * page's address and the Android shell have one. The shell is a fake put into
 * `window.QuilbaDevice`, which is restored after each test.
 */
import { afterEach, expect, test } from "vitest";
import { createPendingNotification } from "./pending-notification";

const fragment = (chat: string) => `#chats?notification_owner=boris&notification_chat=${chat}`;
const device = window.QuilbaDevice;

afterEach(() => {
  window.QuilbaDevice = device;
});

/** An Android shell that keeps one pressed notification. */
function holdInShell(target: string) {
  // Returned to the test, so that it can see whether the shell still holds its target.
  const shell = { target };
  window.QuilbaDevice = {
    peekMessageNotification: () => shell.target,
    consumeMessageNotification(expected) {
      if (shell.target !== expected) return "";
      shell.target = "";
      return expected;
    },
  };
  return shell;
}

test("the address of the page gives its target once, another fragment none", () => {
  const pending = createPendingNotification(fragment("c1"));
  expect([pending.peek(), pending.take(fragment("c2"))]).toEqual([fragment("c1"), ""]);
  // The failed take of c2 has left c1 in place. Taking c1 empties it, so the second take gets
  // nothing.
  expect([pending.take(fragment("c1")), pending.take(fragment("c1"))]).toEqual([fragment("c1"), ""]);
  expect(createPendingNotification("#market").peek()).toBe("");
});

test("what the shell holds is newer than the address", () => {
  const pending = createPendingNotification(fragment("c1"));
  const shell = holdInShell(fragment("c2"));
  expect(pending.peek()).toBe(fragment("c2"));
  // The last peek is empty because the peek before it dropped c1 as soon as the shell showed c2.
  expect([pending.take(fragment("c2")), shell.target, pending.peek()]).toEqual([fragment("c2"), "", ""]);
});

test("a shell that fails leaves the address", () => {
  window.QuilbaDevice = {
    peekMessageNotification() {
      throw new Error("gone");
    },
  };
  const pending = createPendingNotification(fragment("c1"));
  expect([pending.peek(), pending.take(fragment("c1"))]).toEqual([fragment("c1"), fragment("c1")]);
});
