import type { InboxRow } from "../model/chat-records";

/** Finds the place that a message notification opens. It is always a fragment of the app's own address. */

export interface MessageNotificationTarget {
  route: "chats" | "dating";
  owner: string;
  chat: string;
  scope?: "group";
}

/** The place to open. Dating has a lock of its own, so its conversations are never opened directly. */
export type AuthorizedTarget =
  { route: "chats"; chat: string; scope?: "group" } | { route: "dating"; chat: null; requiresDatingUnlock: true };

const id = (most: number) => `([A-Za-z0-9_-]{1,${most}})`;
const fragment = new RegExp(
  `^#(?:(chats)|dating)\\?notification_owner=${id(100)}&notification_chat=${id(200)}(&notification_scope=group)?$`,
);

export function parseMessageNotificationRoute(text: unknown): MessageNotificationTarget | null {
  const [, chats, owner, chat, group] = (typeof text === "string" && fragment.exec(text)) || [];
  if (!owner || !chat || (group && !chats)) return null;
  return { route: chats ? "chats" : "dating", owner, chat, ...(group && { scope: "group" }) };
}

/** The target for the signed-in account; null when it is invalid, or belongs to another account. */
export function authorizedMessageNotificationRoute(
  text: unknown,
  currentOwner: string | null,
): AuthorizedTarget | null {
  const target = parseMessageNotificationRoute(text);
  if (!target || !currentOwner || target.owner !== currentOwner) return null;
  if (target.route === "dating") return { route: "dating", chat: null, requiresDatingUnlock: true };
  return { route: "chats", chat: target.chat, ...(target.scope && { scope: target.scope }) };
}

/**
 * The conversation of a target. When two have the same id it answers none, because the screens tell them apart only by
 * the id.
 */
export function notificationInboxTarget<Row extends Pick<InboxRow, "id" | "scope">>(
  target: AuthorizedTarget,
  inbox: readonly Row[],
): Row | null {
  if (target.route !== "chats") return null;
  const [row, other] = inbox.filter(({ id }) => id === target.chat);
  return row && !other && row.scope === (target.scope ?? "chat") ? row : null;
}
