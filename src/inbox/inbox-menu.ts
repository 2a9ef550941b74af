import type { App } from "../app/app";
import { bindMessageSelectionGesture } from "../chats/message-selection-gesture";
import { onDemand } from "../kit/on-demand";
import { messageOf } from "../kit/records";
import type { InboxRow } from "../model/chat-records";

export interface InboxMenuOptions {
  app: App;
  openChat: (id: string) => Promise<void>;
  /** These fields of a row have changed for good: the list shows it. */
  changeRow: (id: string, fields: Partial<InboxRow>) => void;
}

/** The ways to the menu of a row and to the favourite chats. Both come when they are first opened. */
export function createInboxMenu(options: InboxMenuOptions) {
  const { app } = options;
  const context = () => JSON.stringify([app.getOwner(), app.state.route]);

  async function inboxMenu(id: string): Promise<void> {
    const opening = context();
    const { openInboxMenu } = await onDemand(import("./inbox-menu-dialog"));
    if (opening === context()) openInboxMenu(options, id);
  }

  return {
    /** A hold, and the context menu of a row. */
    bindGesture: (): (() => void) =>
      bindMessageSelectionGesture({
        rows: ".chat-row[data-chat]",
        idName: "chat",
        echoMs: 1000,
        getContext: context,
        onSelect: inboxMenu,
        onError: (error) => app.notice(messageOf(error)),
      }),

    async showFavorites(): Promise<void> {
      const opening = context();
      const { demoFavoriteChatList } = await onDemand(import("./favorite-chat-list"));
      if (opening === context()) demoFavoriteChatList(options);
    },
  };
}
