/*
 * Opens the menu of one message and runs its server actions. The account, address and message are
 * fixed at opening, and every request carries them even if the user has moved on. There are two
 * paths: `act` sends first and changes the conversation after confirmation, while `mark` closes
 * the menu and lets the conversation show the change while the request runs. Both share `send`,
 * which names the message in a notice if the outcome arrives after the user has left.
 */
import type { App } from "../app/app";
import { createThreadDialog, type IsCurrent, type ThreadDialog } from "../chats/thread-dialog";
import { createFormRun, type FormRun } from "../forms/form-run";
import { tellWhenLeft } from "../forms/left-form";
import { cutText } from "../kit/cut-text";
import { html } from "../kit/html";
import { messageOf } from "../kit/records";
import { failPlainly } from "../kit/request-json";
import { unnamedAttachment } from "../model/attachment-names";
import type { ChatAddress } from "../model/chat-address";
import type { ChatMessage, InboxRow } from "../model/chat-records";
import { type MessageChange, withReaction } from "./message-changes";
import { messageMenuActions } from "./message-menu-actions";
import { messageMenuEntries } from "./message-menu-entries";
import { reactionPickerHtml } from "./message-reactions";

/** The functions of the open conversation that the menu needs. */
export interface MenuConversation {
  /**
   * The menu compares this result by identity, so the same object must be returned for as long as
   * the same conversation is open.
   */
  openAddress(): ChatAddress | null;
  currentChat(): InboxRow | undefined;
  /**
   * Shows the change and runs `save`. It must reject when `save` does, since `mark` tells failures
   * from that.
   */
  changeMessage(id: string, change: MessageChange, save: () => Promise<unknown>): Promise<void>;
  beginMessageReply(message: ChatMessage | undefined): void;
  selectMessages(id?: string): Promise<void>;
  forwardMessage(id: string): Promise<void>;
  startChat(peer: string): Promise<void>;
}

export interface MessageMenuOptions {
  app: App;
  dialog: HTMLDialogElement;
  /**
   * If left out, the menu's actions create their own.
   */
  copyText?: (text: string) => Promise<void>;
  conversation: MenuConversation;
  blockPerson: (peer: string) => void;
}

/** The context of one opened menu, for the functions behind its entries. */
export interface MessageMenuContext extends MessageMenuOptions, ThreadDialog {
  message: ChatMessage;
  formRun: FormRun;
  /** Runs an action that can't be undone. The dialog stays open until the server has confirmed it. */
  act(isCurrent: IsCurrent, fields: Record<string, unknown>, change?: MessageChange): Promise<void>;
  /** Runs an action that can be undone. Its result is shown at once. */
  mark(fields: Record<string, unknown>, change: MessageChange): Promise<void>;
}

/** Opens the menu of a message. Its actions keep to the message, conversation and account with which it was opened. */
export function openMessageMenu(options: MessageMenuOptions, message: ChatMessage, address: ChatAddress): void {
  const { app, dialog, conversation } = options;
  const owner = app.getOwner();
  const row = conversation.currentChat();
  // Without an account or an open conversation no menu appears.
  if (!owner || !row) return;

  // Tells whether the conversation is still open, whatever has become of the dialog.
  const isThere = () => conversation.openAddress() === address;
  const words = message.deleted ? "Сообщение удалено" : message.body || unnamedAttachment;
  const text = `Нет подтверждения действия с сообщением «${cutText(words, 60)}».`;
  async function send(isCurrent: IsCurrent, fields: Record<string, unknown>): Promise<void> {
    // For a pin this gives scope, target, message "m1", action "pin" and active true.
    const body = { ...address, message: message.id, ...fields };
    // Passing the owner ties the request to the account that opened the menu, not to one chosen
    // later.
    const act = () => app.api("message-action", body, owner).catch(failPlainly);
    await tellWhenLeft(act, { isCurrent, notice: app.notice, text });
  }

  const menu: MessageMenuContext = {
    ...options,
    ...createThreadDialog(app, isThere),
    message,
    formRun: createFormRun(app.notice),

    async act(isCurrent, fields, change) {
      // Stops before anything is sent if the dialog no longer belongs to this conversation.
      if (!isCurrent()) throw new Error("Переписка изменилась. Откройте меню сообщения заново.");
      await send(isCurrent, fields);
      if (isCurrent()) dialog.close();
      // Asks for the conversation and not the dialog, which may be closed by now. The save is
      // empty because the server has already confirmed.
      if (change && isThere()) await conversation.changeMessage(message.id, change, async () => undefined);
    },

    async mark(fields, change) {
      dialog.close();
      try {
        // The menu is closed on purpose here, so only leaving the conversation counts as having
        // left.
        await conversation.changeMessage(message.id, change, () => send(isThere, fields));
      } catch (error) {
        // Elsewhere `send` has already told the failure together with the message, and a second
        // notice would repeat it.
        if (isThere()) app.notice(messageOf(error));
      }
    },
  };

  // The record isn't asked for a card; the drawn message is. The id is escaped because it becomes
  // part of a selector.
  const hasCard = document.querySelector(`[data-message-id="${CSS.escape(message.id)}"] > [data-guest]`) !== null;
  const isCurrent = menu.show(
    "Сообщение",
    html`<blockquote dir="auto">${words}</blockquote>${reactionPickerHtml(message)}${messageMenuEntries(message, row, owner, hasCard)}`,
  );
  // Covers every action although the menu may draw only some of them, so a selector without a
  // button is normal here.
  for (const [action, run] of Object.entries(messageMenuActions(menu)))
    menu.bind(`[data-msg="${action}"]`, isCurrent, () => run(isCurrent));
  menu.bind("[data-reaction]", isCurrent, ({ dataset: { reaction: emoji = "" } }) => {
    // Pressing one's own reaction removes it; pressing another one replaces it.
    const isOwn = message.reactions?.some((reaction) => reaction.mine && reaction.emoji === emoji);
    return menu.mark({ action: "reaction", emoji, active: !isOwn }, withReaction(emoji, !isOwn));
  });
  // The download is a plain link without an action of its own. The browser follows it, and the
  // menu only has to close.
  dialog.querySelector('[data-msg="download"]')?.addEventListener("click", () => dialog.close());
}
