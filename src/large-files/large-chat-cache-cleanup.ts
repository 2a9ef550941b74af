import { type ChatCacheCleanupOptions, createChatCacheCleanup } from "../offline/chat-cache-cleanup";
import { type CopyStore, withLargeCopies } from "./large-copies";

export interface LargeChatCacheCleanupOptions extends Pick<ChatCacheCleanupOptions, "read"> {
  store: CopyStore;
}

/** The clean-up of copies by conversation, which also covers the large files that were sent from this device. */
export const createLargeChatCacheCleanup = ({ store, read }: LargeChatCacheCleanupOptions) =>
  createChatCacheCleanup({ store: withLargeCopies(store), read });
