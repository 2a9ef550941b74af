import type { ChatMessage } from "../model/chat-records";

/** Joins pages of a plain history: oldest first, one copy of each message. */

type Placed = Pick<ChatMessage, "id" | "created" | "expires">;

export function compareMessage(a: Placed, b: Placed): number {
  return a.created - b.created || (a.id < b.id ? -1 : Number(a.id > b.id));
}

/** A message of `recent` replaces its older copy; what has disappeared meanwhile is left out. */
export function mergeHistory<Message extends Placed>(
  older: readonly Message[],
  recent: readonly Message[],
  now = Date.now(),
): Message[] {
  const messages = new Map([...older, ...recent].map((message) => [message.id, message]));
  return [...messages.values()]
    .filter(({ expires }) => typeof expires !== "number" || expires > now)
    .sort(compareMessage);
}

/** What was shown above the newest page stays when that page moves on. */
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
