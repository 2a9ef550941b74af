import { bindMessageSelectionGesture } from "../chats/message-selection-gesture";
import { onDemand } from "../kit/on-demand";
import { messageOf } from "../kit/records";
import type { MessageMenuOptions } from "./message-menu-dialog";

/** Opens the menu of a message by a button or a gesture. The code of the menu is loaded when it is first opened. */
export function createMessageMenu(options: MessageMenuOptions) {
  const { app, conversation } = options;
  const find = (id: string) => app.state.messages.find((message) => message.id === id);

  async function messageMenu(id: string): Promise<void> {
    const opening = conversation.openAddress();
    const { openMessageMenu } = await onDemand(import("./message-menu-dialog"));
    const message = find(id);
    if (message && opening && conversation.openAddress() === opening) openMessageMenu(options, message, opening);
  }

  return {
    messageMenu,

    /** Opens the menu when a message is held or its context menu is opened. Returns a function that ends this. */
    bindGesture: (): (() => void) =>
      bindMessageSelectionGesture({
        getContext: () => JSON.stringify([app.getOwner(), app.state.chat]),
        async onSelect(id) {
          const message = find(id);
          if (message && !message.deleted) await messageMenu(id);
        },
        onError: (error) => app.notice(messageOf(error, "Не удалось открыть меню сообщения.")),
      }),
  };
}
