import type { InboxRow } from "../model/chat-records";

const isChanged = (old: InboxRow, row: InboxRow): boolean =>
  old.updated !== row.updated || old.unread !== row.unread || old.preview !== row.preview;

/** The conversations in which something has happened, as they were and as they are: whoever follows the list looks at few. */
export function findChangedRows(
  before: readonly InboxRow[],
  after: readonly InboxRow[],
): Record<"before" | "after", InboxRow[]> {
  const known = new Map<string, InboxRow>();
  for (const row of before) known.set(row.id, row);
  const changed = after.filter((row) => {
    const old = known.get(row.id);
    return !old || isChanged(old, row);
  });
  return { before: changed.flatMap(({ id }) => known.get(id) ?? []), after: changed };
}
