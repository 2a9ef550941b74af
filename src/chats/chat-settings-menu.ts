/*
 * Opens a dialog for one conversation and fills it from a table of entries, which supplies both
 * the buttons and their actions. Each run gets the whole context and takes what it needs.
 */
import { html } from "../kit/html";
import type { App } from "../shell/app";
import type { AttachmentParts } from "./attachment-parts";
import type { OpenThread } from "./open-thread";
import { createThreadDialog } from "./thread-dialog";

export interface ChatSettingsContext {
  app: App;
  thread: OpenThread;
  files: AttachmentParts;
}

/** What can be done with a conversation as a whole, an entry each, in the order of the menu. */
const entries = [
  {
    action: "attachment-drafts",
    icon: "clip",
    label: "Черновики вложений",
    run: ({ thread, files }: ChatSettingsContext) => files.openDrafts(thread),
  },
];

export function openChatSettings(context: ChatSettingsContext): void {
  const { show, bind } = createThreadDialog(context.app, context.thread.isOpen);
  const isCurrent = show(
    "Переписка",
    html`${entries.map(({ action, icon, label }) => html`<button type="button" data-icon="${icon}" data-chat-action="${action}">${label}</button>`)}`,
  );
  // The action string alone ties a button to its run, so it must be unique, and binding has to
  // follow show.
  for (const { action, run } of entries) bind(`[data-chat-action="${action}"]`, isCurrent, () => run(context));
}
