/*
 * Draws a list of actions with a form of three selects below it. The toggles act at once and then
 * close the dialog, while the selects wait for the submit and are saved through `savePreference`.
 * Pinning and archiving go through `menu.chatOption`; a favourite goes to `demoFavoriteChats`
 * instead.
 */
import { demoFavoriteChats } from "../chats/demo-favorite-chats";
import { createFormRun } from "../forms/form-run";
import { html } from "../kit/html";
import type { InboxRow } from "../model/chat-records";
import { mediaEntry, searchEntry } from "./chat-finding-entries";
import { type ChatPreferenceKind, choicesOf, preferences, savePreference } from "./chat-preference-panel";
import type { ChatMenu, ChatMenuEntry } from "./chat-settings-menu";

/** Several settings of a personal chat in one dialog, and the way to block the other person. */

/** Changes a setting. Unlike the `chatOption` of the menu, it keeps a favourite on this device only. */
async function changeOption(menu: ChatMenu, action: "pinned" | "favorite" | "archived", value: boolean): Promise<void> {
  const { thread, changeRow, app } = menu;
  // Taken before the waiting begins, so the favourite is stored for the account and chat that the
  // action was meant for.
  const { owner, address } = thread;
  if (action === "favorite") {
    await demoFavoriteChats.set(owner, address.target, value);
    // If another account has signed in meanwhile, its list must not get this change; the stored
    // favourite stays with the old owner.
    if (app.getOwner() === owner) changeRow(address.target, { favorite: value });
  } else await menu.chatOption(action, value);
  // The setting is already stored at this point. The error tells the user which chat it went to
  // and keeps `toggle` from closing the menu.
  if (!thread.isOpen()) throw new Error("Переписка изменилась. Настройка сохранена для исходного чата.");
}

/**
 * Negates the field of the row it is handed, not of `menu.row`. A failed change throws before
 * `close`, so the menu stays open.
 */
const toggle = (field: "pinned" | "favorite" | "archived") => async (menu: ChatMenu, drawn: InboxRow) => {
  await changeOption(menu, field, !drawn[field]);
  menu.close();
};

const marked = (glyph: string, text: string) => html`<span class="glyph">${glyph} </span>${text}`;

const entries: ChatMenuEntry[] = [
  mediaEntry,
  { ...searchEntry, label: "Поиск" },
  {
    action: "pin",
    icon: "pin",
    label: ({ pinned }) => (pinned ? "Открепить чат" : marked("⚑", "Закрепить чат · до 5")),
    run: toggle("pinned"),
  },
  {
    action: "favorite",
    icon: "star",
    label: ({ favorite }) => (favorite ? "Убрать из избранных" : marked("☆", "В избранные чаты")),
    run: toggle("favorite"),
  },
  {
    action: "archive",
    icon: "archive",
    label: ({ archived }) => (archived ? "Вернуть из архива" : marked("▣", "Архивировать")),
    run: toggle("archived"),
  },
  {
    action: "block",
    icon: "block",
    label: "Заблокировать пользователя",
    isHarmful: true,
    run: ({ app, row }) => app.press({ block: row.peer ?? "" }),
  },
  { action: "group", icon: "groups", label: "Создать группу", run: ({ app }) => app.press({ createGroup: "" }) },
];

export function chatPreferences(menu: ChatMenu): void {
  const { app, row, close } = menu;
  const choice = (kind: ChatPreferenceKind, label: string) =>
    html`<label>${label}<select name="${kind}">${choicesOf(preferences[kind], row)}</select></label>`;
  const isCurrent = menu.choose(
    "Настройки переписки",
    entries,
    html`<p class="hint">Отметка избранного чата хранится только на этом устройстве.</p>
    <form id="chatPreferences">
      ${choice("mute", "Уведомления внутри приложения")}
      <p class="hint">Настройка действует и в открытом приложении, и для системных push-уведомлений.</p>
      ${choice("theme", "Тема чата")}
      ${choice("ttl", "Исчезающие сообщения")}
      <p class="hint">Таймер общий для участников и применяется только к новым сообщениям. Это скрытие по сроку, не защита от копирования.</p>
      <p class="form-error" role="alert"></p><button class="primary" type="submit">Сохранить</button></form>`,
  );
  // Read once, before anything is changed, and compared as strings on submit. A mute with five
  // hours left is drawn as 3,600,000; if the field is untouched, both sides are equal and the mute
  // isn't cut to one hour.
  const drawn = {
    theme: preferences.theme.read(row),
    mute: preferences.mute.read(row),
    ttl: preferences.ttl.read(row),
  };
  // The changes are saved one after another. If one fails, those before it stay stored, the later
  // ones aren't sent, and the dialog remains open.
  createFormRun(app.notice)("#chatPreferences", async (fields) => {
    // only what was changed is saved: a longer mute goes on, and so does a timer that the other person has just set
    for (const kind of ["theme", "mute", "ttl"] as const)
      if (fields[kind] !== String(drawn[kind])) await savePreference(menu, kind, fields[kind]);
    // Closes only while this dialog is still the one shown, so that a slow save doesn't shut
    // whatever the user has opened since.
    if (isCurrent()) close();
  });
}
