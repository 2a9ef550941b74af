import { onDemand } from "../kit/on-demand";
import type { ChatMenuEntry } from "./chat-settings-menu";

/** Entries that lead into the history of a conversation. Its menu and its settings share them. */

export const mediaEntry: ChatMenuEntry = {
  action: "media",
  icon: "photo",
  label: "Медиа, ссылки и документы",
  run: async ({ app, thread }) => (await onDemand(import("./chat-shared-history"))).chatSharedHistory(app, thread),
};

export const searchEntry: ChatMenuEntry = {
  action: "search",
  icon: "search",
  label: "Поиск в переписке",
  run({ close, thread }) {
    close();
    thread.part("threadSearch").focus();
  },
};
