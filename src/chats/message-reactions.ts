/*
 * Builds the markup for reactions to a message: a picker with one button for each entry of the
 * map, and a summary of the counts. Both return null for a deleted or queued message, so the
 * caller has to cope with no markup.
 */
import { html, type Markup } from "../kit/html";
import type { ChatMessage } from "./chat-records";

/** The reactions that there are, and what they are called. */
export const MESSAGE_REACTIONS: ReadonlyMap<string, string> = new Map([
  ["👍", "Нравится"],
  ["❤️", "Сердце"],
  ["😂", "Смешно"],
  ["😮", "Удивление"],
  ["😢", "Грустно"],
  ["🙏", "Спасибо"],
  ["🔥", "Огонь"],
  ["👎", "Не нравится"],
]);

type Reacted = Pick<ChatMessage, "deleted" | "reactions"> & { queued?: boolean };

export function reactionPickerHtml(message: Reacted): Markup | null {
  if (message.deleted || message.queued) return null;
  // The first reaction marked `mine` decides which button is pressed. Without one `own` is
  // undefined, and each button says "false".
  const own = message.reactions?.find(({ mine }) => mine)?.emoji;
  const button = ([emoji, name]: [string, string]): Markup =>
    html`<button type="button" data-reaction="${emoji}" aria-label="${name}" aria-pressed="${String(emoji === own)}">${emoji}</button>`;
  return html`<div class="message-reaction-picker" role="group" aria-label="Реакция на сообщение">${[...MESSAGE_REACTIONS].map(button)}</div>`;
}

/** What all readers think of a message, under its text. */
export function reactionBarHtml(message: Reacted): Markup | null {
  if (!message.reactions?.length || message.deleted || message.queued) return null;
  // An emoji outside the map, or a count such as 0 or 1.5, gets no chip. If nothing is left, null
  // avoids an empty group.
  const known = message.reactions.filter(
    ({ emoji, count }) => MESSAGE_REACTIONS.has(emoji) && Number.isSafeInteger(count) && count > 0,
  );
  if (known.length === 0) return null;
  const chips = known.map(
    ({ emoji, count, mine }) => html`<span${mine ? html` class="mine"` : ""}>${emoji} ${count}</span>`,
  );
  return html`<div class="message-reaction-summary" role="group" aria-label="Реакции">${chips}</div>`;
}
