import { byOpening, type OpenThread } from "../chats/open-thread";
import type { MessageChange } from "../messages/message-changes";
import type { ChatMessage, ThreadPage } from "../model/chat-records";
import type { QueuedMessageRow } from "../outbox/message-queue-view";
import type { ThreadHistorySession } from "./thread-history-session";

/** What somebody looks for in a conversation. */
export interface ThreadSearchWish {
  readonly search: string;
  readonly starredOnly: boolean;
}

/** A part of the history is shown, whatever lies between: words, a day, the starred messages. */
export const isSearch = ({ search, starredOnly }: ThreadSearchWish): boolean => search !== "" || starredOnly;

export const isSameWish = (one: ThreadSearchWish, other: ThreadSearchWish): boolean =>
  one.search === other.search && one.starredOnly === other.starredOnly;

/** Plain paging of one search: the newest page, and the older ones that a button has added. */
export interface PlainHistory extends ThreadSearchWish {
  older: ChatMessage[];
  nextCursor: string | null;
  /** Older pages were added: the cursor is theirs. */
  loaded: boolean;
  busy: boolean;
  /** Its first page was drawn. */
  drawn: boolean;
  /** The whole history is gone through for it, or has been: no refresh begins that again. */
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

/** The whole history is being gone through, and what is shown is only what was found so far. */
export const isCollecting = ({ collected, drawn }: PlainHistory): boolean => collected && !drawn;

/** A change made by hand that the history may not show yet. */
export interface PendingChange {
  /** Of the message. */
  id: string;
  change: MessageChange;
  /** The server has done it: a page that is asked for now brings it along. */
  isConfirmed: boolean;
}

/** What an opened conversation shows. Its rows are made from this record alone, so whoever loads or sends writes here. */
export interface ShownHistory {
  wish: ThreadSearchWish;
  /** Holds the page around the reading place; none during a search and with plain pages. */
  session: ThreadHistorySession | null;
  /** The page of the session. It stays through a search, which the same place follows. */
  page: ThreadPage | null;
  /** The server gives no pages around a place: plain ones until the next opening. */
  plainOnly: boolean;
  plain: PlainHistory;

  /** The messages as the server gave them. */
  loaded: ChatMessage[];
  /** What was done to them here. */
  changes: readonly PendingChange[];
  /** Messages that wait on this device. */
  queued: readonly QueuedMessageRow[];
  /** Messages that the queue is just taking. */
  leaving: readonly QueuedMessageRow[];
  /** Files sent from here, by message: they are shown from where they are, and not fetched back. */
  readonly files: Map<string, string>;
}

/** What is on the screen says nothing of how far somebody has read. */
export function isElsewhere(thread: OpenThread): boolean {
  const { wish, session } = historyOf(thread);
  return isSearch(wish) || session?.canAcknowledge() === false;
}

export const everything: ThreadSearchWish = { search: "", starredOnly: false };

export const historyOf = byOpening(
  (): ShownHistory => ({
    wish: everything,
    session: null,
    page: null,
    plainOnly: false,
    plain: createPlainHistory(everything),
    loaded: [],
    changes: [],
    queued: [],
    leaving: [],
    files: new Map(),
  }),
);
