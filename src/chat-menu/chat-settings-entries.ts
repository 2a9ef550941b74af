/*
 * Describes the conversation menu as two lists of entries, each with a label, a `run` that
 * receives the menu and sometimes a condition on the row. The lists are exported under "first" and
 * "second", the names given to `openPage`, so the entries "more" and "back" lead from one to the
 * other. Actions that belong to the app as a whole go through `app.press`, the toggles through
 * `menu.chatOption`, and several dialogs are imported when they are first needed.
 */
import { isMuted } from "../chats/chat-row";
import { displayChatName } from "../chats/display-name";
import { html } from "../kit/html";
import { onDemand } from "../kit/on-demand";
import type { InboxRow } from "../model/chat-records";
import { mediaEntry, searchEntry } from "./chat-finding-entries";
import { chatPreferencePanel } from "./chat-preference-panel";
import { chatPreferences } from "./chat-preferences";
import type { ChatMenu, ChatMenuEntry } from "./chat-settings-menu";

/**
 * What can be done with a conversation as a whole, an entry each, in the order of the menu. Code that only one entry needs
 * is loaded by its `run`.
 */

const toggle = (field: "pinned" | "favorite" | "archived") => async (menu: ChatMenu, drawn: InboxRow) => {
  // Negates the field of the row it is handed, so an entry does the opposite of the state that its
  // label was made from.
  await menu.chatOption(field, !drawn[field]);
  // Opens the page of the toggles again after the change, but not if the user has left the
  // conversation during the wait.
  if (menu.thread.isOpen()) menu.openPage("second");
};

const first: ChatMenuEntry[] = [
  {
    action: "info",
    icon: "person",
    label: ({ scope }) => (scope === "group" ? "О группе" : "О контакте"),
    // A group always has its information; a personal chat needs a `peer`, without which there
    // would be no contact to open.
    isFor: ({ scope, peer }) => scope === "group" || Boolean(peer),
    run: ({ app, row }) =>
      app.press(
        row.scope === "group"
          ? { groupInfo: row.id }
          : { contactCard: row.peer ?? "", contactName: displayChatName(row), contactCity: row.city ?? "" },
      ),
  },
  {
    action: "channel-publication",
    icon: "edit",
    label: "Новая публикация с кнопками",
    // A channel is a group by its `scope` and differs in its `format`. Only the account that owns
    // it gets this entry.
    isFor: ({ scope, format, owner }, account) => scope === "group" && format === "Канал" && owner === account,
    run: ({ app, row }) => app.press({ channelPublisher: row.id }),
  },
  {
    action: "topics",
    icon: "note",
    label: "Темы и материалы",
    isFor: ({ scope }) => scope === "group",
    run: ({ app, row }) => app.press({ groupTopics: row.id }),
  },
  mediaEntry,
  searchEntry,
  {
    action: "select",
    icon: "check",
    label: "Выбрать сообщения",
    // The menu closes after the selection has started, so a failure there leaves it open.
    async run({ close, selectMessages, thread }) {
      await selectMessages(thread);
      close();
    },
  },
  {
    action: "starred",
    icon: "star",
    label: "Избранные сообщения",
    run: async ({ app, row }) => (await onDemand(import("./all-starred"))).allStarred(app, row),
  },
  {
    action: "mute",
    icon: "mute",
    // The label tells the present state, so a muted chat can be recognised without opening the
    // panel.
    label: (row) => (isMuted(row) ? "Уведомления · без звука" : "Без звука"),
    run: (menu) => chatPreferencePanel(menu, "mute"),
  },
  { action: "theme", icon: "theme", label: "Тема чата", run: (menu) => chatPreferencePanel(menu, "theme") },
  {
    action: "more",
    icon: "dots",
    label: html`Ещё<span class="glyph"> ›</span>`,
    run: ({ openPage }) => openPage("second"),
  },
];

/**
 * The second page holds the rarer actions and ends with the way back. Its toggles return here
 * through `openPage("second")`, so a toggle moved to the first page would need another target.
 */
const second: ChatMenuEntry[] = [
  { action: "ttl", icon: "term", label: "Исчезающие сообщения", run: (menu) => chatPreferencePanel(menu, "ttl") },
  {
    action: "pin",
    icon: "pin",
    label: ({ pinned }) => (pinned ? "Открепить чат" : "Закрепить чат"),
    run: toggle("pinned"),
  },
  {
    action: "favorite",
    icon: "star",
    label: ({ favorite }) => (favorite ? "Убрать из избранных чатов" : "Добавить в избранные чаты"),
    run: toggle("favorite"),
  },
  {
    action: "archive",
    icon: "archive",
    label: ({ archived }) => (archived ? "Вернуть из архива" : "Архивировать"),
    run: toggle("archived"),
  },
  {
    action: "attachment-drafts",
    icon: "clip",
    label: "Черновики вложений",
    // The attachment code has to be loaded before its drafts can be opened for this thread.
    run: async ({ attachments, thread }) => (await attachments.load()).openDrafts(thread),
  },
  {
    action: "communication",
    icon: "call",
    label: "Звонки и голосовые контакта",
    isFor: ({ scope }) => scope === "chat",
    async run({ app, close, row, thread }) {
      const { openCommunicationSettings } = await onDemand(import("./communication-settings"));
      // The import can take a while. If the conversation has been left by then, neither the menu
      // is closed nor the settings opened.
      if (!thread.isOpen()) return;
      close();
      const { api, notice } = app;
      // `isOpen` is handed over as a function, not as its present result, so the settings can ask
      // again later. It is detached from `thread` here and has to work without `this`.
      await openCommunicationSettings({ owner: thread.owner, peer: row.peer, api, notice, isCurrent: thread.isOpen });
    },
  },
  {
    action: "members",
    icon: "info",
    label: "Участники и данные группы",
    isFor: ({ scope }) => scope === "group",
    // Leads to the same place as the "info" entry of the first page does for a group.
    run: ({ app, row }) => app.press({ groupInfo: row.id }),
  },
  {
    action: "group",
    icon: "groups",
    label: "Новая группа",
    run: ({ app }) => app.press({ createGroup: "" }),
  },
  {
    action: "export",
    icon: "file",
    label: "Экспорт чата",
    run: async ({ app, thread }) => (await onDemand(import("./chat-export-dialog"))).prepareChatExport(app, thread),
  },
  {
    action: "block",
    icon: "block",
    label: "Заблокировать пользователя",
    // Offered for personal chats only. Its `run` doesn't block at once: it opens the dialog of
    // `chatPreferences`, where an entry of its own does that.
    isFor: ({ scope }) => scope === "chat",
    isHarmful: true,
    run: chatPreferences,
  },
  {
    action: "back",
    icon: "back",
    label: html`<span class="glyph">‹ </span>Назад`,
    run: ({ openPage }) => openPage("first"),
  },
];

/**
 * The keys are the page names that `openPage` is called with in both lists, so renaming one means
 * changing those calls too.
 */
export const chatSettingsPages = {
  first: { title: "Переписка", entries: first },
  second: { title: "Настройки и действия", entries: second },
};
