import type { App } from "../app/app";
import { unheard } from "../kit/faults";
import type { Lifetime } from "../kit/lifetime";
import { serverNow } from "../kit/server-time";
import type { FeedPost } from "./feed-post";
import { bindStatusPreview } from "./status-preview";
import { createStatusReplies, removeOldReplies } from "./status-replies";
import { createStatusSeenStore } from "./status-seen";
import { resumeQueuedStories } from "./story-publisher";
import { mountWaitingStories } from "./story-waiting";

export interface StatusScreen {
  app: App;
  owner: string;
  /** The whole screen, from the heading to the small print. */
  root: HTMLElement;
  /** The element for the authors' entries. */
  list: HTMLElement;
  scrollers: readonly HTMLElement[];
  life: Lifetime;
  isCurrent: () => boolean;
  /** Called with the statuses that have expired while they were shown. */
  onEnded: (ids: ReadonlySet<string>) => void;
}

/** What only the screen of statuses has: the viewer, the drafts and the sending queue. */
export function openStatusScreen({ app, owner, root, list, scrollers, life, isCurrent, onEnded }: StatusScreen) {
  const showNew = () => void (isCurrent() && app.route("stories"));
  const viewState = createStatusSeenStore({ owner });
  const createReplyForm = createStatusReplies(app, owner);
  const cards = bindStatusPreview({ list, scrollers, viewState, createReplyForm, life, isCurrent });
  mountWaitingStories({ app, owner, root, life, isCurrent, onPublished: showNew });
  // a clean-up that fails is made up for at the next visit
  removeOldReplies(owner).catch(unheard);

  /** Statuses that had time left when they came. For any others this device's clock must be fast, so they stay. */
  let running: readonly FeedPost[] = [];
  let timer = 0;
  life.own(() => clearTimeout(timer));

  /** Removes statuses when they expire, even on a screen that stays open without a network. */
  function awaitEnd(): void {
    clearTimeout(timer);
    const first = Math.min(...running.map(({ expires }) => Number(expires)));
    if (Number.isFinite(first)) timer = window.setTimeout(end, first - serverNow());
  }

  function end(): void {
    onEnded(new Set(running.filter(({ expires }) => Number(expires) <= serverNow()).map(({ id }) => id)));
    showNew();
  }
  // a phone's timers stand still while it sleeps
  life.listen(document, "visibilitychange", () => document.hidden || awaitEnd());

  return {
    ...cards,

    show(posts: readonly FeedPost[]): void {
      cards.show(posts);
      running = posts.filter(({ expires }) => Number(expires) > serverNow());
      awaitEnd();
    },

    /** Sends the statuses that still wait. */
    resume(): void {
      resumeQueuedStories(app).then((isNew) => isNew && showNew(), unheard);
    },
  };
}
