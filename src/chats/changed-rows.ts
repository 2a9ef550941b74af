import type { InboxRow } from "./chat-records";

const isChanged = (old: InboxRow, row: InboxRow): boolean =>
  old.updated !== row.updated || old.unread !== row.unread || old.preview !== row.preview;

/**
 * The conversations in which something has happened, as they were and as they are. Nearly all of a long list stands in the
 * same order as before: both lists are walked through side by side, and only what has moved is looked up.
 */
export function findChangedRows(
  before: readonly InboxRow[],
  after: readonly InboxRow[],
): Record<"before" | "after", InboxRow[]> {
  /** Where they stand now. */
  const moved = new Map<string, number>();
  const changed: number[] = [];
  const old: InboxRow[] = [];
  let place = 0;

  function compare(from: InboxRow, now: number): void {
    const row = after[now];
    if (!row || !isChanged(from, row)) return;
    old.push(from);
    changed.push(now);
  }

  /** Goes past what has been met above, and stops at what hasn't. */
  function skipMoved(): InboxRow | undefined {
    for (; moved.size > 0 && place < before.length; place += 1) {
      const from = before[place] as InboxRow;
      const now = moved.get(from.id);
      if (now === undefined) return from;
      moved.delete(from.id);
      compare(from, now);
    }
    return before[place];
  }

  for (const [now, row] of after.entries()) {
    if (skipMoved()?.id !== row.id) moved.set(row.id, now);
    else {
      compare(before[place] as InboxRow, now);
      place += 1;
    }
  }
  for (const from of before.slice(place)) {
    const now = moved.get(from.id);
    moved.delete(from.id);
    if (now !== undefined) compare(from, now);
  }
  const places = [...changed, ...moved.values()].sort((one, other) => one - other);
  return { before: old, after: places.map((now) => after[now] as InboxRow) };
}
