import type { OpenThread } from "../chats/open-thread";
import { unheard } from "../kit/faults";
import { onDemand } from "../kit/on-demand";
import type { CardRevisions } from "../model/chat-records";

/** Polls, events and live places, which stand in the messages that announce them. */
export interface ThreadCards {
  /**
   * Draws the cards into the rows, and reads those that have changed. `revisions` is null if the conversation has none.
   */
  follow(thread: OpenThread, revisions: CardRevisions | null): void;
}

/** Loads the code for cards with the first conversation that has some. If that fails, the next page tries again. */
export function createCardsFollowing(load: () => Promise<ThreadCards>) {
  /** The revisions of the cards on the newest page, by opening. */
  const newest = new WeakMap<OpenThread, CardRevisions>();
  let cards: ThreadCards | undefined;
  let loading: Promise<unknown> | undefined;

  /** Adds the cards after the messages were drawn. */
  function drawn(thread: OpenThread): void {
    const revisions = newest.get(thread) ?? null;
    cards?.follow(thread, revisions);
    if (cards || !revisions || loading) return;
    loading = onDemand(load())
      .then((loaded) => {
        cards = loaded;
        if (thread.isOpen()) cards.follow(thread, newest.get(thread) ?? null);
      })
      .catch(unheard)
      .finally(() => {
        loading = undefined;
      });
  }

  return {
    drawn,

    /** Updates the cards after a page was loaded, which contains their revisions. */
    pageCame(thread: OpenThread, revisions: CardRevisions | undefined): void {
      if (revisions) newest.set(thread, revisions);
      else newest.delete(thread);
      drawn(thread);
    },
  };
}

export type CardsFollowing = ReturnType<typeof createCardsFollowing>;
