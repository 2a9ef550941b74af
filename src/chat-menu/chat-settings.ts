import type { App } from "../app/app";
import type { OpenThread } from "../chats/open-thread";
import type { ComposerAttachments } from "../composer/composer-attachment";
import { onDemand } from "../kit/on-demand";
import { messageOf } from "../kit/records";
import type { InboxRow } from "../model/chat-records";

export interface ChatSettingsOptions {
  app: App;
  attachments: ComposerAttachments;
  /** The server has changed these fields of a row: the list shows it. */
  changeRow: (id: string, fields: Partial<InboxRow>) => void;
  /** Messages are picked, none of them yet. */
  selectMessages: (thread: OpenThread) => Promise<void>;
  /** Reads the open conversation anew. */
  refresh: (thread: OpenThread) => Promise<void>;
}

/** The way to the menu of the open conversation, which comes when it is first opened. */
export const createChatSettings =
  (options: ChatSettingsOptions) =>
  /** With an action: goes right to what that entry of the menu does. */
  async (thread: OpenThread, action?: string): Promise<void> => {
    try {
      const { chatSettings } = await onDemand(import("./chat-settings-menu"));
      await chatSettings(options, thread, action);
    } catch (error) {
      options.app.notice(messageOf(error));
    }
  };
