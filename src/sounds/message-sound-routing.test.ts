/*
 * Runs `changedMessageSoundSections` on pairs of inbox states with a fixed `now`, so that a mute
 * can end just before or just after it. Each row of the table becomes a test, and an empty
 * expectation means silence.
 */
import { expect, test } from "vitest";
import { changedMessageSoundSections } from "./message-sound-routing";

const now = 1_000_000;
/**
 * `more` is spread last, so a case can replace the scope; without a `notification_section` the row
 * is expected under "chats".
 */
const row = (id: string, unread: number, more: object = {}) => ({ id, unread, scope: "chat" as const, ...more });
const market = { notification_section: "market" };

for (const [name, before, after, expected] of [
  ["more unread", [row("a", 1)], [row("a", 2)], ["chats"]],
  ["as many, or fewer", [row("a", 2), row("b", 2)], [row("a", 2), row("b", 1)], []],
  ["a new chat", [], [row("a", 1, market)], ["market"]],
  ["a group with the same id", [row("a", 5)], [row("a", 1, { scope: "group", ...market })], ["market"]],
  ["a section that nobody knows", [], [row("a", 1, { notification_section: "games" })], ["chats"]],
  ["muted for good, and for a while", [], [row("a", 1, { mute_until: -1 }), row("b", 1, { mute_until: now + 1 })], []],
  ["a mute that has ended", [], [row("a", 1, { mute_until: now - 1 })], ["chats"]],
  ["several, in their order", [], [row("a", 1, market), row("b", 1), row("c", 1, market)], ["market", "chats"]],
] as const)
  test(`${name}: ${expected.join(" and ") || "silence"}`, () => {
    expect(changedMessageSoundSections(before, after, now)).toEqual(expected);
  });
