import { unheard } from "../kit/faults";
import type { Lifetime } from "../kit/lifetime";
import { cardId } from "./feed-card";
import { mountFeedCards } from "./feed-cards";
import type { FeedPost } from "./feed-post";
import { playMutedPreviews } from "./muted-previews";
import { type AuthorStatuses, authorEntry, groupByAuthor, labelAuthor } from "./status-entries";
import type { StatusSeenStore } from "./status-seen";
import { openStatusViewer, type StatusViewerOptions } from "./status-viewer";

export interface StatusPreviewOptions
  extends Pick<StatusViewerOptions, "isCurrent" | "createReplyForm" | "photoDurationMs"> {
  list: HTMLElement;
  /** The elements that may scroll the list. Only one of them does. */
  scrollers: readonly HTMLElement[];
  viewState: StatusSeenStore;
  life: Lifetime;
}

/** The list of statuses, whose entries open the viewer. New statuses don't disturb an open viewer. */
export function bindStatusPreview({ list, scrollers, viewState, life, isCurrent, ...more }: StatusPreviewOptions) {
  const { owner } = viewState;
  let authors: readonly AuthorStatuses[] = [];
  let seen: Set<string> | null = null;

  function label(): void {
    const entries = new Map([...list.children].map((entry) => [entry.id, entry]));
    for (const author of authors) {
      const entry = entries.get(cardId(author.id));
      if (entry) labelAuthor(entry, author, seen);
    }
  }
  const cards = mountFeedCards({ list, scrollers, life, card: authorEntry, onDrawn: label });

  async function readSeen(): Promise<void> {
    // when the marks can't be read, every status counts as new
    seen = await viewState.read().catch(() => new Set<string>());
    if (!life.ended) label();
  }
  void readSeen();

  async function markSeen(post: FeedPost): Promise<void> {
    if (seen?.has(post.id) || !(await viewState.mark(post))) return;
    seen?.add(post.id);
    if (!life.ended) label();
  }

  let viewer: HTMLDialogElement | undefined;
  life.own(() => viewer?.close());

  function open(first: FeedPost): void {
    if (life.ended || !isCurrent()) return;
    const onSeen = (post: FeedPost) => void markSeen(post).catch(unheard);
    viewer = openStatusViewer(first, { ...more, owner, authors, isCurrent, onSeen });
  }

  /** A press on an author's name opens the first new status, a press on a preview that very status. */
  function findStatus(target: EventTarget | null): FeedPost | undefined {
    const button = target instanceof Element ? target.closest<HTMLElement>('[role="button"]') : null;
    const { status, statuses } = button?.dataset ?? {};
    if (status) return authors.flatMap(({ posts }) => posts).find(({ id }) => id === status);
    const posts = authors.find(({ id }) => id === statuses)?.posts;
    return posts?.find(({ id }) => !seen?.has(id)) ?? posts?.[0];
  }

  life.listen(list, "click", ({ target }) => {
    const post = findStatus(target);
    if (post) open(post);
  });
  life.listen(list, "keydown", (event) => {
    const post = event.key === "Enter" || event.key === " " ? findStatus(event.target) : undefined;
    if (!post) return;
    // the space key would scroll the page
    event.preventDefault();
    open(post);
  });
  playMutedPreviews(list, life);

  return {
    ...cards,
    show(posts: readonly FeedPost[]): void {
      authors = groupByAuthor(posts, owner);
      cards.show(authors);
    },
  };
}
