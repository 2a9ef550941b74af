/*
 * Turns one row of a conversation into the markup of its bubble, from the sender's name and quote
 * down to a footer with marks, time and receipt. The context tells whose messages count as own and
 * which address media links are built from, and its two callbacks draw what belongs to messages
 * still waiting on this device.
 */
import { date } from "../kit/formats";
import { html, type Markup } from "../kit/html";
import type { ChatAddress } from "../store/chat-address";
import { messageReceiptHtml } from "./demo-message-receipt";
import { mediaHtml, mediaUrl } from "./message-media";
import { replyQuoteHtml } from "./message-reply-view";
import { messageTextHtml } from "./message-text";
import type { ThreadRow } from "./thread-rows";

export interface ArticleContext {
  owner: string;
  address: ChatAddress;
  /** State and buttons of a message that waits on this device. */
  queuedControls: (row: ThreadRow) => Markup;
  /** Its attachment, played from this device. */
  queuedMedia: (row: ThreadRow) => Markup;
}

/**
 * Screen readers say the label instead of the glyph.
 */
const mark = (glyph: string, name: string): Markup =>
  html`<span class="message-mark" role="img" aria-label="${name}">${glyph} </span>`;

/** One bubble. Other parts of the conversation find it by its `data-message-id`. */
export function messageArticle(
  row: ThreadRow,
  { owner, address, queuedControls, queuedMedia }: ArticleContext,
): Markup {
  const isMine = row.sender === owner;
  const kind = `bubble${isMine ? " mine" : ""}${row.deleted ? " deleted" : ""}`;
  // An attachment with a local address is played from this device, even if the row has `media`
  // too.
  const media = row.localUrl ? queuedMedia(row) : row.media && mediaHtml(row, mediaUrl(row, address));
  // A deleted row shows this notice even if its record still carries a body. A row with neither
  // body nor deletion, such as a bare attachment, gets no text element below.
  const text = row.deleted ? "Сообщение удалено" : messageTextHtml(row.body);
  return html`<article class="${kind}" data-message-id="${row.id}">${
    address.scope === "group" && !isMine && html`<span class="sender-name" dir="auto">${row.name}</span>`
  }${replyQuoteHtml(row)}${
    row.forwarded ? html`<span class="forward-label"><span class="glyph">↪ </span>Переслано</span>` : ""
  }${media}${
    (row.body || row.deleted) && html`<span class="message-text" dir="auto">${text}</span>`
  }<footer>${row.favorite ? mark("★", "Избранное") : ""}${row.pinned ? mark("⚑", "Закреплено") : ""}${
    row.edited ? "изменено · " : ""
  }${date(row.created)} ${messageReceiptHtml(row, owner)} ${row.queued && queuedControls(row)}</footer></article>`;
}
