import { type InboxRow, unreadIn } from "../model/chat-records";

export const inboxFilters = ["all", "unread", "group", "channel", "archive"] as const;
export type InboxFilter = (typeof inboxFilters)[number];

const isWanted: Record<InboxFilter, (row: InboxRow) => boolean> = {
  all: () => true,
  archive: () => true,
  unread: (row) => unreadIn(row) > 0,
  group: (row) => row.scope === "group" && row.format !== "Канал",
  channel: (row) => row.format === "Канал",
};

const compareRows = (a: InboxRow, b: InboxRow): number =>
  Number(b.pinned ?? 0) - Number(a.pinned ?? 0) || (b.updated || 0) - (a.updated || 0);

/** The rows of one filter: pinned ones first, then the latest. Equal ones keep the server's order. */
export function orderInbox(rows: readonly InboxRow[], filter: InboxFilter): InboxRow[] {
  const inArchive = filter === "archive";
  const found = rows.filter((row) => Boolean(row.archived) === inArchive && isWanted[filter](row));
  // the server mostly sends them in order, and to see that costs less than sorting
  const isInOrder = found.every((row, index) => index === 0 || compareRows(found[index - 1] ?? row, row) <= 0);
  return isInOrder ? found : found.sort(compareRows);
}
