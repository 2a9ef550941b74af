/*
 * Sets which buttons above the history are hidden, disabled or relabelled, either for a window
 * with cursors on both sides or for a plain history with a single `nextCursor`. Drawing the window
 * buttons can also move `thread.seenUntil` forward.
 */
import type { ChatMessage, ThreadWindow } from "./chat-records";
import type { OpenThread } from "./open-thread";

/** The buttons above the history: which way there is more to read. */

/** Somebody has written something that nobody has looked at yet, and it lies below the view. */
function hasNewsBelow(thread: OpenThread, messages: readonly ChatMessage[]): boolean {
  // Takes the last match, so `messages` must run from oldest to newest.
  const newest = messages.findLast(({ sender, deleted }) => sender !== thread.owner && !deleted);
  if (!newest || newest.created <= thread.seenUntil) return false;
  const list = thread.part("messages");
  const row = list.querySelector(`[data-message-id="${CSS.escape(newest.id)}"]`);
  if (!row || row.getBoundingClientRect().top >= list.getBoundingClientRect().bottom) return row !== null;
  // With `seenUntil` 100, a message created at 150 counts as news while its row starts below the
  // list's bottom edge. Once the row is in view, 150 is stored, and scrolling up doesn't make it
  // news again.
  thread.seenUntil = newest.created;
  return false;
}

export function showWindowButtons(
  thread: OpenThread,
  window: ThreadWindow | null,
  messages: readonly ChatMessage[] = [],
): void {
  thread.part("loadOlder").hidden = !window?.beforeCursor;
  thread.part("loadNewer").hidden = !window?.afterCursor;
  // Away from the newest window the button always shows; `hasNewsBelow` is asked only at the
  // newest one.
  thread.part("latestMessages").hidden = !window || (window.atNewest && !hasNewsBelow(thread, messages));
}

export function showPlainButton(thread: OpenThread): void {
  const button = thread.part<HTMLButtonElement>("loadOlder");
  const { nextCursor, busy } = thread.plain;
  button.hidden = !nextCursor;
  button.disabled = busy;
  button.textContent = busy ? "Загружаем…" : "Предыдущие сообщения";
}

export function markBusy(thread: OpenThread, busy: boolean): void {
  for (const button of thread.pane.querySelectorAll<HTMLButtonElement>(".history-tools button")) {
    button.disabled = busy;
    button.setAttribute("aria-busy", String(busy));
  }
}
