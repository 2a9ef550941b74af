/*
 * Checks the number for the app's icon in a table of cases. The counts are worked out while the
 * table is built, and each test compares one.
 */
import { expect, test } from "vitest";
import { notificationBadgeCount } from "./notification-badge-count";

const row = (id: string, unread: number, scope: "chat" | "group" = "chat") => ({ id, unread, scope });
const rows = [row("a", 2), row("b", 0), row("c", 5)];
const missed = { owner: "me", unread: 4 };
/**
 * The sum stops here: two rows of a million and four calls still give one million.
 */
const million = 1_000_000;

// 2 + 5 unread and 4 calls make 11. For “you” the calls of “me” don't count, which leaves 7.
for (const [name, count, expected] of [
  ["chats and missed calls", notificationBadgeCount(rows, missed, "me"), 11],
  ["another account's calls", notificationBadgeCount(rows, missed, "you"), 7],
  ["nobody", notificationBadgeCount(rows, missed, null), 0],
  [
    "a row that comes twice, and a group with its id",
    notificationBadgeCount([row("a", 2), row("a", 9), row("a", 3, "group")], null, "me"),
    5,
  ],
  [
    "numbers that make no sense",
    notificationBadgeCount([row("a", -1), row("b", 0.5), row("c", Number.NaN)], null, "me"),
    0,
  ],
  ["too many", notificationBadgeCount([row("a", million), row("b", million)], missed, "me"), million],
] as const)
  test(`${name}: ${expected}`, () => expect(count).toBe(expected));
