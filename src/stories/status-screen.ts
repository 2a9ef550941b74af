import type { Lifetime } from "../kit/lifetime";
import type { App } from "../shell/app";
import type { FeedPost } from "./feed-post";
import { bindStatusPreview } from "./status-preview";
import { createStatusReplies, removeOldReplies } from "./status-replies";
import { createStatusSeenStore } from "./status-seen";
import { resumeQueuedStories } from "./story-publisher";
import { mountWaitingStories } from "./story-waiting";

export interface StatusScreen {
  app: App;
  owner: string;
  /** From the heading to the small print. */
  root: HTMLElement;
  /** For the entries of the authors. */
  list: HTMLElement;
  scrollers: readonly HTMLElement[];
  life: Lifetime;
  isCurrent: () => boolean;
}

/** What statuses have beyond other publications: the viewer, the drafts, and what is on its way. */
export function openStatusScreen({ app, owner, root, list, scrollers, life, isCurrent }: StatusScreen) {
  const showNew = () => void (isCurrent() && app.route("stories"));
  const viewState = createStatusSeenStore({ owner });
  const createReplyForm = createStatusReplies(app, owner);
  const cards = bindStatusPreview({ list, scrollers, viewState, createReplyForm, life, isCurrent });
  mountWaitingStories({ app, owner, root, life, isCurrent, onPublished: showNew });
  // room on the device can wait for another time
  removeOldReplies(owner).catch(() => undefined);

  let timer = 0;
  life.own(() => clearTimeout(timer));

  return {
    ...cards,

    show(posts: readonly FeedPost[]): void {
      cards.show(posts);
      // nobody finds what has ended, however long he has looked at the list
      const ends = posts.flatMap(({ expires }) => (expires && expires > Date.now() ? expires : []));
      clearTimeout(timer);
      if (ends.length > 0) timer = window.setTimeout(showNew, Math.min(...ends) - Date.now());
    },

    /** Sends what still waits. */
    resume(): void {
      resumeQueuedStories(app).then(
        (isNew) => isNew && showNew(),
        () => undefined,
      );
    },
  };
}
