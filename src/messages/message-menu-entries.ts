/*
 * Decides which entries the menu of a message offers and draws them in their fixed order. The
 * choice depends on who sent the message, who owns the group, the kind of conversation and the
 * attachment. Each button carries its action name in `data-msg`, by which the menu later finds it
 * and attaches the function. Nothing is run here.
 */
import { isReadOnly } from "../chats/channel-compose-policy";
import { html, type Markup } from "../kit/html";
import { mediaUrl } from "../media/message-media";
import type { ChatMessage, InboxRow } from "../model/chat-records";

/**
 * The functions of the menu are a record over these names, so a new name doesn't compile until it
 * has a function.
 */
export type MessageMenuAction =
  | "select"
  | "copy"
  | "screenshot"
  | "sticker"
  | "reply"
  | "forward"
  | "external"
  | "important"
  | "notebook"
  | "favorite"
  | "pin"
  | "private"
  | "report"
  | "block"
  | "translate"
  | "edit"
  | "delete"
  | "hide";

const entry = (action: MessageMenuAction, label: Markup | string): Markup =>
  html`<button type="button" data-msg="${action}">${label}</button>`;

const marked = (glyph: string, text: string): Markup => html`<span class="glyph">${glyph} </span>${text}`;

/**
 * Compared exactly, including case; other image types get no sticker entry.
 */
const stickerTypes = ["image/png", "image/jpeg", "image/webp"];

/**
 * The menu entries that the user is allowed, deletion last. A message with a card (a poll, an event) can't be edited,
 * because its text only announces the card.
 */
export function messageMenuEntries(message: ChatMessage, row: InboxRow, owner: string, hasCard = false): Markup {
  const hide = entry("hide", "Удалить у себя");
  // A deleted message can only be hidden from one's own view.
  if (message.deleted) return hide;
  const isMine = message.sender === owner;
  const isGroupOwner = row.owner === owner;
  // The parameter is joined with "&", so the media address must already contain a query.
  const file = `${mediaUrl(message, { scope: row.scope, target: row.id })}&download=1`;
  // An entry that isn't allowed leaves an empty value in the list instead of a button. In somebody
  // else's channel, for example, another person's message loses reply, pin, edit and deletion for
  // everyone.
  return html`${[
    entry("select", "Выбрать сообщение"),
    message.body !== "" && entry("copy", "Копировать текст"),
    entry("screenshot", marked("▧", "Сохранить картинкой")),
    message.media && stickerTypes.includes(message.media_mime ?? "") && entry("sticker", "Сохранить как стикер"),
    message.media && html`<a data-msg="download" href="${file}" download>${marked("↓", "Скачать вложение")}</a>`,
    !isReadOnly(row, owner) && entry("reply", "Ответить"),
    entry("forward", "Переслать"),
    entry("external", marked("↗", "В другой мессенджер / почту")),
    entry("important", "Сохранить в «Важное»"),
    entry("notebook", marked("▤", "В блокнот")),
    entry("favorite", message.favorite ? "Убрать из избранного" : marked("☆", "В избранное")),
    (row.scope === "chat" || isGroupOwner) && entry("pin", message.pinned ? "Открепить" : marked("⚑", "Закрепить")),
    !isMine && entry("private", "Ответить лично"),
    !isMine && entry("report", "Пожаловаться"),
    !isMine && entry("block", "Заблокировать автора"),
    entry("translate", "Перевести на другой язык"),
    isMine && !hasCard && entry("edit", "Изменить"),
    (isMine || isGroupOwner) && entry("delete", "Удалить у всех"),
    hide,
  ]}`;
}
