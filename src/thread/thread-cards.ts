import type { OpenThread } from "../chats/open-thread";
import { unheard } from "../kit/faults";
import { onDemand } from "../kit/on-demand";
import type { CardRevisions } from "../model/chat-records";

/** Polls, events and live places, which stand in the messages that announce them. */
export interface ThreadCards {
  /** The page has rows again, or news of the cards: null when the conversation has none. */
  follow(thread: OpenThread, revisions: CardRevisions | null): void;
}

/** Asks for the cards of a conversation that has some. Without their code it is tried again with the next page. */
export function createCardsFollowing(load: () => Promise<ThreadCards>) {
  /** As the newest page of each opening tells them. */
  const newest = new WeakMap<OpenThread, CardRevisions>();
  let cards: ThreadCards | undefined;
  let loading: Promise<unknown> | undefined;

  /** The messages were drawn: their cards belong into the rows. */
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

    /** A page has come, which tells how new the cards are. */
    pageCame(thread: OpenThread, revisions: CardRevisions | undefined): void {
      if (revisions) newest.set(thread, revisions);
      else newest.delete(thread);
      drawn(thread);
    },
  };
}

export type CardsFollowing = ReturnType<typeof createCardsFollowing>;
