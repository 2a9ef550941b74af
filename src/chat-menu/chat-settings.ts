import type { App } from "../app/app";
import type { OpenThread } from "../chats/open-thread";
import type { ComposerAttachments } from "../composer/composer-attachment";
import { onDemand } from "../kit/on-demand";
import { messageOf } from "../kit/records";
import type { InboxRow } from "../model/chat-records";

export interface ChatSettingsOptions {
  app: App;
  attachments: ComposerAttachments;
  /** Shows fields of a row that the server has changed. */
  changeRow: (id: string, fields: Partial<InboxRow>) => void;
  /** Begins to select messages, with none selected yet. */
  selectMessages: (thread: OpenThread) => Promise<void>;
  /** Reads the open conversation anew. */
  refresh: (thread: OpenThread) => Promise<void>;
}

/** Opens the menu of the open conversation. Its code is loaded at the first time. */
export const createChatSettings =
  (options: ChatSettingsOptions) =>
  /** `action` runs that entry of the menu at once. */
  async (thread: OpenThread, action?: string): Promise<void> => {
    try {
      const { chatSettings } = await onDemand(import("./chat-settings-menu"));
      await chatSettings(options, thread, action);
    } catch (error) {
      options.app.notice(messageOf(error));
    }
  };
