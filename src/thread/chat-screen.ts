/*
 * Builds the markup of one conversation from its row in the chat list, from the head down to the
 * sync line. It draws a starting state only: ids and data attributes let other code find the
 * elements, and the buttons for older and newer messages begin hidden. The header decides from
 * scope and peer what the top offers, and the screen puts it above the search, the history and the
 * send form.
 */
import { displayChatName } from "../chats/display-name";
import { initials } from "../kit/formats";
import { html, type Markup } from "../kit/html";
import type { InboxRow } from "../model/chat-records";
import { longestMessage } from "../model/longest-texts";

/** The screen of one conversation, drawn into the right pane of the messenger. */

function header(row: InboxRow, owner: string): Markup {
  const isGroup = row.scope === "group";
  // The classes add up: a channel whose scope is group gets avatar, group-avatar and
  // channel-avatar.
  const kind = `avatar${isGroup ? " group-avatar" : ""}${row.format === "Канал" ? " channel-avatar" : ""}`;
  // This one value switches everything personal in the head: the photo button, the contact
  // attributes, the link to the profile and both calls. A group has none of them, even if its row
  // should carry a peer.
  const peer = isGroup ? undefined : row.peer;
  const photo = peer
    ? html`<button class="${kind}" type="button" data-peer-avatar="${peer}" title="Открыть фотографию собеседника"><span aria-hidden="true">${initials(displayChatName(row))}</span></button>`
    : html`<span class="${kind}" aria-hidden="true">${initials(displayChatName(row))}</span>`;
  // Goes on the heading and on the visible name alike, so code that looks for these attributes
  // finds both places where the name stands.
  const contact = peer ? html` data-device-contact-name="${peer}" data-device-contact-owner="${owner}"` : "";
  const name = html`<strong dir="auto"${contact}>${displayChatName(row)}</strong>`;
  // The heading isn't in the tab order, but tabindex -1 lets a script move the focus to it.
  return html`<h1 class="unseen" tabindex="-1"${contact}>${displayChatName(row)}</h1><header class="chat-head">
    <button id="chatBack" class="mobile-back" type="button" aria-label="Назад к чатам">‹</button>
    ${photo}
    <div class="chat-title">${
      peer
        ? html`<button type="button" data-public-profile="${peer}"><span class="unseen">Открыть публичный профиль собеседника </span>${name}</button>`
        : name
    }<small dir="auto">${isGroup ? row.format : row.context || row.city}</small></div>
    ${
      peer &&
      html`<button type="button" data-audio-call="${peer}" data-call-name="${displayChatName(row)}" aria-label="Аудиозвонок"></button>
    <button type="button" data-video-call="${peer}" data-call-name="${displayChatName(row)}" aria-label="Видеозвонок"></button>`
    }
    <button id="chatSettings" type="button" aria-label="Настройки переписки">•••</button>
  </header>`;
}

/**
 * The text begins on a new line after the textarea tag because an HTML parser drops one line break
 * there. A draft that itself starts with an empty line would else lose it. The form carries owner,
 * scope and target, which together name the conversation a draft belongs to. The strip for an
 * unfinished publication is drawn for the owner of a channel and nobody else.
 */
export const chatScreen = (row: InboxRow, owner: string, text: string): Markup => html`${header(row, owner)}
  <div class="thread-tools"><input id="threadSearch" maxlength="200" placeholder="Поиск в переписке" aria-label="Поиск в переписке" autocomplete="off"><button id="starFilter" type="button" aria-label="Избранные сообщения" aria-pressed="false">☆</button></div>
  <div id="pinnedMessages" class="pinned-strip"></div><div id="ttlBanner" class="ttl-banner"></div>
  <div class="history-tools"><button id="loadOlder" type="button" hidden>Предыдущие сообщения</button><button id="loadNewer" type="button" hidden>Следующие сообщения</button><button id="latestMessages" type="button" hidden>К новым сообщениям</button></div>
  <div id="messages" class="messages${row.format === "Канал" ? " posts" : ""}" role="log" aria-label="Сообщения"></div>
  <div id="legacyPendingNotice"></div>
  <div class="draft-versions-strip" hidden><button id="draftVersions" type="button" data-offline-local="true">Версии черновика</button></div>
  ${
    row.format === "Канал" &&
    row.owner === owner &&
    html`<div id="unfinishedPublication" hidden><span>Публикация не завершена</span><button type="button" data-channel-publisher="${row.id}">Продолжить</button></div>`
  }
  <div id="attachmentPreview"></div><div id="replyComposer" role="status"></div>
  <form id="sendForm" class="message-form" data-draft data-owner="${owner}" data-scope="${row.scope}" data-target="${row.id}">
    <button id="chatEmoji" type="button" aria-label="Эмодзи и стикеры" aria-expanded="false">☺</button><button id="attachFile" type="button" data-attach aria-label="Прикрепить файл">📎</button><button id="cameraCapture" type="button" aria-label="Сфотографировать">📷</button>
    <input id="chatCamera" type="file" accept="image/*" capture="environment" hidden><input id="chatUpload" type="file" hidden>
    <textarea id="messageInput" name="body" rows="1" maxlength="${longestMessage}" autocomplete="off" dir="auto" placeholder="Сообщение" aria-label="Текст сообщения">
${text}</textarea>
    <button id="recordVoice" type="button" aria-label="Записать голосовое сообщение" aria-pressed="false" data-offline-local="true">🎙</button><button type="submit" aria-label="Отправить сообщение" data-offline-local="true">➤</button>
  </form>
  <div id="voiceStatus" role="status"></div>
  <div class="sync-line"><div id="syncStatus" class="sync-status">Подключение…</div></div>`;
