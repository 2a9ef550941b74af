import type { InboxRow } from "../model/chat-records";

/** The fields of a message that a search needs. */
export interface SearchedMessage {
  id: string;
  body: string;
  created: number;
  expires: number | null;
  hasFile: boolean;
}

/** About 20 MB of texts. */
const mostMessages = 100_000;

/**
 * Keeps the histories that a search has read in memory, so that typing the next letter or coming back from a result
 * needs no request. A conversation that has changed since is read again.
 */
export function createReadHistories(most = mostMessages) {
  const histories = new Map<string, { revision: number; messages: readonly SearchedMessage[] }>();
  let count = 0;

  function forget(id: string): void {
    count -= histories.get(id)?.messages.length ?? 0;
    histories.delete(id);
  }

  return {
    find({ id, revision }: InboxRow): readonly SearchedMessage[] | undefined {
      const history = histories.get(id);
      return history && history.revision === revision ? history.messages : undefined;
    },

    /** Stores a complete history. It must have been read after `revision` was. */
    keep({ id, revision }: InboxRow, messages: readonly SearchedMessage[]): void {
      forget(id);
      if (revision === undefined || count + messages.length > most) return;
      histories.set(id, { revision, messages });
      count += messages.length;
    },
  };
}

export type ReadHistories = ReturnType<typeof createReadHistories>;
