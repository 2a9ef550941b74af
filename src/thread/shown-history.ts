import { byOpening, type OpenThread } from "../chats/open-thread";
import type { MessageChange } from "../messages/message-changes";
import type { ChatMessage, ThreadWindow } from "../model/chat-records";
import type { QueuedMessageRow } from "../outbox/message-queue-view";
import type { ThreadHistorySession } from "./thread-history-session";

/** What the user searches for in a conversation. Without a search, the text is empty. */
export interface ThreadSearchWish {
  readonly search: string;
  readonly starredOnly: boolean;
}

/** Whether there is a search, so that only matching messages are shown. */
export const isSearch = ({ search, starredOnly }: ThreadSearchWish): boolean => search !== "" || starredOnly;

export const isSameWish = (one: ThreadSearchWish, other: ThreadSearchWish): boolean =>
  one.search === other.search && one.starredOnly === other.starredOnly;

/**
 * The pages of a search, or of a server that knows no pages around a place: the newest one, and older ones on request.
 */
export interface PlainHistory extends ThreadSearchWish {
  older: ChatMessage[];
  nextCursor: string | null;
  /** Whether older pages were added. The cursor then belongs to the oldest one. */
  loaded: boolean;
  busy: boolean;
  /** Whether the first page was drawn. */
  drawn: boolean;
  /** Whether the whole history is being searched or was searched. A refresh doesn't repeat that. */
  collected: boolean;
}

export const createPlainHistory = ({ search, starredOnly }: ThreadSearchWish): PlainHistory => ({
  search,
  starredOnly,
  older: [],
  nextCursor: null,
  loaded: false,
  busy: false,
  drawn: false,
  collected: false,
});

/** Whether the whole history is still being searched, so that more messages may be found. */
export const isCollecting = ({ collected, drawn }: PlainHistory): boolean => collected && !drawn;

/** A change by the user that the loaded messages may not contain yet. */
export interface PendingChange {
  /** The id of the message. */
  id: string;
  change: MessageChange;
  /** Whether the server has made the change. Pages that are requested from now on contain it. */
  isConfirmed: boolean;
}

/**
 * Everything that the open conversation shows. Loading and sending write into this record, and the rows are made from
 * it alone.
 */
export interface ShownHistory {
  wish: ThreadSearchWish;
  /** Loads the page around the reading place. Null during a search and with plain pages. */
  session: ThreadHistorySession | null;
  /** The part of the history that the last page of a session covers. It stays during a search. */
  window: ThreadWindow | null;
  /** Why the server shows this account none of the messages; "" when it does. */
  refusal: string;
  /** Whether the server knows no pages around a place, so that plain ones are used until the next opening. */
  plainOnly: boolean;
  plain: PlainHistory;

  /** The loaded messages, as the server gave them. */
  loaded: ChatMessage[];
  /** The user's changes to them. */
  changes: readonly PendingChange[];
  /** Messages that wait in the queue of this device. */
  queued: readonly QueuedMessageRow[];
  /** Messages that the queue is still storing. */
  leaving: readonly QueuedMessageRow[];
  /** Messages that have left the queue, because they are on the server, while the page that has them is being read. */
  arriving: readonly QueuedMessageRow[];
  /** Whether a message was sent for which the device had no room: its copies of the history lack it. */
  isAhead: boolean;
  /** Local addresses of files that were sent from this page, by message, so that they need not be downloaded. */
  readonly files: Map<string, string>;
}

/** Whether the screen shows search results or an unfinished page, so that messages in view don't count as read. */
export function isElsewhere(thread: OpenThread): boolean {
  const { wish, session } = historyOf(thread);
  return isSearch(wish) || session?.canAcknowledge() === false;
}

export const everything: ThreadSearchWish = { search: "", starredOnly: false };

export const historyOf = byOpening(
  (): ShownHistory => ({
    wish: everything,
    session: null,
    window: null,
    refusal: "",
    plainOnly: false,
    plain: createPlainHistory(everything),
    loaded: [],
    changes: [],
    queued: [],
    leaving: [],
    arriving: [],
    isAhead: false,
    files: new Map(),
  }),
);
