import type { InboxRow } from "../model/chat-records";

const own = new WeakSet<InboxRow>();

/**
 * The row of a conversation whose reading or writing is noted in it. The list consists of what the server has answered,
 * which others read too: this one becomes a copy. To copy them all costs a long list a third of its poll.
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
