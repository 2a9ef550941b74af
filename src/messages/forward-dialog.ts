import type { App } from "../app/app";
import { isReadOnly } from "../chats/channel-compose-policy";
import { chatAvatar, chatFace } from "../chats/chat-row";
import { displayChatName } from "../chats/display-name";
import { orderInbox } from "../chats/inbox-order";
import type { OpenThread } from "../chats/open-thread";
import { createThreadDialog } from "../chats/thread-dialog";
import { html, type Markup } from "../kit/html";
import { readFailed } from "../kit/request-json";
import type { InboxRow } from "../model/chat-records";
import { isPageOffline } from "../offline/connectivity";
import type { MessageSelection } from "./message-selection";

export interface ForwardDialogOptions {
  app: App;
  thread: OpenThread;
  selection: MessageSelection;
  send: (to: { destination: string; destinationScope: string }) => Promise<void>;
}

/**
 * The conversations in the order of the chat list, archived ones last, without channels in which the user can't write.
 */
const destinationsOf = (chats: readonly InboxRow[], owner: string): InboxRow[] =>
  [...orderInbox(chats, "all"), ...orderInbox(chats, "archive")].filter((row) => !isReadOnly(row, owner));

const review = html`<p class="form-error error">Результат прошлой пересылки части сообщений не подтверждён.</p>
  <label><input type="checkbox" name="reviewed"><span>Я проверил(а) переписку получателя и хочу повторить пересылку оставшихся сообщений.</span></label>`;

/**
 * The number of rows to draw at first, and whenever the end comes near. Thousands at once block a cheap phone for
 * seconds.
 */
const rowsAtOnce = 60;
const nearEnd = "1500px";

const destination = (row: InboxRow): Markup =>
  html`<button type="button" data-destination="${row.id}">${chatAvatar(chatFace(row))}<span dir="auto">${displayChatName(row)}</span></button>`;

/**
 * Asks where to forward the selected messages. If an earlier forward is uncertain, the user has to confirm a check
 * first.
 */
export function openForwardDialog({ app, thread, selection, send }: ForwardDialogOptions): void {
  const { show, add, bind, close } = createThreadDialog(app, thread.isOpen);
  const rows = destinationsOf(app.state.chats, thread.owner);
  let shown = 0;

  async function choose(pressed: HTMLElement): Promise<void> {
    const row = rows.find(({ id }) => id === pressed.dataset.destination);
    if (!row) return;
    // without a network the forward would fail and still count as uncertain
    if (isPageOffline()) throw new Error(readFailed);
    if (selection.uncertainForwardIds().length > 0) {
      const box = pressed.parentElement?.querySelector<HTMLInputElement>("[name=reviewed]");
      if (!box?.checked) throw new Error("Проверьте переписку получателя и подтвердите проверку перед повтором.");
      await selection.confirmForwardReview();
      if (!isCurrent()) return;
    }
    close();
    await send({ destination: row.id, destinationScope: row.scope });
  }

  function showFurther(): void {
    const last = add(html`${rows.slice(shown, shown + rowsAtOnce).map(destination)}`);
    shown += rowsAtOnce;
    bind("[data-destination]", isCurrent, choose);
    if (!last || shown >= rows.length) return;
    const end = new IntersectionObserver(
      ([entry]) => {
        if (!entry?.isIntersecting) return;
        end.disconnect();
        showFurther();
      },
      { root: last.closest("dialog"), rootMargin: nearEnd },
    );
    end.observe(last);
  }

  const isCurrent = show(
    "Переслать выбранные сообщения",
    html`${selection.uncertainForwardIds().length > 0 && review}`,
  );
  showFurther();
}
