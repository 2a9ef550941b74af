import { byOpening, type OpenThread } from "../chats/open-thread";
import type { ChatMessage, ThreadWindow } from "../model/chat-records";
import { holdLowerEdge } from "./chat-viewport";
import { historyOf } from "./shown-history";

/** The buttons that load older and newer messages. */

function showOnly(thread: OpenThread, wanted: Record<string, boolean>): void {
  const changed = Object.entries(wanted).filter(([id, isShown]) => thread.part(id).hidden === isShown);
  if (changed.length === 0) return;
  holdLowerEdge(thread.part("messages"), () => {
    for (const [id, isShown] of changed) thread.part(id).hidden = !isShown;
  });
}

/** The time of the newest message that the user has seen, here or on another device. */
const seen = byOpening(({ atOpening }) => ({ until: atOpening.read_at ?? 0 }));

/** Whether there is a message from somebody else below the view that the user hasn't seen yet. */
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
    // skips unchanged buttons, because this runs with every poll
    if (button.disabled === busy) continue;
    button.disabled = busy;
    button.ariaBusy = String(busy);
  }
}
