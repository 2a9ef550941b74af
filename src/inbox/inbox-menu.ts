import type { App } from "../app/app";
import { bindMessageSelectionGesture } from "../chats/message-selection-gesture";
import { onDemand } from "../kit/on-demand";
import { messageOf } from "../kit/records";
import type { InboxRow } from "../model/chat-records";

export interface InboxMenuOptions {
  app: App;
  openChat: (id: string) => Promise<void>;
  /** Shows fields of a row that were changed for good. */
  changeRow: (id: string, fields: Partial<InboxRow>) => void;
}

/** The ways to the menu of a row and to the favourite chats. The code of both is loaded when they are first opened. */
export function createInboxMenu(options: InboxMenuOptions) {
  const { app } = options;
  const context = () => JSON.stringify([app.getOwner(), app.state.route]);

  async function inboxMenu(id: string): Promise<void> {
    const opening = context();
    const { openInboxMenu } = await onDemand(import("./inbox-menu-dialog"));
    if (opening === context()) openInboxMenu(options, id);
  }

  return {
    /** Opens the menu by a long press or by the context menu of a row. */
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
