import { elementOf, html } from "../kit/html";
import type { InboxRow } from "../model/chat-records";

/** In a channel only its owner writes. */
export const isReadOnly = (row: Pick<InboxRow, "format" | "owner">, owner: string): boolean =>
  row.format === "Канал" && row.owner !== owner;

const composer = ["#sendForm", "#attachmentPreview", "#replyComposer", ".draft-versions-strip"];

/**
 * Hides the composer from readers of a channel, and returns whether it did. A draft from the time when the channel was
 * the user's own stays on the device.
 */
export function applyChannelComposePolicy({ root, chat, owner }: { root: Element; chat: InboxRow; owner: string }) {
  if (!isReadOnly(chat, owner)) return false;
  // important, because other parts of the conversation set their display as well
  for (const part of root.querySelectorAll<HTMLElement>(composer.join()))
    part.style.setProperty("display", "none", "important");
  const form = root.querySelector<HTMLFormElement>("#sendForm");
  for (const field of form?.querySelectorAll<HTMLInputElement>("input, textarea, button") ?? []) field.disabled = true;
  form?.before(
    elementOf(
      html`<p class="read-only" role="status">Публикации добавляет владелец канала. Доступные действия — под постами.</p>`,
    ),
  );
  return true;
}
