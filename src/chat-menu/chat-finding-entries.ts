import { onDemand } from "../kit/on-demand";
import type { ChatMenuEntry } from "./chat-settings-menu";

/** Ways into the history of a conversation, which both of its dialogs have. */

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
