/*
 * Lets the user pick one conversation as the destination of the selected messages and hands it to
 * `send`. The destinations are computed once, from the chat list at the time of opening, and kept
 * by id so that a pressed button leads back to its row. If the selection has messages whose
 * earlier forwarding is unconfirmed, a checkbox comes first, and a press without it is refused.
 */
import { html, type Markup } from "../kit/html";
import type { App } from "../shell/app";
import type { InboxRow } from "./chat-records";
import { chatAvatar, chatFace } from "./chat-row";
import { displayChatName, isReadOnly } from "./chat-screen";
import { orderInbox } from "./inbox-order";
import type { MessageSelection } from "./message-selection";
import type { OpenThread } from "./open-thread";
import { createThreadDialog } from "./thread-dialog";

export interface ForwardDialogOptions {
  app: App;
  thread: OpenThread;
  selection: MessageSelection;
  send: (to: { destination: string; destinationScope: string }) => Promise<void>;
}

/** As the list has them, the archive last. In a channel of somebody else nobody can write. */
const destinationsOf = (chats: readonly InboxRow[], owner: string): InboxRow[] =>
  [...orderInbox(chats, "all"), ...orderInbox(chats, "archive")].filter((row) => !isReadOnly(row, owner));

/**
 * The name `reviewed` is what the press handler looks for.
 */
const review = html`<p class="form-error error">Результат прошлой пересылки части сообщений не подтверждён.</p>
  <label><input type="checkbox" name="reviewed"><span>Я проверил(а) переписку получателя и хочу повторить пересылку оставшихся сообщений.</span></label>`;

/** Asks where the selected messages go. What may have arrived already goes only after a look there. */
export function openForwardDialog({ app, thread, selection, send }: ForwardDialogOptions): void {
  const { show, bind, close } = createThreadDialog(app, thread.isOpen);
  // A `Map` keeps the order of insertion, so the buttons come out in the order of
  // `destinationsOf`.
  const chats = new Map(destinationsOf(app.state.chats, thread.owner).map((row) => [row.id, row]));
  const button = (row: InboxRow): Markup =>
    html`<button class="destination" type="button" data-destination="${row.id}" aria-label="${displayChatName(row)}">${chatAvatar(chatFace(row))}<span dir="auto">${displayChatName(row)}</span></button>`;
  const isCurrent = show(
    "Переслать выбранные сообщения",
    html`${selection.uncertainForwardIds().length > 0 && review}${[...chats.values()].map(button)}`,
  );
  bind("[data-destination]", isCurrent, async (pressed) => {
    const row = chats.get(pressed.dataset.destination ?? "");
    if (!row) return;
    // Asked again at the press, since the answer may differ from the one the dialog was drawn
    // with. If the checkbox was never drawn, the press is refused as well.
    if (selection.uncertainForwardIds().length > 0) {
      const box = pressed.parentElement?.querySelector<HTMLInputElement>("[name=reviewed]");
      if (!box?.checked) throw new Error("Проверьте переписку получателя и подтвердите проверку перед повтором.");
      await selection.confirmForwardReview();
      // The dialog may have been closed or replaced during the wait; nothing must be sent then.
      if (!isCurrent()) return;
    }
    close();
    await send({ destination: row.id, destinationScope: row.scope });
  });
}
