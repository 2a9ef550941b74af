import type { ChatMessage } from "../model/chat-records";
import type { QueuedMessageRow } from "../outbox/message-queue-view";

/** The data of a bubble: a message from the server, one that waits on this device, or both merged. */
export type ThreadRow = Pick<ChatMessage, "id" | "sender" | "body" | "created" | "media"> &
  Partial<Omit<ChatMessage, "id" | "sender" | "body" | "created" | "media">> &
  Partial<Omit<QueuedMessageRow, "id" | "sender" | "body" | "created" | "media">>;
