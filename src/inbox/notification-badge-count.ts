import { type InboxRow, unreadIn } from "../model/chat-records";

/** The calls that this account has missed and not seen. */
export interface MissedCalls {
  owner: string | null;
  unread: number;
}

const most = 1_000_000;

const counted = (unread: number): number => (Number.isSafeInteger(unread) && unread > 0 ? Math.min(most, unread) : 0);

/** The number on the app's icon: what this account has not read, and the calls that it has missed. */
export function notificationBadgeCount(
  rows: readonly Pick<InboxRow, "id" | "scope" | "unread" | "unread_entries">[],
  missed: MissedCalls | null,
  owner: string | null,
): number {
  if (!owner) return 0;
  const seen = new Set<string>();
  let sum = missed?.owner === owner ? counted(missed.unread) : 0;
  for (const row of rows) {
    const unread = unreadIn(row);
    const key = unread > 0 && `${row.scope} ${row.id}`;
    if (!key || seen.has(key)) continue;
    seen.add(key);
    sum += counted(unread);
  }
  return Math.min(most, sum);
}
