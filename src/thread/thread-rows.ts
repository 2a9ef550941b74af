import type { MissedCall } from "../calls/missed-call-state";
import type { ThreadRow } from "../messages/shown-message";
import type { ChatMessage, ThreadWindow } from "../model/chat-records";
import type { QueuedMessageRow } from "../outbox/message-queue-view";
import type { ShownHistory } from "./shown-history";
import { threadSearchMatch } from "./thread-date-search";

/** Adds local data to the server's copy of the user's own message: a cancellation, or the address of its file. */
function joinQueued(message: ChatMessage, row: QueuedMessageRow | undefined): ThreadRow {
  if (!row) return message;
  if (row.queueStatus === "cancel_requested" || row.queueStatus === "cancelled") return { ...message, ...row };
  const playsLocal = row.localUrl && row.media === message.media && !message.deleted;
  return playsLocal ? { ...message, localUrl: row.localUrl } : message;
}

/** The rows of a conversation: `messages`, and those that wait on this device. */
export function threadRows(history: ShownHistory, messages: readonly ChatMessage[], owner: string): ThreadRow[] {
  const { session, queued, leaving, arriving } = history;
  const { search, starredOnly } = history.wish;
  const waiting = new Map([...arriving, ...queued, ...leaving].map((row) => [row.id, row]));
  const rows = messages.map((message): ThreadRow => {
    if (message.sender !== owner || !waiting.size) return message;
    const row = waiting.get(message.id);
    waiting.delete(message.id);
    return joinQueued(message, row);
  });
  // waiting messages belong after the newest page
  if (session?.snapshot()?.window.atNewest !== false) rows.push(...waiting.values());
  return rows.filter(
    (row) => (!starredOnly || (row.favorite && !row.deleted)) && (!search || threadSearchMatch(row, search)),
  );
}

type Shown = Pick<ShownHistory, "wish" | "plainOnly" | "plain" | "window" | "loaded">;

/**
 * The missed calls within the shown part of the history. Otherwise a call of today would appear below messages of
 * March, and count as seen there.
 */
export function callsOnPage(history: Shown, calls: readonly MissedCall[]): MissedCall[] {
  const { wish, plainOnly, plain, loaded } = history;
  const isPlain = plainOnly || wish.search !== "";
  if (wish.starredOnly || (!isPlain && !history.window)) return [];
  const window: Partial<ThreadWindow> = isPlain ? { atOldest: !plain.nextCursor } : (history.window ?? {});
  const { atOldest = true, atNewest = true, previousCreated = (loaded[0]?.created ?? 0) - 1 } = window;
  const after = atOldest ? Number.NEGATIVE_INFINITY : previousCreated;
  const until = atNewest ? Number.POSITIVE_INFINITY : (loaded.at(-1)?.created ?? 0);
  return calls.filter(({ finished }) => finished > after && finished <= until);
}
