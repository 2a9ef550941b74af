import type { ThreadRow } from "../messages/shown-message";
import type { ChatMessage } from "../model/chat-records";
import type { QueuedMessageRow } from "../outbox/message-queue-view";
import { threadSearchMatch } from "./thread-date-search";

export interface RowsOptions {
  owner: string;
  messages: readonly ChatMessage[];
  queued: readonly QueuedMessageRow[];
  /** The newest page is shown: what waits follows it. */
  atNewest: boolean;
  search: string;
  starredOnly: boolean;
}

/** The server's copy of an own message, with what this device knows better. */
function joinQueued(message: ChatMessage, row: QueuedMessageRow | undefined): ThreadRow {
  if (!row) return message;
  if (row.queueStatus === "cancel_requested" || row.queueStatus === "cancelled") return { ...message, ...row };
  const playsLocal = row.localUrl && row.media === message.media && !message.deleted;
  return playsLocal ? { ...message, localUrl: row.localUrl } : message;
}

export function threadRows({ owner, messages, queued, atNewest, search, starredOnly }: RowsOptions): ThreadRow[] {
  const waiting = new Map(queued.map((row) => [row.id, row]));
  const rows = messages.map((message): ThreadRow => {
    if (message.sender !== owner || !waiting.size) return message;
    const row = waiting.get(message.id);
    waiting.delete(message.id);
    return joinQueued(message, row);
  });
  if (atNewest) rows.push(...waiting.values());
  return rows.filter(
    (row) => (!starredOnly || (row.favorite && !row.deleted)) && (!search || threadSearchMatch(row, search)),
  );
}
