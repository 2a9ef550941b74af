import type { ChatMessage } from "../model/chat-records";

/** A message from Boris, with the given fields changed. */
export const chatMessage = (more: Partial<ChatMessage> = {}): ChatMessage => ({
  id: "m1",
  sender: "boris",
  name: "Борис",
  body: "Привет",
  created: 1,
  favorite: 0,
  media: null,
  reply_to: null,
  ...more,
});
