import type { Lifetime } from "../kit/lifetime";
import type { App } from "../shell/app";
import type { FeedPost } from "./feed-post";
import { bindStatusPreview } from "./status-preview";
import { createStatusReplies, removeOldReplies } from "./status-replies";
import { createStatusSeenStore } from "./status-seen";
import { resumeQueuedStories } from "./story-publisher";
import { mountWaitingStories } from "./story-waiting";

/** The screen of statuses as its cards have just been drawn. */
export interface StatusScreen {
  app: App;
  owner: string;
  /** From the heading to the small print. Each card is an `article.post`. */
  root: HTMLElement;
  /** What the cards were drawn from. */
  posts: readonly FeedPost[];
  /** Ends before the cards are drawn anew, and with the screen. It never does while a dialog is open. */
  life: Lifetime;
  isCurrent: () => boolean;
}

/** What statuses have beyond other publications: the viewer, the drafts, and what is on its way. A line each. */
export function openStatusScreen({ app, owner, root, posts, life, isCurrent }: StatusScreen): void {
  const list = root.querySelector(".posts") as HTMLElement;
  const viewState = createStatusSeenStore({ owner });
  const createReplyForm = createStatusReplies(app, owner);
  bindStatusPreview({ list, posts, viewState, createReplyForm, life, isCurrent });
  // room on the device can wait for another time
  removeOldReplies(owner).catch(() => undefined);
  const showNew = () => void app.route("stories");
  // nobody finds what has ended, however long he has looked at the list
  const nextEnd = Math.min(...posts.flatMap(({ expires }) => (expires && expires > Date.now() ? expires : [])));
  if (Number.isFinite(nextEnd)) {
    const timer = setTimeout(showNew, nextEnd - Date.now());
    life.own(() => clearTimeout(timer));
  }
  mountWaitingStories({ app, owner, root, life, isCurrent, onPublished: showNew });
  resumeQueuedStories(app).then(
    (isNew) => isNew && isCurrent() && showNew(),
    () => undefined,
  );
}
