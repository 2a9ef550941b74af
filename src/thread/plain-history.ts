import type { ChatMessage } from "../model/chat-records";

/** What somebody looks for in a conversation. */
export interface ThreadSearchWish {
  readonly search: string;
  readonly starredOnly: boolean;
}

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
