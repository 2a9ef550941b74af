import { createChain } from "../kit/chain";
import { unheard } from "../kit/faults";
import type { InboxRow } from "../model/chat-records";
import { type MissedCalls, notificationBadgeCount } from "./notification-badge-count";

export interface UnreadBadgeOptions {
  getOwner: () => string | null;
  getMissedCalls?: () => MissedCalls | null;
  /** Sets the number on the app's icon; 0 takes it away. */
  show?: (count: number) => Promise<void>;
  now?: () => number;
}

/** A push may have changed the number meanwhile: an unchanged one is set again after this time. */
const staleMs = 30_000;

/** Not every platform has an icon to mark. */
async function showOnIcon(count: number): Promise<void> {
  if (count > 0) await navigator.setAppBadge?.(count);
  else await navigator.clearAppBadge?.();
}

/** The number on the app's icon. */
export function createUnreadBadge(options: UnreadBadgeOptions) {
  const { getOwner, getMissedCalls = () => null, show = showOnIcon, now = Date.now } = options;
  const inTurn = createChain();
  let shown = { count: -1, at: 0 };

  return async (rows: readonly InboxRow[]): Promise<void> => {
    const owner = getOwner();
    const count = notificationBadgeCount(rows, getMissedCalls(), owner);
    if (shown.count === count && now() - shown.at < staleMs) return;
    shown = { count, at: now() };
    await inTurn(async () => {
      if (getOwner() === owner) await show(count);
    }).catch(unheard);
  };
}
