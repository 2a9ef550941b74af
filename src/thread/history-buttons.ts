import { byOpening, type OpenThread } from "../chats/open-thread";
import type { ChatMessage, ThreadWindow } from "../model/chat-records";
import { holdLowerEdge } from "./chat-viewport";
import { historyOf } from "./shown-history";

/** The buttons above the history: which way there is more to read. */

function showOnly(thread: OpenThread, wanted: Record<string, boolean>): void {
  const changed = Object.entries(wanted).filter(([id, isShown]) => thread.part(id).hidden === isShown);
  if (changed.length === 0) return;
  holdLowerEdge(thread.part("messages"), () => {
    for (const [id, isShown] of changed) thread.part(id).hidden = !isShown;
  });
}

/** When the newest message was written that has been in view, here or on another device. */
const seen = byOpening(({ atOpening }) => ({ until: atOpening.read_at ?? 0 }));

/** Somebody has written something that nobody has looked at yet, and it lies below the view. */
function hasNewsBelow(thread: OpenThread, messages: readonly ChatMessage[]): boolean {
  const newest = messages.findLast(({ sender, deleted }) => sender !== thread.owner && !deleted);
  if (!newest || newest.created <= seen(thread).until) return false;
  const list = thread.part("messages");
  const row = list.querySelector(`[data-message-id="${CSS.escape(newest.id)}"]`);
  if (!row || row.getBoundingClientRect().top >= list.getBoundingClientRect().bottom) return row !== null;
  seen(thread).until = newest.created;
  return false;
}

export function showWindowButtons(
  thread: OpenThread,
  window: ThreadWindow | null,
  messages: readonly ChatMessage[] = [],
): void {
  showOnly(thread, {
    loadOlder: Boolean(window?.beforeCursor),
    loadNewer: Boolean(window?.afterCursor),
    latestMessages: window !== null && (!window.atNewest || hasNewsBelow(thread, messages)),
  });
}

export function showPlainButton(thread: OpenThread): void {
  const button = thread.part<HTMLButtonElement>("loadOlder");
  const { nextCursor, busy } = historyOf(thread).plain;
  showOnly(thread, { loadOlder: Boolean(nextCursor) });
  button.disabled = busy;
  button.textContent = busy ? "Загружаем…" : "Предыдущие сообщения";
}

export function markBusy(thread: OpenThread, busy: boolean): void {
  for (const button of thread.pane.querySelectorAll<HTMLButtonElement>(".history-tools button")) {
    // every poll comes by here: what has not changed isn't written
    if (button.disabled === busy) continue;
    button.disabled = busy;
    button.ariaBusy = String(busy);
  }
}
