import type { OpenThread } from "../chats/open-thread";
import { unheard } from "../kit/faults";
import { onDemand } from "../kit/on-demand";

export interface ThreadCards {
  /** The page has rows again, or news of the cards. */
  follow(thread: OpenThread): void;
}

/** Asks for the cards of a conversation that has some. Without their code it is tried again with the next page. */
export function createCardsFollowing(load: () => Promise<ThreadCards>) {
  let cards: ThreadCards | undefined;
  let loading: Promise<unknown> | undefined;

  return (thread: OpenThread): void => {
    cards?.follow(thread);
    if (cards || !thread.cards || loading) return;
    loading = onDemand(load())
      .then((loaded) => {
        cards = loaded;
        if (thread.isOpen()) cards.follow(thread);
      })
      .catch(unheard)
      .finally(() => {
        loading = undefined;
      });
  };
}
