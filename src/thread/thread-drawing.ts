import type { App } from "../app/app";
import type { MissedCalls } from "../calls/missed-calls";
import type { OpenThread } from "../chats/open-thread";
import { cutText } from "../kit/cut-text";
import { fill, html, type Markup } from "../kit/html";
import { patchList } from "../kit/keyed-list";
import { keepSame } from "../kit/same-data";
import { type ArticleContext, type Bubble, messageArticle } from "../messages/message-article";
import { type MissedCallCard, mergeMissedCallCards, missedCallCardHtml } from "../messages/missed-call-card";
import type { SelectionMode } from "../messages/selection-mode";
import type { ThreadRow } from "../messages/shown-message";
import { unnamedAttachment } from "../model/attachment-names";
import type { ChatMessage } from "../model/chat-records";
import { queuedMediaHtml, queuedMessageControls } from "../outbox/queued-message-markup";
import { captureChatViewport, restoreChatViewport } from "./chat-viewport";
import { historyOf, isCollecting, isSearch } from "./shown-history";
import type { CardsFollowing } from "./thread-cards";
import { withChanges } from "./thread-changes";
import { threadSearchMatch } from "./thread-date-search";
import { callsOnPage, threadRows } from "./thread-rows";

export interface ThreadDrawingOptions extends Partial<Pick<ArticleContext, "queuedControls" | "queuedMedia">> {
  /** How far the upload of a message with a large file is. */
  uploadLabel?: (id: string) => string | null;
  app: App;
  cards: Pick<CardsFollowing, "drawn">;
  /** Draws the message that is being answered, above the composer. */
  drawReply: (thread: OpenThread) => void;
  /** Sets the messages that the whole page can read. */
  publish: (messages: ChatMessage[]) => void;
  /** The missed calls. Their code is loaded after the chat list. */
  getMissedCalls?: () => Pick<MissedCalls, "inConversation"> | undefined;
  /** The code for selecting messages, loaded when the first one is selected. */
  getSelection: () => SelectionMode | undefined;
}

export interface DrawOptions {
  /** Newly loaded messages, which replace the ones before. */
  loaded?: ChatMessage[];
  /** Whether the rows in view stay in place; false if the caller scrolls itself. */
  keepPlace?: boolean;
}

const isCard = (row: ThreadRow | MissedCallCard): row is MissedCallCard => "kind" in row;

/** Draws the messages of the open conversation. */
export function createThreadDrawing({
  app: { state },
  publish,
  drawReply,
  cards,
  getMissedCalls,
  getSelection,
  uploadLabel = () => null,
  queuedControls = (row) => queuedMessageControls(row, uploadLabel(row.id)),
  queuedMedia = queuedMediaHtml,
}: ThreadDrawingOptions) {
  const pinnedButton = ({ id, body }: ChatMessage): Markup =>
    html`<button type="button" data-message-menu="${id}" dir="auto"><span class="glyph">⚑ </span>${cutText(body, 90) || unnamedAttachment}</button>`;

  return (thread: OpenThread, { loaded, keepPlace = true }: DrawOptions = {}): void => {
    // another conversation may be in the same element by now
    if (!thread.isOpen()) return;
    const { owner, address } = thread;
    const history = historyOf(thread);
    const { search, starredOnly } = history.wish;
    if (loaded) history.loaded = loaded;
    publish(keepSame(state.messages, withChanges(history.loaded, history.changes)));
    const { messages } = state;
    const list = thread.part("messages");
    const missed = callsOnPage(history, getMissedCalls?.()?.inConversation(thread.peer) ?? []);
    const rows = mergeMissedCallCards(threadRows(history, messages, owner), missed, thread.peer).filter(
      (row) => !isCard(row) || !search || threadSearchMatch(row, search),
    );
    const place = keepPlace ? captureChatViewport(list, 1) : null;
    const selection = getSelection();
    const isPicking = selection?.follow(thread) ?? false;
    const isFound = isSearch(history.wish);
    const bubbles = rows.map((row, at): Bubble | { row: MissedCallCard } => {
      if (isCard(row)) return { row };
      const above = rows[at - 1];
      return { row, goesOn: above !== undefined && !isCard(above) && above.sender === row.sender, isFound, isPicking };
    });
    const context = { owner, address, files: history.files, queuedControls, queuedMedia };
    // Screen readers announce new messages, also the very first, but not a new page, what a search adds to each, or the
    // checkboxes of a selection. On a slow line one writes before the history is there: only the own message is news.
    const shown = [...list.children].map((row) => row.getAttribute("data-message-id"));
    const goesOn = shown.includes(rows[0]?.id ?? "") && rows.some(({ id }) => id === shown.at(-1));
    const isFirst = rows.length === 1 && list.lastElementChild?.matches(".empty") === true;
    const isWritten = rows.length > 0 && rows.every(({ id }) => history.leaving.some((row) => row.id === id));
    list.ariaLive = !isPicking && !isFound && (goesOn || isFirst || isWritten) ? "polite" : "off";

    let changed = patchList(
      list,
      bubbles,
      "data-message-id",
      ({ row }) => row.id,
      (bubble) => ("goesOn" in bubble ? messageArticle(bubble, context) : missedCallCardHtml(bubble.row)),
      // unchanged messages keep their record, so comparing references is enough
      (drawn, bubble) =>
        "goesOn" in drawn &&
        "goesOn" in bubble &&
        drawn.row === bubble.row &&
        drawn.goesOn === bubble.goesOn &&
        drawn.isFound === bubble.isFound &&
        drawn.isPicking === bubble.isPicking,
    );
    if (rows.length === 0) {
      const plain = history.refusal || "Сообщений пока нет";
      const none = starredOnly ? "Избранных сообщений в доступной истории нет." : plain;
      const nothing = search ? "Совпадений нет." : none;
      const text = isCollecting(history.plain) ? "Поиск продолжается…" : nothing;
      if (list.textContent !== text) fill(list, html`<div class="empty">${text}</div>`);
      changed = false;
    }
    patchList(
      thread.part("pinnedMessages"),
      messages.filter((message) => message.pinned && !message.deleted),
      "data-message-menu",
      (message) => message.id,
      pinnedButton,
    );
    // before the place is restored, because the toolbar changes the height of the history
    selection?.drawSelectionToolbar(thread);
    if (changed) restoreChatViewport(list, place);
    cards.drawn(thread);
    drawReply(thread);
  };
}

export type DrawThread = ReturnType<typeof createThreadDrawing>;
