/*
 * Lists the chats whose `favorite` is set, read once when the dialog opens, so a later change of
 * the list doesn't redraw it. Each button is bound together with `isCurrent` from `show`. A press
 * on a chat closes this dialog and hands its id to `openChat`; the last button loads the starred
 * messages on first use.
 */
import { chatAvatar, chatFace } from "../chats/chat-row";
import { displayChatName } from "../chats/display-name";
import { createThreadDialog } from "../chats/thread-dialog";
import { html, type Markup } from "../kit/html";
import { onDemand } from "../kit/on-demand";
import type { InboxRow } from "../model/chat-records";
import type { InboxMenuOptions } from "./inbox-menu";

const favoriteRow = (row: InboxRow): Markup =>
  html`<button type="button" data-favorite-open="${row.id}">${chatAvatar(chatFace(row))}<span dir="auto">${displayChatName(row)}</span></button>`;

/** The dialog of the favourite chats, as the chat list marks them. */
export function demoFavoriteChatList({ app, openChat }: InboxMenuOptions): void {
  const owner = app.getOwner();
  const rows = app.state.chats.filter(({ favorite }) => favorite);
  // The owner is read before the dialog is made, so this turns false once another account is
  // signed in.
  const { show, bind, close } = createThreadDialog(app, () => app.getOwner() === owner);
  const isCurrent = show(
    "Избранные чаты",
    html`${rows.length > 0 ? rows.map(favoriteRow) : html`<p class="hint">Избранных чатов пока нет.</p>`}
      <button type="button" data-icon="star" data-starred-messages>Избранные сообщения</button>
      <p class="hint">Отметки чатов сохранены в этом демо. На других устройствах они могут отличаться.</p>`,
  );
  bind("[data-favorite-open]", isCurrent, ({ dataset: { favoriteOpen = "" } }) => {
    close();
    return openChat(favoriteOpen);
  });
  bind("[data-starred-messages]", isCurrent, async () =>
    (await onDemand(import("../chat-menu/all-starred"))).allStarred(app),
  );
}
