/*
 * Draws the toolbar of the selection mode right before the message list and passes on which button
 * was pressed. The view is first turned into a list of keyed parts, where the rules for disabling
 * each button are applied, and these parts are then patched into the toolbar. No state is kept
 * here: an existing toolbar is found again as the list's previous sibling.
 */
import { isReadOnly } from "../chats/channel-compose-policy";
import { elementOf, html, type Markup } from "../kit/html";
import { patchList } from "../kit/keyed-list";
import type { ChatMessage, InboxRow } from "../model/chat-records";

export type SelectionCommand = "cancel" | "reply" | "hide" | "delete" | "favorite" | "pin" | "forward" | "external";

export interface SelectionView {
  /** The number of selected messages. */
  count: number;
  /** The selected messages that are loaded. */
  rows: readonly ChatMessage[];
  chat: InboxRow;
  /**
   * The user's account, compared with the senders of the messages and the owner of the group.
   */
  owner: string;
  /** Whether an action is running on them. */
  isBusy: boolean;
}

const mostForOtherApp = 20;

/** Whether all messages have the mark. The button then removes it. */
export const isMarked = (rows: readonly ChatMessage[], mark: "favorite" | "pinned"): boolean =>
  rows.length > 0 && rows.every((row) => Boolean(row[mark]));

/**
 * `id` repeats the `data-selection` value in the markup, the attribute by which `patchList` is
 * told to match parts; the two must stay equal.
 */
interface Part {
  id: string;
  markup: Markup;
}

function button(id: SelectionCommand, icon: string, label: Markup | string, isOff: boolean): Part {
  const kind = id === "cancel" ? html` class="icon-only"` : (id === "hide" || id === "delete") && html` class="danger"`;
  const markup = html`<button${kind} type="button" data-icon="${icon}" data-selection="${id}"${isOff && html` disabled`}>${label}</button>`;
  return { id, markup };
}

const marked = (glyph: string, text: string): Markup => html`<span class="glyph">${glyph} </span>${text}`;

function toolbarParts({ count, rows, chat, owner, isBusy }: SelectionView): Part[] {
  const head = [
    { id: "count", markup: html`<b data-selection="count">Выбрано: ${count}</b>` },
    button("cancel", "close", "Отменить выбор", isBusy),
  ];
  if (count === 0) {
    const hint = html`<span class="hint" data-selection="hint">Нажмите на нужные сообщения</span>`;
    return [...head, { id: "hint", markup: hint }];
  }
  const isGroupOwner = chat.scope === "group" && chat.owner === owner;
  // The sender and the marks of a message that isn't loaded are unknown. With 3 selected and 2
  // loaded, only hiding and forwarding can remain enabled.
  const isPartMissing = rows.length < count;
  const isPartDeleted = rows.some((row) => Boolean(row.deleted));
  // The owner of a group may delete the messages of others for everyone; elsewhere a single
  // foreign message disables that button.
  const isForeign = !isGroupOwner && rows.some((row) => row.sender !== owner);
  // The last value of each entry says whether the button is off, not whether it is on.
  const commands: [SelectionCommand, string, Markup | string, boolean][] = [
    ["reply", "reply", "Ответить", count !== 1 || isPartMissing || isPartDeleted || isReadOnly(chat, owner)],
    ["hide", "trash", "Удалить у меня", false],
    ["delete", "trash", "Удалить у всех", isPartMissing || isPartDeleted || isForeign],
    [
      "favorite",
      "star",
      isMarked(rows, "favorite") ? marked("★", "Убрать из избранного") : marked("☆", "В избранное"),
      isPartMissing || isPartDeleted,
    ],
    [
      "pin",
      "pin",
      isMarked(rows, "pinned") ? "Открепить" : "Закрепить",
      isPartMissing || isPartDeleted || (chat.scope === "group" && !isGroupOwner),
    ],
    ["forward", "forward", "Переслать", isPartDeleted],
    [
      "external",
      "share",
      marked("↗", "В другое приложение"),
      count > mostForOtherApp || isPartMissing || isPartDeleted,
    ],
  ];
  // A running action disables all commands, whatever their own rules say; "cancel" got the same
  // treatment above.
  return [...head, ...commands.map(([id, icon, label, isOff]) => button(id, icon, label, isOff || isBusy))];
}

/** Draws the toolbar above `list`; without a view it is removed. */
export function drawToolbar(
  list: Element,
  view: SelectionView | null,
  press: (command: SelectionCommand) => void,
): void {
  const before = list.previousElementSibling;
  const old = before instanceof HTMLElement && before.matches(".selection-tools") ? before : null;
  if (!view) {
    old?.remove();
    return;
  }
  const toolbar =
    old ?? elementOf(html`<div class="selection-tools" role="toolbar" aria-label="Выбранные сообщения"></div>`);
  patchList(
    toolbar,
    toolbarParts(view),
    "data-selection",
    ({ id }) => id,
    ({ markup }) => markup,
  );
  // A toolbar that is drawn again keeps its first click handler, so the `press` of later calls is
  // ignored until the toolbar has been removed and created anew.
  if (old) return;
  toolbar.onclick = ({ target }) => {
    // The click may land on an element inside the button, such as the glyph, and a click between
    // the buttons finds none.
    const pressed = target instanceof Element ? target.closest("button") : null;
    if (pressed) press(pressed.dataset.selection as SelectionCommand);
  };
  list.before(toolbar);
}
