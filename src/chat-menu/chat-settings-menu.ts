import { demoFavoriteChats } from "../chats/demo-favorite-chats";
import { displayChatName } from "../chats/display-name";
import type { OpenThread } from "../chats/open-thread";
import { createThreadDialog, type IsCurrent, type ThreadDialog } from "../chats/thread-dialog";
import { tellWhenLeft } from "../forms/left-form";
import { unheard } from "../kit/faults";
import { html, type Markup } from "../kit/html";
import type { InboxRow } from "../model/chat-records";
import type { ChatSettingsOptions } from "./chat-settings";
import { chatSettingsPages } from "./chat-settings-entries";

/** What the entries of the menu work with. `show` and `bind` put something else into the dialog. */
export interface ChatMenu extends ChatSettingsOptions, ThreadDialog {
  thread: OpenThread;
  /** The open conversation in the chat list, where it stays the same object. */
  row: InboxRow;
  /** Shows entries in the dialog, with `more` below them. */
  choose: (title: string, entries: readonly ChatMenuEntry[], more?: Markup) => IsCurrent;
  openPage: (page: keyof typeof chatSettingsPages) => void;
  /** Changes a setting on the server; then the list and the conversation show it. */
  chatOption: (action: ChatOption, value: string | number | boolean) => Promise<void>;
}

export type ChatOption = "pinned" | "archived" | "favorite" | "mute_until" | "theme" | "ttl";

export interface ChatMenuEntry {
  action: string;
  icon: string;
  label: string | Markup | ((row: InboxRow) => string | Markup);
  /** The conversations that have this entry; all of them when it is missing. */
  isFor?: (row: InboxRow, owner: string) => boolean;
  isHarmful?: true;
  /** `drawn`: the conversation as the labels tell it. It may have changed since, on the server or another device. */
  run: (menu: ChatMenu, drawn: InboxRow) => void | Promise<void>;
}

const entryButton = ({ action, icon, label, isHarmful }: ChatMenuEntry, row: InboxRow): Markup =>
  html`<button type="button"${isHarmful && html` class="danger"`} data-icon="${icon}" data-chat-action="${action}">${
    typeof label === "function" ? label(row) : label
  }</button>`;

/** Everything that can be done with the open conversation as a whole: the menu, or at once one entry of it. */
export async function chatSettings(options: ChatSettingsOptions, thread: OpenThread, action?: string): Promise<void> {
  const { app, changeRow } = options;
  const { owner, address } = thread;
  const row = app.state.chats.find(({ id }) => id === address.target);
  if (!row || !thread.isOpen()) return;

  const dialog = createThreadDialog(app, thread.isOpen);
  /** Whether what the dialog has shown last is still there. */
  let isShown: IsCurrent = thread.isOpen;
  const menu: ChatMenu = {
    ...options,
    ...dialog,
    thread,
    row,

    show(title, content) {
      isShown = dialog.show(title, content);
      return isShown;
    },

    choose(title, entries, more) {
      const drawn = { ...row };
      const shown = entries.filter(({ isFor }) => !isFor || isFor(drawn, owner));
      const isCurrent = menu.show(title, html`${shown.map((entry) => entryButton(entry, drawn))}${more}`);
      for (const { action, run } of shown)
        dialog.bind(`[data-chat-action="${action}"]`, isCurrent, () => run(menu, drawn));
      return isCurrent;
    },

    openPage(page) {
      const { title, entries } = chatSettingsPages[page];
      menu.choose(title, entries);
    },

    async chatOption(action, value) {
      const save = () => app.api("chat-options", { ...address, action, value }, owner);
      const text = `Нет подтверждения, что настройка переписки «${displayChatName(row)}» сохранена.`;
      await tellWhenLeft(save, { isCurrent: isShown, notice: app.notice, text });
      if (action === "favorite") await demoFavoriteChats.follow(owner, address.target, Boolean(value));
      if (app.getOwner() !== owner) return;
      changeRow(address.target, { [action]: value });
      if (!thread.isOpen()) return;
      if (action === "theme") thread.pane.dataset.theme = String(value);
      // the line above the messages tells how long they last, and has to be read anew
      if (action === "ttl") options.refresh(thread).catch(unheard);
    },
  };
  const entry = chatSettingsPages.first.entries.find((one) => one.action === action);
  if (entry) await entry.run(menu, { ...row });
  else menu.openPage("first");
}
