import type { OpenThread } from "../chats/open-thread";
import { messageOf } from "../kit/records";
import type { ChatMessage } from "../model/chat-records";
import { externalMessageShare } from "./external-message-share";
import { createForwardAttemptStore, type ForwardAttemptStoreOptions } from "./forward-attempt-store";
import { createMessageSelection } from "./message-selection";
import { createSelectedMessageAction, type SelectedMessageActionOptions } from "./selected-message-action";
import { drawToolbar, type SelectionCommand } from "./selection-toolbar";

export interface SelectionModeOptions extends Pick<SelectedMessageActionOptions, "app" | "changeMessages" | "refresh"> {
  draw: (thread: OpenThread) => void;
  reply: (thread: OpenThread, message: ChatMessage | undefined) => void;
  journal?: ForwardAttemptStoreOptions;
}

/** Messages are being picked in the open conversation: each row has a box, and a toolbar stands above them. */
export function createSelectionMode(options: SelectionModeOptions) {
  const { app, draw, reply, journal } = options;
  const selection = createMessageSelection({ journal: createForwardAttemptStore(journal) });
  /** Those that the loaded history has. */
  const selectedRows = () => app.state.messages.filter(({ id }) => selection.has(id));
  const selectedMessageAction = createSelectedMessageAction({ ...options, selection, drawSelectionToolbar, end });
  let isOn = false;
  /** Who looked at which conversation when it was last drawn. */
  let context = "";
  /** The picked messages that were not deleted when the toolbar was last drawn. */
  let intact: ReadonlySet<string> = new Set();

  /** Answers whether messages are being picked here. Another conversation, or another account, ends that. */
  function follow({ owner, address: { target } }: OpenThread): boolean {
    const next = JSON.stringify([owner, target]);
    if (next !== context) isOn = false;
    context = next;
    selection.reset(owner, target);
    return isOn;
  }

  function begin(thread: OpenThread): void {
    follow(thread);
    isOn = true;
  }

  function end(thread: OpenThread): void {
    isOn = false;
    selection.clear();
    draw(thread);
  }

  async function press(thread: OpenThread, command: SelectionCommand): Promise<void> {
    switch (command) {
      case "cancel":
        return end(thread);
      case "reply":
        return reply(thread, selectedRows()[0]);
      case "external":
        return externalMessageShare(app, () => (thread.isOpen() ? thread.address : null), selectedRows());
      default:
        return selectedMessageAction(thread, command);
    }
  }

  function pick(thread: OpenThread, box: HTMLInputElement): void {
    try {
      selection.toggle(box.dataset.selectMessage);
    } catch (error) {
      app.notice(messageOf(error));
    }
    drawSelectionToolbar(thread);
  }

  /** A message that was deleted since it was picked would switch off nearly every button for the others. */
  function dropDeleted(): void {
    for (const { id, deleted } of selectedRows()) if (deleted && intact.has(id)) selection.toggle(id);
    intact = new Set(selectedRows().flatMap(({ id, deleted }) => (deleted ? [] : [id])));
  }

  /** The toolbar and the ticks. The rows themselves look the same whatever is selected. */
  function drawSelectionToolbar(thread: OpenThread): void {
    if (!thread.isOpen()) return;
    const { owner, address, pane } = thread;
    const list = thread.part("messages");
    const chat = isOn ? app.state.chats.find(({ id }) => id === address.target) : undefined;
    pane.classList.toggle("selecting", chat !== undefined);
    dropDeleted();
    const rows = selectedRows();
    const view = chat ? { count: selection.ids().length, rows, chat, owner, isBusy: selection.isRunning() } : null;
    drawToolbar(list, view, (command) => {
      if (thread.isOpen()) press(thread, command).catch((error) => app.notice(messageOf(error)));
    });
    if (!chat) return;
    // a box that a hand has ticked follows no markup any more
    for (const box of list.querySelectorAll<HTMLInputElement>("[data-select-message]"))
      box.checked = selection.has(box.dataset.selectMessage ?? "");
    list.onchange = ({ target }) => {
      if (target instanceof HTMLInputElement && target.dataset.selectMessage !== undefined) pick(thread, target);
    };
  }

  return {
    follow,
    drawSelectionToolbar,

    /** Begins with none, or goes on with this message picked too. */
    select(thread: OpenThread, id?: string): void {
      begin(thread);
      try {
        if (id === undefined) selection.clear();
        else selection.toggle(id);
      } finally {
        draw(thread);
      }
    },

    /** Asks where to forward this one message. */
    async forward(thread: OpenThread, id: string): Promise<void> {
      begin(thread);
      selection.clear();
      selection.toggle(id);
      draw(thread);
      await selectedMessageAction(thread, "forward");
    },

    /** An answer is being written: that is about one message. */
    leave(thread: OpenThread): void {
      if (follow(thread)) end(thread);
    },
  };
}

export type SelectionMode = ReturnType<typeof createSelectionMode>;
