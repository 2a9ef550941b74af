import type { InboxRow } from "../model/chat-records";

/** What a search needs of a message. */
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
 * The histories that a search has read stay at hand while the page lives: the next letter, or the way back from a result,
 * costs no request. A conversation that has changed since is read anew.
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

    /** A history that was read to its first message, after the server had named its revision. */
    keep({ id, revision }: InboxRow, messages: readonly SearchedMessage[]): void {
      forget(id);
      if (revision === undefined || count + messages.length > most) return;
      histories.set(id, { revision, messages });
      count += messages.length;
    },
  };
}

export type ReadHistories = ReturnType<typeof createReadHistories>;
