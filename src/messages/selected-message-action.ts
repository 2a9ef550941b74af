/*
 * Turns a command of the selection toolbar into requests to the server that each carry one
 * message. Deleting and hiding first go through a question, marking works out its new value from
 * the loaded messages, and forwarding prepares the selection and then opens a dialog. All these
 * ways meet in one function, which hands the batch to the selection, reports the outcome and then
 * updates the conversation. Since the conversation can be closed during a wait, it is checked
 * again before the next step touches it.
 */
import type { App } from "../app/app";
import type { OpenThread } from "../chats/open-thread";
import { createThreadDialog } from "../chats/thread-dialog";
import { announcesEvent, eventLeavesCalendars } from "../groups/chat-event-rule";
import { unheard } from "../kit/faults";
import { html } from "../kit/html";
import { messageOf } from "../kit/records";
import { openForwardDialog } from "./forward-dialog";
import { hidden, type MessageChange, withFields } from "./message-changes";
import type { BatchError, MessageSelection, SelectionAction } from "./message-selection";
import { isMarked } from "./selection-toolbar";

export interface SelectedMessageActionOptions {
  app: App;
  selection: MessageSelection;
  /** Shows what was done to these messages. */
  changeMessages: (thread: OpenThread, ids: readonly string[], change: MessageChange) => void;
  refresh: (thread: OpenThread) => Promise<void>;
  drawSelectionToolbar: (thread: OpenThread) => void;
  /** Nothing is left to pick for. */
  end: (thread: OpenThread) => void;
}

/**
 * One run of an action. Forwarding comes without `change`, and the conversation is then refreshed
 * instead of being changed in place.
 */
interface Batch {
  action: SelectionAction;
  /** Fields that are sent to the server with each message. */
  fields?: Record<string, unknown>;
  change?: MessageChange;
}

const questions = {
  delete: {
    title: "Удалить у всех?",
    text: "Участники увидят отметку об удалении. Уже сохранённые копии и пересылки останутся.",
    change: withFields({ deleted: 1 }),
  },
  hide: {
    title: "Удалить только у меня?",
    text: "Они исчезнут только из вашей переписки.",
    change: hidden,
  },
};

/** Runs an action on all selected messages, after a question if it can't be undone. */
export function createSelectedMessageAction(options: SelectedMessageActionOptions) {
  const { app, selection, changeMessages, refresh, drawSelectionToolbar, end } = options;

  /**
   * Runs the action and reports the outcome, also on another screen, since the user may believe that everything worked.
   */
  async function runBatch(thread: OpenThread, { action, fields, change }: Batch): Promise<void> {
    // The question and the forward dialog may be answered after the conversation was closed.
    if (!thread.isOpen()) return;
    const { owner, address } = thread;
    const batch = selection.apply(action, {
      owner,
      target: address.target,
      getOwner: app.getOwner,
      // Evaluated at each call, so it gives null as soon as the conversation is closed.
      getTarget: () => (thread.isOpen() ? address.target : null),
      run: (message, _, { attempt }) =>
        app.api(
          "message-action",
          { ...address, message, action, ...fields, ...(attempt !== null && { requestId: attempt }) },
          owner,
        ),
      onDone: () => drawSelectionToolbar(thread),
    });
    drawSelectionToolbar(thread);
    // Success and failure become the same pair, so a rejected batch doesn't escape from here. If 2
    // of 5 messages were processed before an error, the notice names 2, and the steps below go on
    // with these two ids.
    const { text, processed } = await batch.then(
      (ids) => ({ text: `Обработано сообщений: ${ids.length}`, processed: ids }),
      (error: BatchError) => ({
        text: `Обработано: ${error.processed.length}. ${error.message}${error.isUncertainForward ? " Проверьте переписку получателя перед повтором." : ""}`,
        processed: error.processed,
      }),
    );
    // Another account may be signed in by now, and it must not see this outcome.
    if (app.getOwner() !== owner) return;
    app.notice(text);
    if (!thread.isOpen()) return;
    // What is still selected after the batch keeps the selection mode on, so that the user can go
    // on with it.
    if (selection.ids().length === 0) end(thread);
    else drawSelectionToolbar(thread);
    if (change) changeMessages(thread, processed, change);
    // if this fails, the next poll refreshes the conversation
    else await refresh(thread).catch(unheard);
  }

  function confirm(thread: OpenThread, action: "delete" | "hide"): void {
    const { title, text, change } = questions[action];
    const hasEvent = app.state.messages.some((message) => selection.has(message.id) && announcesEvent(message));
    const more = action === "delete" && hasEvent && ` ${eventLeavesCalendars}`;
    const { show, bind, close } = createThreadDialog(app, thread.isOpen);
    const isCurrent = show(
      title,
      html`<p>Сообщений: ${selection.ids().length}. ${text}${more} Отменить удаление нельзя.</p>
        <div class="dialog-actions"><button id="confirmSelectionAction" class="primary danger" type="button">Удалить</button></div>`,
    );
    bind("#confirmSelectionAction", isCurrent, () => {
      close();
      return runBatch(thread, { action, change });
    });
  }

  function mark(thread: OpenThread, action: "favorite" | "pin"): Promise<void> | undefined {
    const field = action === "pin" ? "pinned" : "favorite";
    const rows = app.state.messages.filter(({ id }) => selection.has(id));
    // The new value depends on the marks of all selected messages, so each must be loaded: with 3
    // selected and 2 loaded, nothing is sent.
    if (rows.length < selection.ids().length || rows.some((row) => row.deleted)) return undefined;
    // With one of two messages pinned, `active` is true and both end up pinned; with both pinned
    // it is false, and both lose the mark.
    const active = !isMarked(rows, field);
    return runBatch(thread, { action, fields: { active }, change: withFields({ [field]: active ? 1 : 0 }) });
  }

  return async (thread: OpenThread, action: SelectionAction): Promise<void> => {
    if (!thread.isOpen() || selection.ids().length === 0) return;
    if (action === "delete" || action === "hide") return confirm(thread, action);
    if (action === "favorite" || action === "pin") return mark(thread, action);
    const { owner, address, isOpen } = thread;
    try {
      await selection.prepareForward(owner, address.target);
    } catch (error) {
      if (isOpen()) app.notice(messageOf(error));
      return;
    }
    // The preparation took time, and the dialog belongs to a conversation that is still shown.
    if (!isOpen()) return;
    openForwardDialog({
      app,
      thread,
      selection,
      send: (fields) => runBatch(thread, { action, fields }),
    });
  };
}
