/*
 * Chooses the receipt for a message of the current owner: totals for a group if the message
 * carries them, otherwise ticks for its single state. Null means that no receipt is drawn.
 */
import { html, type Markup } from "../kit/html";
import type { ThreadRow } from "./shown-message";

/** The ticks under the user's own message: sent, delivered or read. */

const tick = (label: string, text: string, { title = label, isRead = false } = {}): Markup =>
  html`<span class="message-receipt${isRead && " read"}" role="img" aria-label="${label}" title="${title}">${text}</span>`;

const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) >= 0;

function groupReceipt({ delivered, read }: { delivered: number; read: number }): Markup {
  // Counts that contradict each other aren't shown: with 2 delivered and 3 read, the user sees
  // just the tick of the server.
  if (!isCount(delivered) || !isCount(read) || read > delivered)
    return tick("Принято сервером", "✓", { title: "Подтверждения участников ещё не проверены" });
  return html`<span class="message-receipt group-receipts" role="status" aria-live="off" aria-label="Доставлено участникам: ${delivered}; прочитали: ${read}" title="Подтверждения участников; это не означает, что прочитали все">✓ · Доставлено: ${delivered} · Прочитали: ${read}</span>`;
}

export function messageReceiptHtml(message: ThreadRow, owner: string | null): Markup | null {
  if (!owner || message.sender !== owner || message.deleted || message.queued) return null;
  // Group counts take precedence, so `receipt` is ignored when both are present.
  if (message.groupReceipts) return groupReceipt(message.groupReceipts);
  switch (message.receipt) {
    case "read":
      return tick("Прочитано", "✓✓", { isRead: true });
    case "delivered":
      return tick("Доставлено в приложение получателя", "✓✓");
    case "sent":
    // A message without a state is treated as sent, whereas an unknown state falls to the default
    // and draws nothing.
    case undefined:
      return tick("Принято сервером", "✓");
    default:
      return null;
  }
}
