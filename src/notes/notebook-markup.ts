/*
 * Turns the notebook's data into markup: the frame of the screen, the tabs of the topics, the
 * cards of the notes and the cards of unsent changes. It keeps no state and attaches no handlers.
 * A button that acts on notes or topics names its action in `data-note-action`, a key of the table
 * in `createNotebookActions`, and the id it works on comes from `data-topic`, or from the
 * `data-note` or `data-operation` of the card around it. `openNotebookPage` finds its parts in the
 * frame by class, tag and attribute, so a change to those here must be made there too.
 */
import { date } from "../kit/formats";
import { html, type Markup } from "../kit/html";
import { loading } from "../kit/screen-parts";
import { mediaHtml } from "../media/message-media";
import type { NoteState } from "../model/note-states";
import type { NoteOperation } from "./note-operation";
import type { Note, Notebook } from "./note-records";

/** The part of a topic that the notebook shows. */
const views: Record<NoteState, string> = { active: "Заметки", archive: "Архив", trash: "Корзина" };

/** The buttons and the search of a topic (`of-topic`) are hidden until there is one. */
export const notebookFrame = (view: NoteState, hasCalendar: boolean): Markup => html`<div class="notebook">
  <div class="page-head"><h1>Блокнот</h1><button class="icon-only of-topic" data-icon="plus" data-note-action="new-topic" type="button" aria-label="Добавить тему" title="Добавить тему" hidden>＋</button></div>
  <div class="note-tools">
    ${hasCalendar && html`<button class="icon-only" data-icon="calendar" type="button" data-route="calendar" aria-label="Календарь" title="Календарь">▦</button>`}
    <button class="icon-only" data-icon="star" data-note-action="favorites" type="button" aria-label="Избранное" title="Избранное">☆</button>
    <button class="icon-only of-topic" data-icon="search" data-note-action="search" type="button" aria-label="Поиск" title="Поиск" hidden>⌕</button>
    <select aria-label="Меню блокнота" autocomplete="off">${Object.entries(views).map(
      ([name, title]) => html`<option value="${name}"${name === view && html` selected`}>${title}</option>`,
    )}</select>
  </div>
  <div class="chat-filters" role="group" aria-label="Темы"></div>
  <button class="icon-only of-topic" data-icon="edit" data-note-action="rename-topic" type="button" title="Переименовать тему" hidden>Переименовать тему</button>
  <button class="primary of-topic" data-icon="plus" data-note-action="new-note" type="button" hidden><span class="glyph">＋ </span>Заметка</button>
  <input class="of-topic" type="search" placeholder="Поиск в этой теме" aria-label="Поиск заметок" autocomplete="off" maxlength="200" enterkeyhint="search" hidden>
  <section class="unsent" aria-label="Неотправленные изменения"></section>
  <div class="notes"></div>
  <div class="no-notes"></div>
</div>`;

/**
 * Needs no button, unlike `noTopics`: once a topic is shown, the frame's own button for a new note
 * is visible.
 */
export const noNotes = html`<div class="empty"><h2>Заметок нет</h2></div>`;

/** A new user has no topic, and so no button for a note: this says how to begin. */
export const noTopics = html`<div class="empty"><h2>Заметок нет</h2><p>Заметки лежат в темах. Сначала добавьте тему.</p><button class="primary" type="button" data-note-action="new-topic">Добавить тему</button></div>`;

export const loadingNotes = loading("Загружаем заметки…");

/**
 * `data-topic` is both the key by which `patchList` matches the tabs and the id that the action
 * turns to. The page looks for the class `active` to scroll the shown tab into sight. `String`
 * writes "false" out, which `aria-pressed` needs to mark a toggle that isn't pressed.
 */
export const topicTab = ({ id, title }: Notebook, isShown: boolean): Markup =>
  html`<button type="button" data-note-action="topic" data-topic="${id}" aria-pressed="${String(isShown)}"${isShown && html` class="active"`}><span class="glyph">▤ </span>${title}</button>`;

/**
 * The target state is also the name of the action, so each state used here needs an entry of the
 * same name in the table of actions: `act` silently ignores a name it doesn't find.
 */
const move = (state: NoteState, icon: string, title: string, about: Markup): Markup =>
  html`<button class="icon-only" data-icon="${icon}" data-note-action="${state}" type="button" ${about} title="${title}">${title}</button>`;

/**
 * Both forms send the same action. `toggleFavorite` flips the `pinned` of the note in the list,
 * not what the button says.
 */
const favorite = (pinned: boolean, about: Markup): Markup =>
  pinned
    ? html`<button class="icon-only" data-icon="star-on" data-note-action="favorite" type="button" ${about} title="Убрать из избранного">Убрать из избранного</button>`
    : html`<button class="icon-only" data-icon="star" data-note-action="favorite" type="button" ${about} title="В избранное"><span class="glyph">☆ </span>В избранное</button>`;

/**
 * A note in the trash can only be restored, which sends the same "active" as taking one out of the
 * archive.
 */
const actions = (view: NoteState, pinned: boolean, about: Markup): Markup =>
  view === "trash"
    ? html`<button class="secondary" data-note-action="active" type="button" ${about}>Восстановить</button>`
    : html`${favorite(pinned, about)}<button class="open-note" data-note-action="edit" type="button" ${about}>Изменить</button>${
        view === "active" ? move("archive", "archive", "В архив", about) : move("active", "refresh", "В заметки", about)
      }${move("trash", "trash", "В корзину", about)}`;

/**
 * `view` is the list being shown, as a note carries no state of its own. `now` is in ms, like
 * `due_at`.
 */
export function noteCard(note: Note, view: NoteState, now: number): Markup {
  // `due` is compared with null below, so a time of 0 would still be shown. The moment itself
  // counts as reached: with `due` 5000 the label is missing at `now` 4999 and there at 5000.
  const { id, body, pinned, due_at: due, source, updated } = note;
  // a photo alone is told by its day
  const about = html`aria-describedby="note-${id} noted-${id}"`;
  // The buttons find their note through `data-note` on the article, so they must stay inside it.
  return html`<article class="card note" data-note="${id}">${mediaHtml(note, `/api/chat-file?${new URLSearchParams({ note: id })}`)}
    ${pinned && html`<p class="unseen">☆ Избранное</p>`}
    ${body && html`<p id="note-${id}" class="message-text" dir="auto">${body}</p>`}
    ${due !== null && html`<p class="due" data-icon="calendar"><span class="glyph">▦ </span>${date(due)}${due <= now && " · Срок наступил"}</p>`}
    <small id="noted-${id}">${source && `${source} · `}${date(updated)}</small>${actions(view, pinned, about)}</article>`;
}

/**
 * The `Record` type makes the compiler ask for a text as soon as a status is added.
 */
const states: Record<NoteOperation["status"], string> = {
  pending: "Ожидает отправки",
  sent: "Доставлено — ожидает сохранения серверной копии на устройстве",
  conflict: "Конфликт версий — текст сохранён для проверки",
  rejected: "Сервер отклонил изменение — текст сохранён",
  "resolved-copy": "Конфликт сохранён отдельной копией",
};

/** The heading above the unsent changes. */
export const unsentHead = html`<h2>Ожидающие изменения</h2><button class="text-button" data-note-action="send" type="button">Повторить отправку</button><div></div>`;

/**
 * Only a conflict and a rejection offer a button; the other statuses just show their text. The
 * prefix `change-` keeps the id apart from the `note-` ids of the cards in the list below.
 */
export const unsentCard = ({ operation, status, body: { body, media } }: NoteOperation): Markup =>
  html`<article class="card" data-operation="${operation}"><p class="state" data-state="${status === "sent" ? "saved" : status}">${states[status]}</p>
    ${body && html`<p id="change-${operation}" class="message-text" dir="auto">${body}</p>`}
    ${media && html`<p>Вложение связано с исходной заметкой</p>`}
    ${status === "conflict" && html`<button class="secondary" data-note-action="copy" type="button" aria-describedby="change-${operation}">Сохранить отдельной заметкой</button>`}
    ${status === "rejected" && html`<button class="secondary" data-note-action="dismiss" type="button" aria-describedby="change-${operation}">Убрать</button>`}</article>`;
