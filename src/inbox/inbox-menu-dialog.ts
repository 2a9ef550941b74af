/*
 * Offers four settings of one conversation, each as a button that turns the present state around.
 * The entries are computed once when the menu opens, and a press finds its entry by the action's
 * name. The choice is saved first, through `favorites` for the favourite mark and through the
 * server for the others, and only then shown in the list by `changeRow`.
 */
import { isMuted } from "../chats/chat-row";
import { demoFavoriteChats } from "../chats/demo-favorite-chats";
import { displayChatName } from "../chats/display-name";
import { createThreadDialog } from "../chats/thread-dialog";
import { tellWhenLeft } from "../forms/left-form";
import { html } from "../kit/html";
import type { InboxRow } from "../model/chat-records";
import type { InboxMenuOptions } from "./inbox-menu";

interface InboxMenuEntry {
  action: "pinned" | "favorite" | "mute_until" | "archived";
  icon: string;
  label: string;
  /**
   * What a press will set, not what holds now: `mute_until` gets 0 when the row is muted and -1
   * when it isn't, the others the negated flag.
   */
  value: boolean | number;
}

const entriesFor = (row: InboxRow): InboxMenuEntry[] => {
  const { pinned, favorite, archived } = row;
  const muted = isMuted(row);
  return [
    { action: "pinned", icon: "pin", label: pinned ? "Открепить переписку" : "Закрепить наверху", value: !pinned },
    {
      action: "favorite",
      icon: "star",
      label: favorite ? "Убрать из избранных чатов" : "В избранные чаты",
      value: !favorite,
    },
    {
      action: "mute_until",
      icon: muted ? "bell" : "mute",
      label: muted ? "Включить уведомления" : "Без уведомлений",
      value: muted ? 0 : -1,
    },
    { action: "archived", icon: "archive", label: archived ? "Вернуть из архива" : "В архив", value: !archived },
  ];
};

/** The menu of a conversation in the chat list. */
export function openInboxMenu(
  { app, changeRow }: InboxMenuOptions,
  id: string,
  favorites: Pick<typeof demoFavoriteChats, "set"> = demoFavoriteChats,
): void {
  const row = app.state.chats.find((one) => one.id === id);
  const owner = app.getOwner();
  if (!row || !owner) return;
  const { show, bind, close } = createThreadDialog(app, () => true);
  const text = `Нет подтверждения, что настройка переписки «${displayChatName(row)}» сохранена.`;
  const entries = entriesFor(row);
  const isCurrent = show(
    displayChatName(row),
    html`${entries.map(({ action, icon, label }) => html`<button type="button" data-icon="${icon}" data-inbox-action="${action}">${label}</button>`)}
      <p class="hint">Настройка уведомлений действует и в открытом приложении, и для системных push.</p>
      <p class="hint">Отметка избранного чата хранится только на этом устройстве.</p>`,
  );
  bind("[data-inbox-action]", isCurrent, async ({ dataset }) => {
    const entry = entries.find(({ action }) => action === dataset.inboxAction);
    if (!entry) return;
    const { action, value } = entry;
    // The menu may outlive a change of account, as its own check above is constantly true. This
    // throws before anything is saved for the wrong one; after the save the same comparison just
    // returns, so another account's list isn't touched.
    if (app.getOwner() !== owner) throw new Error("Аккаунт изменился");
    const save = () => app.api("chat-options", { scope: row.scope, target: id, action, value }, owner);
    if (action === "favorite") await favorites.set(owner, id, Boolean(value));
    else await tellWhenLeft(save, { isCurrent, notice: app.notice, text });
    if (app.getOwner() !== owner) return;
    // The action's name is also the row's field, so unmuting passes `{ mute_until: 0 }`. This runs
    // even if the menu was closed meanwhile; only the closing depends on `isCurrent`.
    changeRow(id, { [action]: value });
    if (isCurrent()) close();
  });
}
