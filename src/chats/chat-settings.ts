import { onDemand } from "../kit/on-demand";
import { messageOf } from "../kit/records";
import type { App } from "../shell/app";
import type { ComposerAttachments } from "./composer-attachment";
import type { OpenThread } from "./open-thread";

/** The way to the menu of the open conversation, which comes when it is first opened. */
export const createChatSettings =
  ({ app, attachments }: { app: App; attachments: ComposerAttachments }) =>
  async (thread: OpenThread): Promise<void> => {
    try {
      const [{ openChatSettings }, files] = await Promise.all([
        onDemand(import("./chat-settings-menu")),
        attachments.load(),
      ]);
      if (thread.isOpen()) openChatSettings({ app, thread, files });
    } catch (error) {
      app.notice(messageOf(error));
    }
  };
