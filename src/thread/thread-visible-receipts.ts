import { seenRows, type ThreadSight } from "../chats/thread-read-visibility";
import type { ChatMessage } from "../model/chat-records";

/** The creation time of the newest message in view; 0 if the user isn't looking at the conversation. */
export function visibleThreadReadAt({
  messages,
  ...sight
}: ThreadSight & { messages: readonly ChatMessage[] }): number {
  const created = new Map(messages.map((message) => [message.id, message.created]));
  const isDated = (id: string) => Number.isSafeInteger(created.get(id));
  return Math.max(0, ...seenRows(sight, isDated).map((id) => created.get(id) ?? 0));
}
