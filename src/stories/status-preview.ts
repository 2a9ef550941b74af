import type { Lifetime } from "../kit/lifetime";
import type { FeedPost } from "./feed-post";
import { playMutedPreviews } from "./muted-previews";
import { type AuthorStatuses, joinByAuthor, labelAuthor, type StatusItem } from "./status-entries";
import type { StatusSeenStore } from "./status-seen";
import { openStatusViewer, type StatusViewerOptions } from "./status-viewer";

export interface StatusPreviewOptions
  extends Pick<StatusViewerOptions, "isCurrent" | "createReplyForm" | "photoDurationMs"> {
  /** Holds the cards of the statuses. */
  list: HTMLElement;
  /** What the cards were drawn from. */
  posts: readonly FeedPost[];
  viewState: StatusSeenStore;
  life: Lifetime;
}

/** Makes a list of statuses one entry per author, which opens the viewer. */
export function bindStatusPreview({ list, posts, viewState, life, isCurrent, ...more }: StatusPreviewOptions): void {
  const authors = joinByAuthor(list, posts, viewState.owner);
  const seen = new Set<string>();
  const label = () => {
    if (!life.ended) for (const author of authors) labelAuthor(author, seen);
  };
  // what can't be read counts as new
  const readSeen = async () => {
    for (const id of await viewState.read().catch(() => [])) seen.add(id);
  };
  void readSeen().then(label);

  async function markSeen(post: FeedPost): Promise<void> {
    if (seen.has(post.id) || !(await viewState.mark(post))) return;
    seen.add(post.id);
    label();
  }

  function open(item: StatusItem): void {
    if (life.ended || !isCurrent()) return;
    const onSeen = (post: FeedPost) => void markSeen(post).catch(() => undefined);
    const dialog = openStatusViewer(item, { ...more, authors, isCurrent, onSeen });
    life.own(() => dialog.close());
  }

  /** The name stands for all statuses of an author, a preview for its own one. */
  function findItem(target: EventTarget | null): StatusItem | undefined {
    const button = target instanceof Element ? target.closest('[role="button"]') : null;
    if (!button) return undefined;
    const isOf = ({ items }: AuthorStatuses) => items.some(({ card }) => card.contains(button));
    const items = authors.find(isOf)?.items ?? [];
    if (!button.matches(".post-head")) return items.find(({ preview }) => preview === button);
    return items.find(({ post }) => !seen.has(post.id)) ?? items[0];
  }

  life.listen(list, "click", ({ target }: MouseEvent) => {
    const item = findItem(target);
    if (item) open(item);
  });
  life.listen(list, "keydown", (event: KeyboardEvent) => {
    const item = event.key === "Enter" || event.key === " " ? findItem(event.target) : undefined;
    if (!item) return;
    // the page would scroll
    event.preventDefault();
    open(item);
  });

  const previews = authors.map(({ items }) => items[0]?.preview);
  playMutedPreviews({ videos: previews.filter((preview) => preview instanceof HTMLVideoElement), life });
}
