import { serverNow } from "../kit/server-time";
import type { ChatMessage } from "../model/chat-records";

/** Joins plain pages: oldest message first, and each message once. */

type Placed = Pick<ChatMessage, "id" | "created" | "expires">;

export function compareMessage(a: Placed, b: Placed): number {
  return a.created - b.created || (a.id < b.id ? -1 : Number(a.id > b.id));
}

/**
 * Joins two lists. Messages of `recent` replace their older copies; disappearing messages whose time is over are left
 * out.
 */
export function mergeHistory<Message extends Placed>(
  older: readonly Message[],
  recent: readonly Message[],
  now = serverNow(),
): Message[] {
  const messages = new Map([...older, ...recent].map((message) => [message.id, message]));
  return [...messages.values()]
    .filter(({ expires }) => typeof expires !== "number" || expires > now)
    .sort(compareMessage);
}

/** Keeps the messages that are no longer on the newest page, because newer ones have pushed them out. */
export function preserveEarlier<Message extends Placed>(
  older: Message[],
  previous: readonly Message[],
  recent: readonly Message[],
): Message[] {
  const [first] = recent;
  if (!first) return older;
  return mergeHistory(
    older,
    previous.filter((message) => compareMessage(message, first) < 0),
  );
}
