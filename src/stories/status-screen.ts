import type { App } from "../app/app";
import { unheard } from "../kit/faults";
import type { Lifetime } from "../kit/lifetime";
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
  /** These have ended since they came. */
  onEnded: (ids: ReadonlySet<string>) => void;
}

/** What statuses have beyond other publications: the viewer, the drafts, and what is on its way. */
export function openStatusScreen({ app, owner, root, list, scrollers, life, isCurrent, onEnded }: StatusScreen) {
  const showNew = () => void (isCurrent() && app.route("stories"));
  const viewState = createStatusSeenStore({ owner });
  const createReplyForm = createStatusReplies(app, owner);
  const cards = bindStatusPreview({ list, scrollers, viewState, createReplyForm, life, isCurrent });
  mountWaitingStories({ app, owner, root, life, isCurrent, onPublished: showNew });
  // room on the device can wait for another time
  removeOldReplies(owner).catch(unheard);

  /** Those whose end was ahead when they came: a clock that is fast would hide the others at once. */
  let running: readonly FeedPost[] = [];
  let timer = 0;
  life.own(() => clearTimeout(timer));

  /** Nobody finds what has ended, however long he has looked at the list, and without a network too. */
  function awaitEnd(): void {
    clearTimeout(timer);
    const first = Math.min(...running.map(({ expires }) => Number(expires)));
    if (Number.isFinite(first)) timer = window.setTimeout(end, first - Date.now());
  }

  function end(): void {
    onEnded(new Set(running.filter(({ expires }) => Number(expires) <= Date.now()).map(({ id }) => id)));
    showNew();
  }
  // the timers of a phone stand still while it sleeps
  life.listen(document, "visibilitychange", () => document.hidden || awaitEnd());

  return {
    ...cards,

    show(posts: readonly FeedPost[]): void {
      cards.show(posts);
      running = posts.filter(({ expires }) => Number(expires) > Date.now());
      awaitEnd();
    },

    /** Sends what still waits. */
    resume(): void {
      resumeQueuedStories(app).then((isNew) => isNew && showNew(), unheard);
    },
  };
}
