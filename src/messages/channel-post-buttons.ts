/*
 * Builds the row of action buttons for a channel post from the actions that the message carries.
 * Each button holds the message id and an action key in its attributes, and no handler is attached
 * here.
 */
import { html, type Markup } from "../kit/html";
import type { PostCounts } from "../model/chat-records";
import type { ThreadRow } from "./shown-message";

const glyph = (text: string): Markup => html`<span class="glyph">${text}</span>`;

/**
 * Zero is a valid count and is shown as " · 0"; a missing, negative or fractional one leaves the
 * label alone.
 */
const counted = (label: Markup | string, count?: number): Markup =>
  html`${label}${count !== undefined && Number.isInteger(count) && count >= 0 && html`${glyph(" · ")}<b>${count}</b>`}`;

/**
 * The buttons under a post of a channel. The page handles their presses by these attributes, wherever a post is shown.
 */
export function channelPostButtonsHtml(message: ThreadRow): Markup | null {
  const { id, channelPostActions: post } = message;
  if (!post || message.deleted || message.queued || message.parent) return null;
  const counts: Partial<PostCounts> = post.counts ?? {};
  // The key ends up in `data-channel-action`, so renaming one breaks whoever handles the press.
  // `isOn` is tested only for truth, which is why a poll id can serve as the switch.
  const buttons: [key: string, isOn: unknown, label: Markup | string][] = [
    ["comments", post.comments, counted(html`${glyph("💬 ")}Комментировать`, counts.comments)],
    ["discuss", post.discuss, counted("Обсудить", counts.discussion)],
    ["question", post.question, counted("Задать вопрос", counts.questions)],
    ["poll", post.pollId, "Опрос"],
    ["direct", post.direct, html`${glyph("✉ ")}Написать в директ`],
    ["configure", post.canConfigure, "Настроить кнопки"],
  ];
  const shown = buttons.filter(([, isOn]) => isOn);
  // Returning null avoids an empty group that a screen reader would still announce.
  if (shown.length === 0) return null;
  return html`<div class="channel-post-actions" role="group" aria-label="Действия публикации">${shown.map(
    ([key, , label]) =>
      html`<button type="button" data-channel-publication="${id}" data-channel-action="${key}" aria-describedby="text-${id}">${label}</button>`,
  )}</div>`;
}
