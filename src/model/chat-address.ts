/** "chat" for personal chats, "group" for groups, forums and channels. */
export type ChatScope = "chat" | "group";

export interface ChatAddress {
  scope: ChatScope;
  /** The id of the chat or group, with at most 200 characters. */
  target: string;
}
