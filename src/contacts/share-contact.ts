/*
 * Sends an address book entry to a conversation picked in a dialog. The dialog opens at once with
 * its controls disabled; the loaded inbox then fills the select, and choosing a target enables the
 * button. The message ids outlive the dialog, so that a repeated attempt can use the same one.
 * Failures of loading and of sending are written to the dialog's status line.
 */
import { tellWhenLeft } from "../forms/left-form";
import { askBeforeLeaving } from "../kit/ask-before-leaving";
import { openDialog } from "../kit/dialogs";
import { fill, html } from "../kit/html";
import { uuid } from "../kit/ids";
import { createLifetime } from "../kit/lifetime";
import { isRecord, messageOf } from "../kit/records";
import { failureText } from "../kit/request-json";
import type { AddressBookContact } from "./address-book";
import type { ContactsPage } from "./contacts-page";

interface Conversation {
  scope: "chat" | "group";
  id: string;
  name: string;
}

/** Those in which the user can write: in a channel only its owner does. */
function readConversations(reply: unknown, account: string): Conversation[] {
  // A reply that isn't a list is a failure, whereas a single malformed entry is just left out
  // below.
  if (!Array.isArray(reply)) throw new Error("Не удалось получить список переписок");
  return reply.filter(isRecord).flatMap(({ scope, id, name, format, owner }) => {
    const isSound = (scope === "chat" || scope === "group") && typeof id === "string" && typeof name === "string";
    // An entry whose `format` is "Канал" stays only if its `owner` is this account; with another
    // format the owner doesn't matter.
    return isSound && (format !== "Канал" || owner === account) ? [{ scope, id, name }] : [];
  });
}

/**
 * The ids of the messages that have no answer yet, by what they say and to whom: whoever opens the dialog again and sends
 * the same once more makes no second message.
 */
const unanswered = new Map<string, string>();

/**
 * The value holds the scope and the id together as JSON, because `sendContact` parses it and
 * spreads both into the request.
 */
const option = ({ scope, id, name }: Conversation) =>
  html`<option value="${JSON.stringify({ scope, target: id })}">${name} · ${scope === "group" ? "группа/канал" : "личная переписка"}</option>`;

/** Sends an entry of the address book into a conversation as text. */
export function shareContact(
  { api, tell, owner }: Pick<ContactsPage, "api" | "tell" | "owner">,
  contact: AddressBookContact,
): void {
  const { id, name, phone, email } = contact;
  const dialog = openDialog(html`<dialog id="shareDialog" class="sheet" aria-label="Поделиться контактом">
    <h2>Поделиться контактом</h2>
    <p id="sharePreview" dir="auto">${[name, phone, email].filter(Boolean).join(" · ")}</p>
    <label>Куда отправить<select id="shareTarget" autocomplete="off" disabled></select></label>
    <p id="shareStatus" class="hint" role="status">Загружаем переписки…</p>
    <button id="shareSend" class="primary" type="button" disabled>Отправить контакт</button>
    <button type="button" data-close aria-label="Закрыть">Закрыть</button></dialog>`);
  const target = dialog.querySelector("select") as HTMLSelectElement;
  const status = dialog.querySelector("#shareStatus") as HTMLElement;
  const button = dialog.querySelector("#shareSend") as HTMLButtonElement;

  async function offerTargets(): Promise<void> {
    const conversations = readConversations(await api("inbox"), owner);
    fill(target, html`<option value="">Выберите переписку</option>${conversations.map(option)}`);
    const isEmpty = conversations.length === 0;
    target.disabled = isEmpty;
    status.textContent = isEmpty
      ? "Сначала создайте переписку в QUILBA."
      : "Имя, телефон и почта будут отправлены выбранному получателю текстовым сообщением.";
  }

  async function sendContact(): Promise<void> {
    // The value isn't empty here, since the button is enabled only for a chosen conversation;
    // `JSON.parse` would throw on the empty first option.
    const place = JSON.parse(target.value) as { scope: string; target: string };
    // The key covers the account, the whole contact and the place. An edited phone number or
    // another conversation therefore gets a new id, while an unchanged retry finds the stored one.
    const message = JSON.stringify([owner, contact, place]);
    const messageId = unanswered.get(message) ?? uuid();
    // Stored before the request, so that the id is kept even if the answer gets lost.
    unanswered.set(message, messageId);
    async function send(): Promise<void> {
      await api("address-book/share", { contact: id, message_id: messageId, ...place });
      // Reached only after `api` has succeeded. After an error the entry stays, and the next
      // attempt repeats the same `message_id`.
      unanswered.delete(message);
    }
    const isCurrent = () => dialog.isConnected;
    await tellWhenLeft(send, { isCurrent, notice: tell, text: `Нет подтверждения, что контакт «${name}» отправлен.` });
    // The user may have closed the dialog during the request; the success message below is only
    // for a dialog that is still open.
    if (!isCurrent()) return;
    dialog.close();
    tell("Контакт отправлен в выбранную переписку.");
  }

  target.onchange = () => {
    button.disabled = !target.value;
  };
  button.onclick = async () => {
    const sending = createLifetime();
    askBeforeLeaving(sending);
    button.disabled = true;
    target.disabled = true;
    await sendContact().catch((error: unknown) => {
      status.textContent = failureText(error, "Не удалось отправить");
    });
    // The `catch` above also brings a failed attempt here, so the controls come back with the
    // chosen conversation and the user can try again.
    sending.end();
    button.disabled = false;
    target.disabled = false;
  };
  offerTargets().catch((error: unknown) => {
    status.textContent = messageOf(error, "Не удалось получить список переписок");
  });
}
