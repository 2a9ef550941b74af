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
import { callsOnPage } from "./calls-on-page";
import { captureChatViewport, restoreChatViewport } from "./chat-viewport";
import { historyOf, isCollecting, isSearch } from "./shown-history";
import type { CardsFollowing } from "./thread-cards";
import { withChanges } from "./thread-changes";
import { threadSearchMatch } from "./thread-date-search";
import { threadRows } from "./thread-rows";

export interface ThreadDrawingOptions extends Pick<ArticleContext, "queuedControls" | "queuedMedia"> {
  app: App;
  cards: Pick<CardsFollowing, "drawn">;
  /** Draws what shows a part of the history elsewhere. */
  drawReply: (thread: OpenThread) => void;
  /** Makes these the messages that the page knows of the conversation. */
  publish: (messages: ChatMessage[]) => void;
  /** What was missed of the calls; comes behind the chat list. */
  getMissedCalls?: () => Pick<MissedCalls, "inConversation"> | undefined;
  /** Comes with the first message that is picked. */
  getSelection: () => SelectionMode | undefined;
}

export interface DrawOptions {
  /** What the history gives now. */
  loaded?: ChatMessage[];
  /** Rows in view stay where they are. False: the caller puts the view somewhere itself. */
  keepPlace?: boolean;
}

const isCard = (row: ThreadRow | MissedCallCard): row is MissedCallCard => "kind" in row;

/** Draws the history of the open conversation from what is known of it. */
export function createThreadDrawing({
  app: { state },
  publish,
  drawReply,
  cards,
  getMissedCalls,
  getSelection,
  queuedControls,
  queuedMedia,
}: ThreadDrawingOptions) {
  const pinnedButton = ({ id, body }: ChatMessage): Markup =>
    html`<button type="button" data-message-menu="${id}" dir="auto"><span class="glyph">⚑ </span>${cutText(body, 90) || unnamedAttachment}</button>`;

  return (thread: OpenThread, { loaded, keepPlace = true }: DrawOptions = {}): void => {
    // another conversation may stand in the same place by now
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
    // a screen reader tells what is added to the page, not a whole page that takes its place, nor a box in each row
    const latest = list.lastElementChild?.getAttribute("data-message-id");
    list.ariaLive = !isPicking && rows.some(({ id }) => id === latest) ? "polite" : "off";

    let changed = patchList(
      list,
      bubbles,
      "data-message-id",
      ({ row }) => row.id,
      (bubble) => ("goesOn" in bubble ? messageArticle(bubble, context) : missedCallCardHtml(bubble.row)),
      // a message that did not change comes as the same record
      (drawn, bubble) =>
        "goesOn" in drawn &&
        "goesOn" in bubble &&
        drawn.row === bubble.row &&
        drawn.goesOn === bubble.goesOn &&
        drawn.isFound === bubble.isFound &&
        drawn.isPicking === bubble.isPicking,
    );
    if (rows.length === 0) {
      const none = starredOnly ? "Избранных сообщений в доступной истории нет." : "Сообщений пока нет";
      const nothing = search ? "Совпадений нет. Поиск учитывает регистр букв." : none;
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
    // it takes room from the history, or gives it back
    selection?.drawSelectionToolbar(thread);
    if (changed) restoreChatViewport(list, place);
    cards.drawn(thread);
    drawReply(thread);
  };
}

export type DrawThread = ReturnType<typeof createThreadDrawing>;
