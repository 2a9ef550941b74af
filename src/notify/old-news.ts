import { readFresh } from "../kit/fresh-read";
import { recordsOf } from "../kit/records";
import { shownNotifications } from "../push/forget-notifications";
import type { MessageNotificationTarget } from "../push/message-notification-route";

/**
 * A notification keeps the words of its message until somebody presses it. They go as soon as its conversation has nothing
 * unread: the message was read here or elsewhere, its sender has taken it back, or a block has closed the conversation.
 */
export async function clearOldNews(owner: string | null): Promise<void> {
  const isHis = ({ target }: { target: MessageNotificationTarget | null }) =>
    // those of groups have no words of anybody, and may be about the term of the group
    owner !== null && target?.owner === owner && target.scope !== "group";
  const shown = (await shownNotifications()).filter(isHis);
  if (shown.length === 0) return;
  // a copy may be from before the message
  const rows = recordsOf(await readFresh("inbox", owner));
  const unread = new Set(rows.filter((row) => Number(row.unread) > 0).map(({ id }) => id));
  for (const { target, close } of shown) if (!unread.has(target?.chat)) close();
}
