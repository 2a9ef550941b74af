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

/**
 * Lets the user select messages of the open conversation: each row gets a checkbox, and a toolbar appears above them.
 */
export function createSelectionMode(options: SelectionModeOptions) {
  const { app, draw, reply, journal } = options;
  const selection = createMessageSelection({ journal: createForwardAttemptStore(journal) });
  /** The selected messages that are loaded. */
  const selectedRows = () => app.state.messages.filter(({ id }) => selection.has(id));
  const selectedMessageAction = createSelectedMessageAction({ ...options, selection, drawSelectionToolbar, end });
  let isOn = false;
  /** The account and the conversation that were drawn last. */
  let context = "";
  /** The selected messages that were not deleted when the toolbar was last drawn. */
  let intact: ReadonlySet<string> = new Set();

  /** Returns whether messages are being selected here. Another conversation or account ends the selection. */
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

  /** Deselects messages that were deleted meanwhile; they would disable nearly every button of the toolbar. */
  function dropDeleted(): void {
    for (const { id, deleted } of selectedRows()) if (deleted && intact.has(id)) selection.toggle(id);
    intact = new Set(selectedRows().flatMap(({ id, deleted }) => (deleted ? [] : [id])));
  }

  /**
   * Draws the toolbar and the ticks. The rows need no drawing, because their markup doesn't depend on the selection.
   */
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
    // once the user has ticked a checkbox, its attribute no longer sets its state
    for (const box of list.querySelectorAll<HTMLInputElement>("[data-select-message]"))
      box.checked = selection.has(box.dataset.selectMessage ?? "");
    list.onchange = ({ target }) => {
      if (target instanceof HTMLInputElement && target.dataset.selectMessage !== undefined) pick(thread, target);
    };
  }

  return {
    follow,
    drawSelectionToolbar,

    /** Begins with an empty selection, or selects this message in addition. */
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

    /** Ends the selection, because the user begins to answer a message. */
    leave(thread: OpenThread): void {
      if (follow(thread)) end(thread);
    },
  };
}

export type SelectionMode = ReturnType<typeof createSelectionMode>;
