/*
 * Shows the menu of one message in the app's modal dialog and carries out what is chosen there.
 * Buttons run through `bind`, the edit and report forms through `formRun`, and what changes the
 * message on the server goes through `act`, which sends the request, closes the dialog and reloads
 * the conversation. A question or form replaces the menu in the same dialog, so `show` returns a
 * new `IsCurrent` for each content, and work started from that content has to use that one.
 */
import type { FormRun } from "../forms/form-run";
import { html, type Markup } from "../kit/html";
import { messageOf } from "../kit/records";
import type { App } from "../shell/app";
import type { ChatAddress } from "../store/chat-address";
import type { ChatMessage } from "./chat-records";
import type { Conversation } from "./conversation";
import { type MessageMenuAction, messageMenuEntries } from "./message-menu-entries";
import { reactionPickerHtml } from "./message-reactions";

export interface MessageMenuOptions {
  app: App;
  dialog: HTMLDialogElement;
  formRun: FormRun;
  copyText: (text: string) => Promise<void>;
  conversation: Pick<
    Conversation,
    "openAddress" | "currentChat" | "reloadMessages" | "beginMessageReply" | "startChat"
  >;
  blockPerson: (peer: string) => void;
}

/** Holds while this content of the dialog is on the screen, over the conversation that it was opened for. */
type IsCurrent = () => boolean;

const questions = {
  delete: {
    title: "Удалить у всех?",
    text: "Вместо текста участники увидят «Сообщение удалено». Уже сделанные копии и пересылки сохранятся.",
  },
  hide: { title: "Удалить у себя?", text: "Сообщение исчезнет только из вашей переписки." },
};

/** Everything that one can do with a message. Each opening names the message, conversation and account it began with. */
export function openMessageMenu(options: MessageMenuOptions, message: ChatMessage, address: ChatAddress): void {
  const { app, dialog, formRun, copyText, conversation, blockPerson } = options;
  const owner = app.getOwner();
  const row = conversation.currentChat();
  if (!owner || !row) return;

  function show(title: string, content: Markup): IsCurrent {
    app.modal(title, content);
    const head = dialog.querySelector(".modal-head");
    // The heading leaves the document when other content is drawn, which ends this check although
    // the dialog is still open. The address is compared as an object, so an equal copy counts as
    // another conversation.
    return () => dialog.open && head?.isConnected === true && conversation.openAddress() === address;
  }

  async function act(isCurrent: IsCurrent, fields: Record<string, unknown>): Promise<void> {
    if (!isCurrent()) throw new Error("Переписка изменилась. Откройте меню сообщения заново.");
    // Sent for the account that opened the menu, even if another has signed in since.
    await app.api("message-action", { ...address, message: message.id, ...fields }, owner);
    // During the request the dialog may have moved on to other content, which must not be closed.
    if (isCurrent()) dialog.close();
    // a failure here is the next poll's business
    if (conversation.openAddress() === address) conversation.reloadMessages().catch(() => undefined);
  }

  /** One run at a time for all these buttons; a failure is told while it still matters. */
  function bind(selector: string, isCurrent: IsCurrent, work: (button: HTMLElement) => void | Promise<void>): void {
    // Finds only buttons that are drawn already, so `bind` has to follow the `show` that draws
    // them. The buttons of one selector are locked together.
    const buttons = [...dialog.querySelectorAll<HTMLButtonElement>(selector)];
    const disable = (disabled: boolean) => {
      for (const button of buttons) button.disabled = disabled;
    };
    for (const button of buttons)
      button.onclick = async () => {
        // A press on outdated content does nothing, and below, a failure that arrives after the
        // content has changed isn't shown.
        if (!isCurrent()) return;
        disable(true);
        try {
          await work(button);
        } catch (error) {
          if (isCurrent()) app.notice(messageOf(error));
        } finally {
          disable(false);
        }
      };
  }

  function confirm(action: "delete" | "hide"): void {
    const { title, text } = questions[action];
    const isCurrent = show(
      title,
      html`<p>${text} Отменить действие нельзя.</p><div class="dialog-actions"><button id="confirmMessageAction" class="primary danger" type="button">Удалить</button></div>`,
    );
    // Uses the check of the question, not the menu's, which stopped holding when the question
    // replaced it.
    bind("#confirmMessageAction", isCurrent, () => act(isCurrent, { action }));
  }

  function write(action: "edit" | "report", title: string, fields: Markup): void {
    const isCurrent = show(
      title,
      html`<form id="messageActionForm">${fields}<p class="form-error" role="alert"></p><button type="submit">Сохранить</button></form>`,
    );
    // Both forms name their field `body`. It is sent as `body` and as `reason`, so one call serves
    // editing and reporting.
    formRun("#messageActionForm", ({ body }) => act(isCurrent, { action, body, reason: body }));
  }

  // The menu's own check is passed in. Actions that draw new content leave it aside, since
  // `confirm` and `write` get a new one.
  const actions: Record<MessageMenuAction, (isCurrent: IsCurrent) => void | Promise<void>> = {
    async copy(isCurrent) {
      await copyText(message.body);
      // where the clipboard is refused, the text stands in the dialog
      if (isCurrent()) dialog.close();
    },
    reply() {
      dialog.close();
      // a poll may have brought a newer record of it
      conversation.beginMessageReply(app.state.messages.find(({ id }) => id === message.id));
    },
    // Sends the opposite of the flag in the message as it was on opening: a favourite one goes out
    // with `active: false`.
    favorite: (isCurrent) => act(isCurrent, { action: "favorite", active: !message.favorite }),
    pin: (isCurrent) => act(isCurrent, { action: "pin", active: !message.pinned }),
    private() {
      dialog.close();
      return conversation.startChat(message.sender);
    },
    report: () =>
      write(
        "report",
        "Пожаловаться",
        html`<label>Причина<textarea name="body" rows="3" maxlength="1000" autocomplete="off" dir="auto" required></textarea></label>
          <p class="hint">Жалоба сохранится для администратора. Автоматическое рассмотрение пока не подключено.</p>`,
      ),
    block: () => blockPerson(message.sender),
    // HTML drops a line break directly after the opening tag of a textarea. The one written there
    // is dropped in place of a line break that the message itself may begin with. With an
    // attachment the text may be left empty, so the field is required only without one.
    edit: () =>
      write(
        "edit",
        "Изменить сообщение",
        html`<label>Текст<textarea name="body" rows="5" maxlength="4000" autocomplete="off" dir="auto"${!message.media && html` required`}>
${message.body}</textarea></label>`,
      ),
    delete: () => confirm("delete"),
    hide: () => confirm("hide"),
  };

  const text = message.deleted ? "Сообщение удалено" : message.body || "Вложение";
  const isCurrent = show(
    "Сообщение",
    html`<blockquote dir="auto">${text}</blockquote>${reactionPickerHtml(message)}${messageMenuEntries(message, row, owner)}`,
  );
  // The menu need not contain every action: for one without a button, `bind` finds nothing and
  // does nothing.
  for (const [action, run] of Object.entries(actions)) bind(`[data-msg="${action}"]`, isCurrent, () => run(isCurrent));
  bind("[data-reaction]", isCurrent, ({ dataset: { reaction: emoji } }) => {
    // Pressing an emoji that is already one's own takes it back with `active: false`. Without a
    // list of reactions this is undefined, so the reaction is added.
    const isOwn = message.reactions?.some((reaction) => reaction.mine && reaction.emoji === emoji);
    return act(isCurrent, { action: "reaction", emoji, active: !isOwn });
  });
  // Only closes the dialog; the click's own default action still takes place.
  dialog.querySelector('[data-msg="download"]')?.addEventListener("click", () => dialog.close());
}
