import type { ChatMessage } from "./chat-records";

/** Plain paging of one search text: the newest page, and the older ones that a button has added. */
export interface PlainHistory {
  readonly search: string;
  older: ChatMessage[];
  nextCursor: string | null;
  /** Older pages were added: the cursor is theirs. */
  loaded: boolean;
  busy: boolean;
  /** Its first page was drawn. */
  drawn: boolean;
}

export const createPlainHistory = (search: string): PlainHistory => ({
  search,
  older: [],
  nextCursor: null,
  loaded: false,
  busy: false,
  drawn: false,
});
