/*
 * Checks which texts find a person and how the rows that match are ordered. The first table runs
 * each text against one row, and the second test sorts a mixed list.
 */
import { expect, test } from "vitest";
import type { InboxRow } from "../model/chat-records";
import { inboxMatches, orderInboxSearch } from "./inbox-search-order";

const row = (more: Partial<InboxRow>): InboxRow => ({
  id: "c",
  scope: "chat",
  name: "",
  unread: 0,
  updated: 0,
  ...more,
});
const ivan = row({ name: "Иван Ёлкин", nickname: "ivan_e", phone: "+7 (912) 345-67-89" });

// “8 912 345” becomes 7912345, which the stored 79123456789 contains. “+8912” keeps its 8 and
// finds nothing, and “91” is below the three digits that a number needs.
for (const [query, isFound] of [
  ["  ёЛкИн ", true],
  ["иван  ёл", true],
  ["@ivan", true],
  ["@", true],
  ["", true],
  ["8 912 345", true],
  ["912", true],
  ["+7912", true],
  ["8(912)345-67-89", true],
  ["91", false],
  ["+8912", false],
  ["912а", false],
  ["пётр", false],
] as const)
  test(`"${query}" ${isFound ? "finds" : "does not find"} a person by name, nickname or number`, () => {
    expect(inboxMatches(ivan, query)).toBe(isFound);
  });

test("people stand before groups, channels last, each in the order of the list", () => {
  const rows = [
    row({ id: "channel", scope: "group", format: "Канал", title: "Лес" }),
    row({ id: "forum", scope: "group", format: "Форум", title: "Лес" }),
    row({ id: "one", name: "Лесник" }),
    row({ id: "other", name: "Анна" }),
    row({ id: "two", name: "Леся" }),
  ];
  const ids = (query: string, displayName?: (row: InboxRow) => string) =>
    orderInboxSearch(rows, query, displayName).map(({ id }) => id);
  expect(ids("лес")).toEqual(["one", "two", "forum", "channel"]);
  // The displayed name is searched along with the row's own.
  expect(ids("мам", ({ id }) => (id === "other" ? "Мама" : ""))).toEqual(["other"]);
  // A blank text skips the ranking too, so the channel stays first.
  expect(ids(" ")).toEqual(rows.map(({ id }) => id));
});
