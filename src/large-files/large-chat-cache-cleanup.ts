import { type ChatCacheCleanupOptions, createChatCacheCleanup } from "../offline/chat-cache-cleanup";
import { type CopyStore, withLargeCopies } from "./large-copies";

export interface LargeChatCacheCleanupOptions extends Pick<ChatCacheCleanupOptions, "read"> {
  store: CopyStore;
}

/** The clean-up by conversation, which finds, protects and removes the large files that were sent like other copies. */
export const createLargeChatCacheCleanup = ({ store, read }: LargeChatCacheCleanupOptions) =>
  createChatCacheCleanup({ store: withLargeCopies(store), read });
