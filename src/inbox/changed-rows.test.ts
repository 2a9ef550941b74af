/*
 * Compares lists written as short texts with what `findChangedRows` picks from them.
 */
import { expect, test } from "vitest";
import type { InboxRow } from "../model/chat-records";
import { findChangedRows } from "./changed-rows";

/**
 * `c:1` becomes row c with one unread message, `a` has none, and an empty text gives an empty
 * list.
 */
const list = (text: string) =>
  text.split(" ").flatMap((entry) => {
    const [id = "", unread] = entry.split(":");
    return id ? [{ id, unread: Number(unread ?? 0), updated: 1, preview: "" } as InboxRow] : [];
  });

test.each([
  ["a b c", "a b c", "", ""],
  ["a b c d", "c:1 a b d", "c", "c"],
  ["a b c d", "d:1 b:1 a c", "b d", "d b"],
  // a conversation that was read here keeps its place
  ["a:2 b c", "a b c", "a", "a"],
  ["a b c", "b c:1", "c", "c"],
  ["a b", "new:1 a b", "", "new"],
  ["", "a b", "", "a b"],
  ["a b c", "c b a", "", ""],
])("of %s and %s", (before, after, old, now) => {
  const found = findChangedRows(list(before), list(after));
  const idsOf = (rows: InboxRow[]) => rows.map(({ id }) => id);
  // Only the new rows are compared in order: from `d:1 b:1 a c` they must come as d, b, while the
  // old ones are sorted first.
  expect([idsOf(found.before).sort(), idsOf(found.after)]).toEqual([idsOf(list(old)).sort(), idsOf(list(now))]);
});
