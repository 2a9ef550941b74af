/*
 * Lets a user pick one value out of several for the mute, the theme or the message timer of a
 * conversation. `preferences` describes each kind by its choices and by how the present one is
 * read from the row. `choicesOf` draws them as options, and `savePreference` turns the submitted
 * string back into a value and passes it to `menu.chatOption`. The panel joins these in a menu
 * page that returns to the first page after saving.
 */
import { createFormRun } from "../forms/form-run";
import { html, type Markup } from "../kit/html";
import { serverNow } from "../kit/server-time";
import { type ChatTheme, chatThemes, messageDays } from "../model/chat-options";
import type { InboxRow } from "../model/chat-records";
import type { ChatMenu, ChatOption } from "./chat-settings-menu";

/** The settings of a conversation that are one choice of several. */

const hourMs = 3_600_000;
const dayMs = 24 * hourMs;

/**
 * The record types demand a name for each theme and each term, so adding one to the model without
 * a name here doesn't compile.
 */
const themeNames: Record<ChatTheme, string> = { mint: "Мята", rose: "Роза", sand: "Песок", night: "Ночь" };
const termNames: Record<(typeof messageDays)[number], string> = {
  0: "Выключены",
  1: "Через сутки",
  7: "Через 7 дней",
  30: "Через 30 дней",
};

export interface ChatPreference {
  option: ChatOption;
  title: string;
  choices: readonly (readonly [value: string | number, label: string])[];
  /**
   * Must return one of the values in `choices`, of the same type, because `choicesOf` compares
   * with `===`; otherwise no option is marked as chosen.
   */
  read: (row: InboxRow) => string | number;
  note?: string;
}

/**
 * The positive mute choices are lengths, while `mute_until` is a moment. When reading, an end that
 * has passed gives 0, and -1 stays -1.
 */
export const preferences = {
  mute: {
    option: "mute_until",
    title: "Уведомления",
    choices: [
      [0, "Со звуком"],
      [hourMs, "Без звука на час"],
      [8 * hourMs, "Без звука на 8 часов"],
      [-1, "Без звука навсегда"],
    ],
    // a mute that ends by itself counts as the shortest one
    read: ({ mute_until: until = 0 }) => (until > serverNow() ? hourMs : Math.min(until, 0)),
    note: "Действует и в открытом приложении, и для фоновых push.",
  },
  theme: {
    option: "theme",
    title: "Тема чата",
    choices: chatThemes.map((theme) => [theme, themeNames[theme]]),
    // An empty string also falls back to "mint", which `??` would not do.
    read: ({ theme }) => theme || "mint",
  },
  ttl: {
    option: "ttl",
    title: "Исчезающие сообщения",
    choices: messageDays.map((days) => [days * dayMs, termNames[days]]),
    read: ({ ttl = 0 }) => ttl,
    note: "Таймер применяется к новым сообщениям. Сохранённые копии остаются.",
  },
} satisfies Record<string, ChatPreference>;

export type ChatPreferenceKind = keyof typeof preferences;

/** The options of a field, the present one chosen. */
export const choicesOf = ({ choices, read }: ChatPreference, row: InboxRow): Markup => {
  const chosen = read(row);
  return html`${choices.map(
    ([value, label]) => html`<option value="${value}"${value === chosen && html` selected`}>${label}</option>`,
  )}`;
};

/** Stores what was chosen. A mute for a while ends that long after now. */
export async function savePreference(menu: ChatMenu, kind: ChatPreferenceKind, chosen: unknown): Promise<void> {
  const { option, choices }: ChatPreference = preferences[kind];
  // A form gives strings, so the choices are compared as strings and the original value is taken.
  // Anything that isn't among them is ignored without a message.
  const [value] = choices.find(([value]) => String(value) === chosen) ?? [];
  if (value === undefined) return;
  // Eight hours are sent as the server's time plus 28,800,000; 0 and -1 aren't lengths and go
  // through unchanged.
  await menu.chatOption(option, kind === "mute" && Number(value) > 0 ? serverNow() + Number(value) : value);
}

export function chatPreferencePanel(menu: ChatMenu, kind: ChatPreferenceKind): void {
  const { app, row, thread, show, bind, openPage } = menu;
  const preference: ChatPreference = preferences[kind];
  // In a group only its owner may change the timer. Others see the present value in a disabled
  // field, with no button to save it.
  const isLocked = kind === "ttl" && row.scope === "group" && row.owner !== thread.owner;
  const note = isLocked ? "Изменить таймер может создатель группы." : preference.note;
  const isCurrent = show(
    preference.title,
    html`<form id="chatPreference"><label>${preference.title}<select name="choice"${isLocked && html` disabled`}>${choicesOf(preference, row)}</select></label>
      ${note && html`<p class="hint">${note}</p>`}
      ${!isLocked && html`<button class="primary" type="submit">Сохранить</button>`}</form>
      <button id="chatPreferenceBack" data-icon="back" type="button">Назад</button>`,
  );
  bind("#chatPreferenceBack", isCurrent, () => openPage("first"));
  createFormRun(app.notice)("#chatPreference", async ({ choice }) => {
    if (!isCurrent() || isLocked) return;
    await savePreference(menu, kind, choice);
    // Saving takes time, and a user who has moved to another page meanwhile must not be pulled
    // back.
    if (isCurrent()) openPage("first");
  });
}
