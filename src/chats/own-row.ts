import type { InboxRow } from "../model/chat-records";

const own = new WeakSet<InboxRow>();

/**
 * The row of a conversation, safe to change. The rows of the list are the server's answer, which other code reads too,
 * so the changed row becomes a copy. Copying all rows would make each poll of a long list a third slower.
 */
export function ownRow(rows: InboxRow[], id: string | null): InboxRow | undefined {
  const place = id === null ? -1 : rows.findIndex((row) => row.id === id);
  const row = rows[place];
  if (!row || own.has(row)) return row;
  const copy = { ...row };
  own.add(copy);
  rows[place] = copy;
  return copy;
}
