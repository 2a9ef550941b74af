import { createChain } from "../kit/chain";
import type { InboxRow } from "./chat-records";

export interface UnreadBadgeOptions {
  getOwner: () => string | null;
  /** Missed calls that this account has not seen. */
  getMissedCalls?: (owner: string) => number;
  /** Sets the number on the app's icon; 0 takes it away. */
  show?: (count: number) => Promise<void>;
  now?: () => number;
}

/** A push may have changed the number meanwhile: an unchanged one is set again after this time. */
const staleMs = 30_000;
const most = 1_000_000;

/** Not every platform has an icon to mark. */
async function showOnIcon(count: number): Promise<void> {
  if (count > 0) await navigator.setAppBadge?.(count);
  else await navigator.clearAppBadge?.();
}

/** The number on the app's icon. */
export function createUnreadBadge(options: UnreadBadgeOptions) {
  const { getOwner, getMissedCalls = () => 0, show = showOnIcon, now = Date.now } = options;
  const inTurn = createChain();
  let shown = { count: -1, at: 0 };

  function countUnread(rows: readonly InboxRow[]): number {
    const counted = { chat: new Set<string>(), group: new Set<string>() };
    let sum = 0;
    for (const { scope, id, unread } of rows) {
      if (!(unread > 0) || counted[scope].has(id)) continue;
      counted[scope].add(id);
      sum += Math.floor(unread);
    }
    return sum;
  }

  return async (rows: readonly InboxRow[]): Promise<void> => {
    const owner = getOwner();
    const count = owner ? Math.min(most, countUnread(rows) + getMissedCalls(owner)) : 0;
    if (shown.count === count && now() - shown.at < staleMs) return;
    shown = { count, at: now() };
    await inTurn(async () => {
      if (getOwner() === owner) await show(count);
    }).catch(() => undefined);
  };
}
