import type { App } from "../app/app";
import { openPanel, type Panel, type PanelOptions } from "../forms/panel";

export const isChatOpen = ({ state }: Pick<App, "state">, chat: string): boolean =>
  state.route === "chats" && state.chat === chat;

/** A dialog that belongs to one conversation, and is no longer current when another one is open. */
export const openChatPanel = (
  app: App,
  { chat, ...options }: Omit<PanelOptions, "isThere"> & { chat: string },
): Panel => openPanel(app, { ...options, isThere: () => isChatOpen(app, chat) });
