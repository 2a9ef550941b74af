/*
 * Builds the quote above an answer: a button that names the original, a note that it is
 * unavailable, or null when there is nothing to quote. `replyQuoteHtml` decides which, and
 * `quoteOf` supplies the content, with a placeholder when only `replyTo` is known.
 */
import { html, type Markup } from "../kit/html";
import { unnamedAttachment } from "../model/attachment-names";
import type { ChatMessage, MessageReply } from "../model/chat-records";

/** The quote above a message that answers another. A waiting message knows only the id of what it answers. */
type Answering = Pick<ChatMessage, "deleted" | "reply"> & { reply_to?: string | null; replyTo?: string | null };

/**
 * A message with just `reply_to` and no `reply` yields null here, which the caller shows as an
 * unavailable original.
 */
function quoteOf(message: Answering): MessageReply | null {
  if (message.reply) return message.reply;
  if (!message.replyTo) return null;
  return { id: message.replyTo, available: true, name: "Ответ на сообщение", body: "", media: null };
}

export function replyQuoteHtml(message: Answering): Markup | null {
  // One of the two ids is required; a `reply` without them shows no quote.
  if (message.deleted || (!message.replyTo && !message.reply_to)) return null;
  const quote = quoteOf(message);
  if (!quote?.available) return html`<small class="reply-quote-unavailable">Исходное сообщение недоступно</small>`;
  const text = quote.body || (quote.media && unnamedAttachment);
  return html`<button class="reply-quote" type="button" data-reply-jump="${quote.id}"><span class="unseen">Перейти к исходному сообщению: </span><b dir="auto">${quote.name || "Ответ на сообщение"}</b><br><span dir="auto" aria-hidden="true">${text}</span></button>`;
}
