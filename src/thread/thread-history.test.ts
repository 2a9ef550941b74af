/*
 * Checks how lists of messages are joined, with short ids that show order and duplicates at a
 * glance.
 */
import { expect, test } from "vitest";
import { mergeHistory, preserveEarlier } from "./thread-history";

const message = (id: string, created: number, more: { expires?: number; body?: string } = {}) => ({
  id,
  created,
  ...more,
});
const ids = (messages: { id: string }[]) => messages.map(({ id }) => id).join(" ");

test("pages join in order, the newer copy wins, what has disappeared is gone", () => {
  const older = [message("a", 1), message("c", 3, { body: "old" }), message("x", 2, { expires: 100 })];
  const recent = [
    message("d", 3),
    message("c", 3, { body: "new" }),
    message("B", 3),
    message("y", 4, { expires: 101 }),
  ];
  // With 100 as the time, x (expires 100) has ended and y (101) stays. Three messages share 3, so
  // their ids decide, and a capital B sorts before c.
  const merged = mergeHistory(older, recent, 100);
  expect(ids(merged)).toBe("a B c d y");
  expect(merged[2]?.body).toBe("new");
});

test("what was loaded above the newest page stays when that page moves on or comes empty", () => {
  const older = [message("a", 1)];
  const shown = [message("a", 1), message("b", 2), message("c", 3)];
  expect(ids(preserveEarlier(older, shown, [message("c", 3), message("d", 4)]))).toBe("a b");
  // With no newest page to compare with, the same array comes back.
  expect(preserveEarlier(older, shown, [])).toBe(older);
});
