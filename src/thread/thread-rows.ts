import type { ThreadRow } from "../messages/shown-message";
import type { ChatMessage } from "../model/chat-records";
import type { QueuedMessageRow } from "../outbox/message-queue-view";
import type { ShownHistory } from "./shown-history";
import { threadSearchMatch } from "./thread-date-search";

/** The server's copy of an own message, with what this device knows better. */
function joinQueued(message: ChatMessage, row: QueuedMessageRow | undefined): ThreadRow {
  if (!row) return message;
  if (row.queueStatus === "cancel_requested" || row.queueStatus === "cancelled") return { ...message, ...row };
  const playsLocal = row.localUrl && row.media === message.media && !message.deleted;
  return playsLocal ? { ...message, localUrl: row.localUrl } : message;
}

/** The bubbles of a conversation: `messages` of the server, with all changes, and those that wait here. */
export function threadRows(history: ShownHistory, messages: readonly ChatMessage[], owner: string): ThreadRow[] {
  const { session, queued, leaving } = history;
  const { search, starredOnly } = history.wish;
  const waiting = new Map([...queued, ...leaving].map((row) => [row.id, row]));
  const rows = messages.map((message): ThreadRow => {
    if (message.sender !== owner || !waiting.size) return message;
    const row = waiting.get(message.id);
    waiting.delete(message.id);
    return joinQueued(message, row);
  });
  // what waits follows the newest page
  if (session?.snapshot()?.window.atNewest !== false) rows.push(...waiting.values());
  return rows.filter(
    (row) => (!starredOnly || (row.favorite && !row.deleted)) && (!search || threadSearchMatch(row, search)),
  );
}
