/*
 * Builds the markup of the messenger's start screen from the profile and from whether people can
 * be searched for. `inboxScreen` puts the list with its tools, filters and footer beside
 * `emptyPane`, while `emptyList` is a separate piece for a list without conversations. The
 * functions keep no state and touch no document: the areas for invitations, waiting chats, rows
 * and search results start empty, and other code finds them by id.
 */
import type { OwnProfile } from "../app/app";
import type { InboxFilter } from "../chats/inbox-order";
import { html, type Markup } from "../kit/html";

/** The two panes of the messenger: the list, and what stands beside it until a conversation opens. */

/** "Важное" is no filter: it leads to the notes of that name. */
const filterNames: [InboxFilter | "", string][] = [
  ["all", "Все"],
  ["unread", "Непрочитанные"],
  ["", "Важное"],
  ["group", "Группы"],
  ["channel", "Каналы"],
];

/** The button is there only when the screen for finding people is. */
export const emptyPane = (canFindPeople: boolean): Markup =>
  html`<section class="chat-space" id="chatSpace"><div class="empty"><span class="glyph">◫</span><h2>Ближе друг к другу</h2><p>Личные разговоры, группы и каналы.<br>Всё важное — в одном месте.</p>${
    canFindPeople && html`<button class="primary" type="button" data-route="people">Начать разговор</button>`
  }</div></section>`;

/** A phone shows no second pane, so the first conversation begins here. */
export const emptyList = (canBegin: boolean): Markup =>
  html`<div class="empty"><p>Здесь пока нет переписок.</p>${
    canBegin && html`<button class="primary" type="button" data-route="people">Начать разговор</button>`
  }</div>`;

/**
 * A profile with a city shows it, one with an empty city says that none is given, and without a
 * profile the line asks to fill it in.
 */
export const inboxFoot = (profile: OwnProfile | null): string =>
  `${profile ? profile.city || "Город не указан" : "Заполните профиль"} · QUILBA объединяет`;

/**
 * The ids and data attributes tie this to other code. `createGroupInvitations` draws into
 * `#invitations`, and the search field works on `#chatSearch`, which starts hidden, and on the
 * buttons with `data-inbox-search`. Of these `demoFindPerson` is hidden while the field is shown,
 * and the other gets its `aria-expanded` updated. Renaming one here without its counterpart makes
 * those functions return early or skip the button.
 */
export const inboxScreen = (profile: OwnProfile | null, canFindPeople: boolean): Markup => html`<div class="messenger">
  <aside class="inbox">
    <div class="chat-offers"></div>
    <header class="inbox-head"><div class="inbox-title"><h1>Чаты</h1><button id="demoFindPerson" type="button" tabindex="-1" data-inbox-search>Найти</button></div><div class="inbox-tools">
      <button id="demoInboxSearchToggle" type="button" data-inbox-search aria-label="Поиск переписки" aria-expanded="false" title="Поиск">⌕</button>
      <button type="button" data-route="notebook" aria-label="Блокнот" title="Блокнот">▤</button>
      <button type="button" data-inbox-filter="archive" aria-label="Архив" title="Архив">▣</button>
      <button type="button" data-starred-list aria-label="Избранное" title="Избранное">☆</button>
      <a href="/contacts.html" aria-label="Все контакты телефона" title="Контакты">＋</a></div></header>
    <div class="inbox-search"><input id="chatSearch" maxlength="200" enterkeyhint="search" autocomplete="off" placeholder="Найти" aria-label="Поиск переписки" hidden></div>
    <div class="chat-filters">${filterNames.map(
      ([filter, name]) =>
        html`<button type="button" ${filter ? html`data-inbox-filter="${filter}"` : html`data-important`}>${name}</button>`,
    )}<a href="/contacts.html" data-my-contacts>Контакты</a></div>
    <div id="invitations"></div>
    <div id="waitingChats"></div>
    <div id="inboxList" class="inbox-list"></div>
    <section id="demoInboxSearchResults" aria-label="Результаты поиска в сообщениях"></section>
    <footer class="inbox-foot">${inboxFoot(profile)}</footer>
  </aside>
  ${emptyPane(canFindPeople)}
</div>`;
