import { type InboxRow, unreadIn } from "../model/chat-records";

const isChanged = (old: InboxRow, row: InboxRow): boolean =>
  old.updated !== row.updated || unreadIn(old) !== unreadIn(row) || old.preview !== row.preview;

/** The conversations in which something has happened, as they were and as they are: listeners needn't compare whole lists. */
export function findChangedRows(
  before: readonly InboxRow[],
  fresh: readonly InboxRow[],
): Record<"before" | "after", InboxRow[]> {
  const old = new Map(before.map((row) => [row.id, row]));
  const changed = fresh.filter((row) => {
    const known = old.get(row.id);
    return !known || isChanged(known, row);
  });
  return { before: changed.flatMap(({ id }) => old.get(id) ?? []), after: changed };
}
