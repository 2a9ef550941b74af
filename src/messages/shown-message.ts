import type { ChatMessage } from "../model/chat-records";
import type { QueuedMessageRow } from "../outbox/message-queue-view";

/** A bubble of the conversation: a message of the server, one that waits here, or both in one. */
export type ThreadRow = Pick<ChatMessage, "id" | "sender" | "body" | "created" | "media"> &
  Partial<Omit<ChatMessage, "id" | "sender" | "body" | "created" | "media">> &
  Partial<Omit<QueuedMessageRow, "id" | "sender" | "body" | "created" | "media">>;
