/*
 * Supplies the function that runs when an entry of the message menu is pressed. Some act at once,
 * some first replace the menu with a question or a form, and others hand the message on to the
 * conversation or to a module loaded on demand. Requests to the server go through the menu's
 * `act`, which waits for confirmation, or `mark`, which shows the result at once. The ids of
 * unconfirmed private copies are shared by all menus, so they outlive the menu that began them.
 */
import type { IsCurrent } from "../chats/thread-dialog";
import { createCopyText } from "../forms/copy-text";
import { watchCutText } from "../forms/cut-text-notice";
import { announcesEvent, eventLeavesCalendars } from "../groups/chat-event-rule";
import { subject } from "../kit/dialogs";
import { html, type Markup } from "../kit/html";
import { uuid } from "../kit/ids";
import { onDemand } from "../kit/on-demand";
import { failureText } from "../kit/request-json";
import { mediaUrl } from "../media/message-media";
import { unnamedAttachment } from "../model/attachment-names";
import { longestMessage } from "../model/longest-texts";
import { externalMessageShare } from "./external-message-share";
import { hidden, withFields, withText } from "./message-changes";
import type { MessageMenuContext } from "./message-menu-dialog";
import type { MessageMenuAction } from "./message-menu-entries";

/**
 * Wording and local effect of each deletion: for everyone, the record stays and is marked deleted;
 * for oneself, it leaves the list.
 */
const questions = {
  delete: {
    title: "Удалить у всех?",
    text: "Вместо текста участники увидят «Сообщение удалено». Уже сделанные копии и пересылки сохранятся.",
    change: withFields({ deleted: 1 }),
  },
  hide: { title: "Удалить у себя?", text: "Сообщение исчезнет только из вашей переписки.", change: hidden },
};

/**
 * Request ids of private copies that the server hasn't confirmed, by message. A retry uses the same id, so only one
 * copy is made.
 */
const unconfirmedCopies = new Map<string, string>();

/** The functions behind the entries of the menu. */
export function messageMenuActions(
  menu: MessageMenuContext,
): Record<MessageMenuAction, (isCurrent: IsCurrent) => void | Promise<void>> {
  const { app, dialog, formRun, conversation, blockPerson, message, show, bind, act, mark } = menu;
  const { copyText = createCopyText(app) } = menu;

  /** Stays the same while this menu is open, so that each topic gets one copy however often the user presses. */
  const copyId = unconfirmedCopies.get(message.id) ?? uuid();
  // Saves a private copy under an id that can be repeated. If the request fails, the id stays in
  // the map, and a menu opened later for the same message takes it up again.
  async function keepCopy(
    isCurrent: IsCurrent,
    place: { action: "important" } | { action: "notebook"; notebook: string },
  ) {
    // Stored before the request, because a failure leaves open whether the server has already made
    // the copy.
    unconfirmedCopies.set(message.id, copyId);
    // Each notebook needs an id of its own: with copyId "a1", notebook "n2" sends "a1-n2", while
    // the important copy sends "a1".
    const requestId = place.action === "notebook" ? `${copyId}-${place.notebook}` : copyId;
    await act(isCurrent, { ...place, requestId });
    // Reached only if `act` didn't reject. A menu opened after this starts with a new id and can
    // make another copy.
    unconfirmedCopies.delete(message.id);
  }

  function confirm(action: "delete" | "hide"): void {
    const { title, text, change } = questions[action];
    const more = action === "delete" && announcesEvent(message) && ` ${eventLeavesCalendars}`;
    // This check belongs to the question now shown, so the answer is tied to it and not to the
    // menu that it replaced.
    const isCurrent = show(
      title,
      html`${subject(message.body || unnamedAttachment)}<p>${text}${more} Отменить действие нельзя.</p><div class="dialog-actions"><button id="confirmMessageAction" class="primary danger" type="button">Удалить</button></div>`,
    );
    bind("#confirmMessageAction", isCurrent, () => act(isCurrent, { action }, change));
  }

  // Editing and reporting share this form. Its one field must be named "body", since that is what
  // the submit handler reads.
  function askForText(action: "edit" | "report", title: string, fields: Markup): void {
    const isCurrent = show(
      title,
      html`<form id="messageActionForm">${fields}<p class="form-error" role="alert"></p><button type="submit">Сохранить</button></form>`,
    );
    formRun("#messageActionForm", ({ body }) => {
      // The text is sent as typed but shown trimmed: " новый " goes to the server and "новый" into
      // the conversation. A report changes nothing on the screen.
      const change = action === "edit" ? withText(String(body).trim()) : undefined;
      return act(isCurrent, { action, body, reason: body }, change);
    });
  }

  return {
    async select() {
      // The menu closes after the selection has begun, so a failure finds it still open.
      await conversation.selectMessages(message.id);
      dialog.close();
    },
    async copy(isCurrent) {
      await copyText(message.body);
      // if the clipboard is refused, the dialog now shows the text instead of the menu
      if (isCurrent()) dialog.close();
    },
    async screenshot(isCurrent) {
      // Taken before the module is loaded, as the user may open another conversation during the
      // wait.
      const address = conversation.openAddress();
      const { exportMessageImage } = await onDemand(import("./message-image"));
      if (address) await exportMessageImage(app, message, address, isCurrent);
    },
    async sticker(isCurrent) {
      const owner = app.getOwner();
      const address = conversation.openAddress();
      if (!owner || !address) return;
      const { saveAsSticker } = await onDemand(import("./message-sticker"));
      // Without a saved sticker the menu stays as it is and no success is told.
      if (!(await saveAsSticker(message, mediaUrl(message, address), owner, isCurrent))) return;
      dialog.close();
      app.notice("Стикер сохранён в «Мои» на этом устройстве. Это личная копия.");
    },
    reply() {
      dialog.close();
      // a poll may have replaced the record of this message
      conversation.beginMessageReply(app.state.messages.find(({ id }) => id === message.id));
    },
    // the dialog with the conversations replaces the menu, so nothing is closed here
    forward: () => conversation.forwardMessage(message.id),
    // Passes the function and not its result, so the address can be read again at a later moment.
    external: () => externalMessageShare(app, conversation.openAddress, [message]),
    async important(isCurrent) {
      await keepCopy(isCurrent, { action: "important" });
      app.notice("Личная копия сохранена в «Важное»");
    },
    async notebook() {
      const { saveInNotebook } = await onDemand(import("./message-notebook"));
      // The check comes from the notebook step, because the one of the menu entry no longer fits
      // once another dialog is shown.
      await saveInNotebook(menu, (isStill, notebook) => keepCopy(isStill, { action: "notebook", notebook }));
    },
    favorite() {
      const active = !message.favorite;
      // The wanted state is sent, not a command to toggle, so repeating the request can't turn it
      // back.
      return mark({ action: "favorite", active }, withFields({ favorite: active ? 1 : 0 }));
    },
    pin() {
      const active = !message.pinned;
      return mark({ action: "pin", active }, withFields({ pinned: active ? 1 : 0 }));
    },
    async private() {
      dialog.close();
      // the menu would show failures, but it is closed
      await conversation.startChat(message.sender).catch((error) => app.notice(failureText(error)));
    },
    report: () =>
      askForText(
        "report",
        "Пожаловаться",
        html`<label>Причина<textarea name="body" rows="3" maxlength="1000" autocomplete="off" dir="auto" required></textarea></label>
          <p class="hint">Жалоба сохранится для администратора. Автоматическое рассмотрение пока не подключено.</p>`,
      ),
    block: () => blockPerson(message.sender),
    translate() {
      show("Перевод сообщений", html`<p>Сервис перевода ещё не подключён. Текст никуда не отправлен.</p>`);
    },
    // The line break after the opening textarea tag is deliberate: HTML drops the first one there,
    // so a message that itself begins with a line break keeps it. The text is required unless the
    // message has an attachment.
    edit() {
      askForText(
        "edit",
        "Изменить сообщение",
        html`<label>Текст<textarea name="body" rows="5" maxlength="${longestMessage}" autocomplete="off" dir="auto"${!message.media && html` required`}>
${message.body}</textarea></label>`,
      );
      // The field exists only after the form has been shown, so it is looked up here.
      const field = dialog.querySelector("textarea");
      if (field) watchCutText(field, app.notice);
    },
    delete: () => confirm("delete"),
    hide: () => confirm("hide"),
  };
}
