/*
 * Shows starred messages in a dialog while the history is still being searched. The inbox rows,
 * narrowed to one conversation if one is given, go to `collectStarredHistory`, whose progress
 * replaces `items` and redraws the list. Typing filters the same `items` without a new search. The
 * flag `isRunning` ties it together: it decides who writes the status line, whether an empty list
 * gets an explanation, and whether the search still counts as current. The search ends through
 * `finishSearch`, whether it is complete, stopped or failed, unless the dialog or the owner has
 * gone.
 */
import type { App } from "../app/app";
import { openPreparedHistories } from "../chats/prepared-histories";
import { unheard } from "../kit/faults";
import { shortDateTime } from "../kit/formats";
import { fill, html, type Markup } from "../kit/html";
import { patchList } from "../kit/keyed-list";
import { isAbort, messageOf } from "../kit/records";
import { createTextSearch, foldText } from "../kit/search-text";
import { starredName } from "../model/attachment-names";
import { type InboxRow, isInboxRow } from "../model/chat-records";
import { collectStarredHistory, type StarredMessage } from "./starred-history";

/**
 * Empty for a message without an attachment, which leaves the small label out of the card and adds
 * nothing to the searched text.
 */
const kindOf = (item: StarredMessage): string => (item.media ? starredName(item) : "");

/** Who has written to whom. */
function heading({ sender, name, chatName, chatScope }: StarredMessage, owner: string): string {
  const isMine = sender === owner;
  // False outside groups, so the line below falls back to the two people. A nameless sender gives
  // "Собеседник → Группа" in a nameless group and "Собеседник → Вы" in a private chat.
  const group = chatScope === "group" && (chatName || "Группа");
  return `${isMine ? "Вы" : name || "Собеседник"} → ${group || (isMine ? chatName || "Собеседник" : "Вы")}`;
}

/** The button closes the dialog, opens the conversation and goes to the message. */
const card = (item: StarredMessage, owner: string): Markup => {
  const { id, body, created, chatId } = item;
  const kind = kindOf(item);
  // `data-starred` must stay the same pair of conversation and message that `drawItems` uses as
  // its key. The description names the text's id even if there is no text; browsers pass over an
  // id that isn't there.
  return html`<article class="post" data-starred="${chatId}/${id}"><h3 id="starred-${id}" dir="auto">${heading(item, owner)}</h3><time>${
    Number.isFinite(created) ? shortDateTime(created) : "Дата неизвестна"
  }</time>${kind && html`<small>${kind}</small>`}${body && html`<p id="words-${id}" dir="auto">${body}</p>`}<button class="icon-only" data-icon="next" type="button" data-close data-chat="${chatId}" data-history-jump="${id}" aria-describedby="starred-${id} words-${id}">К исходному сообщению</button></article>`;
};

/**
 * Line breaks keep the end of one field from running into the start of the next. A missing name
 * joins as an empty string.
 */
const searchedText = (item: StarredMessage): string =>
  foldText([item.body, item.chatName, item.name, kindOf(item)].join("\n"));

/** The starred messages of one conversation, or of all: they stand in the dialog as they are found. */
export async function allStarred(app: App, chat?: InboxRow): Promise<void> {
  // Kept for the whole search: the requests are made for this owner, and a change of account makes
  // the search no longer current.
  const owner = app.getOwner();
  if (!owner) return;
  const dialog = app.modal(
    "Избранные сообщения",
    html`<div class="starred">
      <div class="inbox-search"><input placeholder="Поиск в избранных" aria-label="Поиск в избранных сообщениях" autocomplete="off"></div>
      <p class="count" role="status">Проверяем историю сообщений…</p>
      <button class="secondary" type="button">Остановить поиск</button>
      <div></div>
    </div>`,
  );
  // Looks only at direct children of the box, so the buttons inside the cards are never taken for
  // the stop button.
  const part = <Kind extends HTMLElement>(selector: string) => dialog.querySelector(`.starred > ${selector}`) as Kind;
  const [status, stop, list] = [part("[role=status]"), part("button"), part("div:last-child")];
  const field = part<HTMLInputElement>(".inbox-search > input");
  let items: StarredMessage[] = [];
  let isRunning = true;
  // Turns false when the search is finished or stopped, the dialog is closed or the account
  // changes. The collector gets this function too.
  const isCurrent = () => isRunning && dialog.open && status.isConnected && app.getOwner() === owner;

  /** Draws the messages that match the search text. Answers how many there are. */
  const drawItems = (): number => {
    const isFound = createTextSearch(field.value);
    const shown = items.filter((item) => isFound(searchedText(item)));
    if (shown.length === 0) {
      const none = field.value.trim()
        ? "По запросу ничего не найдено."
        : "Избранных сообщений в доступной истории нет.";
      // While the search runs, an empty list stays blank, because matches may still come.
      // Afterwards the text depends on whether a search text filtered them out or there were none.
      fill(list, isRunning ? html`` : html`<p class="hint">${none}</p>`);
    } else
      patchList(
        list,
        shown,
        "data-starred",
        ({ chatId, id }) => `${chatId}/${id}`,
        (item) => card(item, owner),
        (one, other) => one === other,
      );
    return shown.length;
  };

  function finishSearch(text?: string): void {
    // Must precede `drawItems`, which explains an empty list only when the search is over.
    isRunning = false;
    stop.remove();
    const shown = drawItems();
    status.textContent = text ?? `Найдено: ${shown} из ${items.length}`;
  }

  field.oninput = () => {
    const shown = drawItems();
    // During the search the status line belongs to the progress report; the count of matches would
    // be overwritten by the next page.
    if (!isRunning) status.textContent = `Найдено: ${shown} из ${items.length}`;
  };
  stop.onclick = () => finishSearch("Поиск остановлен. Сохранённые сообщения не изменены.");

  try {
    // the page's own list may not know yet what was starred a moment ago
    const rows = await app.api("inbox", undefined, owner);
    const isMeant = (row: unknown) => isInboxRow(row) && row.scope === chat?.scope && row.id === chat.id;
    // For one conversation the fresh row is preferred, and the row the caller passed serves if the
    // inbox doesn't list it. Without a conversation the whole answer is passed on.
    const found = await collectStarredHistory({
      inbox: chat && Array.isArray(rows) ? [rows.find(isMeant) ?? chat] : rows,
      readPrepared: await openPreparedHistories(owner).catch(unheard),
      readThread: (path) => app.api(path, undefined, owner, { serverFirst: true }),
      isCurrent,
      onProgress(progress) {
        // Pages without a new find only change the status line, which spares redrawing the list
        // for each page.
        if (progress.items.length !== items.length) {
          items = progress.items;
          drawItems();
        }
        status.textContent = `Проверено страниц: ${progress.pages} · найдено избранных: ${items.length}`;
      },
    });
    // Taken again from the final result, so the closing count doesn't depend on the last progress
    // report.
    items = found.items;
    finishSearch();
  } catch (error) {
    // What was found before the failure stays on show, with a note that the search is incomplete.
    // After a stop the search isn't current, so the text about stopping isn't replaced by an
    // error.
    if (isCurrent() && !isAbort(error)) finishSearch(`История проверена не полностью. ${messageOf(error)}`);
  }
}
