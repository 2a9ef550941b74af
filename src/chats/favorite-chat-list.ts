/*
 * Shows a dialog with the chats whose `favorite` flag is set, each as a button that opens its
 * conversation, and with a way to the starred messages. The rows are picked once, on opening, so a
 * mark that changes later doesn't alter an open dialog.
 */
import { initials } from "../kit/formats";
import { html, type Markup } from "../kit/html";
import { onDemand } from "../kit/on-demand";
import type { InboxRow } from "./chat-records";
import { displayChatName } from "./chat-screen";
import type { InboxMenuOptions } from "./inbox-menu";
import { createThreadDialog } from "./thread-dialog";

function favoriteRow(row: InboxRow): Markup {
  const isGroup = row.scope === "group";
  // A group, or a chat without a peer, gets no avatar attribute and keeps just the initials.
  const photo = !isGroup && row.peer ? html` data-peer-avatar="${row.peer}"` : "";
  const name = displayChatName(row);
  return html`<button type="button" data-favorite-open="${row.id}"><span class="avatar${isGroup && " group-avatar"}"${photo} aria-hidden="true">${initials(name)}</span><span dir="auto">${name}</span></button>`;
}

/** The dialog of the favourite chats, as the chat list marks them. */
export function demoFavoriteChatList({ app, openChat }: InboxMenuOptions): void {
  const owner = app.getOwner();
  const rows = app.state.chats.filter(({ favorite }) => favorite);
  // The rows belong to the account that opened the dialog, so the check fails as soon as another
  // one is signed in.
  const { show, bind, close } = createThreadDialog(app, () => app.getOwner() === owner);
  const isCurrent = show(
    "Избранные чаты",
    html`${rows.length > 0 ? rows.map(favoriteRow) : html`<p>Избранных чатов пока нет.</p>`}
      <button type="button" data-icon="star" data-starred-messages>Избранные сообщения</button>
      <p class="hint">Отметки чатов сохранены в этом демо. На других устройствах они могут отличаться.</p>`,
  );
  bind("[data-favorite-open]", isCurrent, ({ dataset: { favoriteOpen = "" } }) => {
    close();
    return openChat(favoriteOpen);
  });
  bind("[data-starred-messages]", isCurrent, async () => (await onDemand(import("./all-starred"))).allStarred(app));
}
