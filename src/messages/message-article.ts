import { date } from "../kit/formats";
import { html, type Markup } from "../kit/html";
import { messageTextHtml } from "../kit/message-text";
import { mediaHtml, mediaUrl } from "../media/message-media";
import type { ChatAddress } from "../model/chat-address";
import { memberName } from "../model/person";
import { channelPostButtonsHtml } from "./channel-post-buttons";
import { messageReceiptHtml } from "./demo-message-receipt";
import { reactionBarHtml } from "./message-reactions";
import { replyQuoteHtml } from "./message-reply-view";
import type { ThreadRow } from "./shown-message";

export interface ArticleContext {
  owner: string;
  address: ChatAddress;
  /** Local addresses of files that were sent from this page, by message. */
  files: ReadonlyMap<string, string>;
  /** Draws the state and the buttons of a message that waits on this device. */
  queuedControls: (row: ThreadRow) => Markup;
  /** Draws the attachment of a waiting message from its local file. */
  queuedMedia: (row: ThreadRow) => Markup | null;
}

/** Many buttons of this name follow each other: each is described by the words of its message, or by its time. */
const menuButton = (id: string): Markup =>
  html`<button type="button" data-message-menu="${id}" aria-label="Действия с сообщением" aria-describedby="text-${id}">⌄</button>`;

const mark = (glyph: string, name: string): Markup =>
  html`<span class="message-mark" role="img" aria-label="${name}">${glyph} </span>`;

export interface Bubble {
  row: ThreadRow;
  /** Whether the bubble above is from the same person. */
  goesOn: boolean;
  /** Whether this is a search result: a press then leads to its place in the conversation. */
  isFound: boolean;
  /** Whether messages are being selected: each bubble then has a checkbox. */
  isPicking: boolean;
}

const wayToPlace = (id: string): Markup =>
  html`<button type="button" class="to-place" data-history-jump="${id}" aria-label="К сообщению" aria-describedby="text-${id}"></button>`;

const pickBox = (id: string): Markup =>
  html`<label><input type="checkbox" data-select-message="${id}" aria-label="Выбрать сообщение" aria-describedby="text-${id}"><span>Выбрать</span></label>`;

/** Draws a bubble. Other parts of the conversation find it by its `data-message-id`. */
export function messageArticle(
  { row, goesOn, isFound, isPicking }: Bubble,
  { owner, address, files, queuedControls, queuedMedia }: ArticleContext,
): Markup {
  const isMine = row.sender === owner;
  const isNamed = address.scope === "group" && !isMine;
  // classes instead of sibling selectors, with which the browser checks all rows whenever one is removed
  const place = isNamed ? " named" : goesOn ? " joined" : "";
  const kind = `bubble${isMine ? " mine" : ""}${row.deleted ? " deleted" : ""}${place}`;
  const media = row.localUrl
    ? queuedMedia(row)
    : row.media && mediaHtml(row, mediaUrl(row, address), files.get(row.id));
  const text = row.deleted ? "Сообщение удалено" : messageTextHtml(row.body);
  const name = memberName(row.name);
  // by ear, the side and the colour of a bubble don't tell whose it is
  const speaker = isNamed
    ? html`<span class="sender-name" dir="auto">${name}</span>`
    : html`<span class="unseen">${isMine ? "Вы" : name}: </span>`;
  const hasText = row.body || row.deleted;
  const time = date(row.created);
  const own = row.queued ? null : isPicking ? pickBox(row.id) : isFound && wayToPlace(row.id);
  return html`<article class="${kind}" data-message-id="${row.id}">${own}${speaker}${replyQuoteHtml(row)}${
    row.forwarded ? html`<span class="forward-label"><span class="glyph">↪ </span>Переслано</span>` : ""
  }${media}${
    hasText ? html`<span id="text-${row.id}" class="message-text" dir="auto">${text}</span>` : ""
  }${reactionBarHtml(row)}${channelPostButtonsHtml(row)}<footer aria-live="off">${row.favorite ? mark("★", "Избранное") : ""}${row.pinned ? mark("⚑", "Закреплено") : ""}${
    row.edited ? "изменено · " : ""
  }${hasText ? time : html`<span id="text-${row.id}">${time}</span>`} ${messageReceiptHtml(row, owner)} ${row.queued ? queuedControls(row) : menuButton(row.id)}</footer></article>`;
}
