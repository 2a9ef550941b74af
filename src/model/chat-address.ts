/** Where a conversation is: a personal chat, or a group, forum or channel. */
export type ChatScope = "chat" | "group";

export interface ChatAddress {
  scope: ChatScope;
  /** At most 200 characters. */
  target: string;
}
