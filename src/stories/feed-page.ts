/*
 * Opens one feed screen and keeps its list in step with the server. The frame goes into `main`,
 * then each reading runs from `path` through `readReply` to `showPosts`, which arranges the posts
 * and updates the cards, the empty text, the pins and the paging buttons. `shown` holds the last
 * list before arranging. `path` takes `filter` and `place` as they are when it is called, so both
 * must be set before a refresh.
 */
import type { App } from "../app/app";
import { createListRest } from "../forms/list-rest";
import { createServerList, type OwnChanges } from "../forms/server-list";
import { unheard } from "../kit/faults";
import { elementOf, fill } from "../kit/html";
import { patchList } from "../kit/keyed-list";
import { awaitPhotos } from "../kit/late-photos";
import { createLifetime, type Lifetime } from "../kit/lifetime";
import { partsOf } from "../kit/parts";
import { isRecord, statusOf } from "../kit/records";
import { keepSame } from "../kit/same-data";
import { sayFound } from "../kit/say";
import { loading, showEmpty } from "../kit/screen-parts";
import { bindSearch, filterForm } from "../territory/search-form";
import { readFilter } from "../territory/search-preferences";
import { query as searchQuery } from "../territory/search-query";
import { pinnedCard, postCard } from "./feed-card";
import { mountFeedCards, type ReadingPlace } from "./feed-cards";
import { feedFrame, searchSummary } from "./feed-frame";
import { bindFeedMedia } from "./feed-media";
import { type FeedPost, readPosts } from "./feed-post";
import { type FeedPlace, type FeedRoute, feedScreens } from "./feed-screens";
import { openStatusScreen } from "./status-screen";

type Posts = readonly FeedPost[];

/**
 * `route` goes with the posts because a change is told the route of the list it is applied to, and
 * may treat the saved list differently from the others.
 */
export interface ShownPosts {
  route: FeedRoute;
  posts: Posts;
  /** Where the next recommendations begin; null at their end. */
  next: number | null;
}

const nothing = showEmpty("Пока нет публикаций", "Начните общение первым.");
const nothingSaved = showEmpty("Пока нет публикаций", "Здесь будет то, что вы сохраните из ленты.");

/** Recommendations per page. */
const pageSize = 30;

/** Screens that sort or filter what the service returns. */
const arrange: Partial<Record<FeedRoute, (posts: Posts) => Posts>> = {
  // `pinned` may be true, 1, 0 or absent, hence the double conversion. Pinned posts lead, newest
  // first within each group: pinned ones of 1000 and 5000 and a plain one of 9000 come out as
  // 5000, 1000, 9000.
  myposts: (posts) =>
    posts.toSorted((a, b) => Number(Boolean(b.pinned)) - Number(Boolean(a.pinned)) || b.created - a.created),
  // a post that is no longer saved leaves at once
  saved: (posts) => posts.filter(({ saved }) => saved !== false),
};

export interface FeedPageOptions {
  owner: string;
  route: FeedRoute;
  place: FeedPlace;
  /** The user's own changes, shared by all feed screens. */
  own: OwnChanges<ShownPosts>;
  /** Where the reader left this screen, when he returns to it. */
  readingPlace?: ReadingPlace | null | undefined;
}

/** One feed screen. A refresh keeps the reader's place, playing videos and typed text. */
export function openFeedPage(app: App, { owner, route, place, own, readingPlace = null }: FeedPageOptions) {
  const { main, api } = app;
  const life: Lifetime = createLifetime();
  const profile = app.state.me?.profile ?? null;
  let filter = readFilter(owner, route);
  const root = elementOf(feedFrame(route, filter, filterForm({ scope: route, filter, profile })));
  const part = partsOf(root);
  const [pane, pins, list] = [part(".feed-list"), part(".pins"), part(".posts")];
  // False once the page's life has ended, its root has left the document or another account has
  // signed in, so an answer that comes late can be told from one that still has its screen.
  const isCurrent = () => !life.ended && root.isConnected && app.getOwner() === owner;
  let shown: ShownPosts = { route, posts: [], next: null };
  // Used up by the first `showPosts`, so a later refresh doesn't throw the reader back to the old
  // place.
  let placeToFind = readingPlace;

  main.replaceChildren(root);
  root.querySelector(".chat-filters > .active")?.scrollIntoView({ block: "nearest", inline: "center" });
  awaitPhotos(root, life);
  // the map in the fold had no size until now, and measures itself on "resize"
  root.querySelector("[data-status-search]")?.addEventListener("toggle", () => dispatchEvent(new Event("resize")));
  const card = (post: FeedPost) => postCard(post, owner, route);
  const scrollers = [main, pane];
  // `onEnded` is hoisted, so it can be passed here, but it uses `publications`, which is declared
  // further down: it must not be called before that line has run.
  const statuses =
    route === "stories" ? openStatusScreen({ app, owner, root, list, scrollers, life, isCurrent, onEnded }) : null;
  const cards = statuses ?? mountFeedCards({ list, scrollers, card, life });
  if (!statuses) life.own(bindFeedMedia({ root, isCurrent }).destroy);

  function path(): string {
    // Recommendations give `feed?mode=for_you&offset=30`; saved posts give
    // `posts?kind=post&saved=1`, followed by the pairs the search adds.
    const { query } = feedScreens[route];
    if (!query) return `feed?${new URLSearchParams({ mode: place.mode, offset: String(place.offset) })}`;
    return `posts?${new URLSearchParams([...Object.entries(query), ...searchQuery(route, filter, profile)])}`;
  }

  function readReply(reply: unknown): ShownPosts {
    // A reply is either a bare list or a record with `items` and `next_offset`. A bare list names
    // no next page, so `next` becomes null.
    const isPage = isRecord(reply);
    const posts = keepSame(shown.posts, readPosts(isPage ? reply.items : reply));
    return { route, posts, next: isPage && typeof reply.next_offset === "number" ? reply.next_offset : null };
  }

  function markTools(): void {
    for (const button of root.querySelectorAll<HTMLElement>("[data-feed-mode]"))
      button.ariaPressed = String(button.dataset.feedMode === place.mode);
    // At offset 0 with a next offset of 30 only the forward button shows; at offset 30 with no
    // next one, only the way back.
    for (const button of root.querySelectorAll<HTMLElement>("[data-feed-page]"))
      button.hidden = button.dataset.feedPage === "back" ? place.offset === 0 : shown.next === null;
  }
  markTools();

  function showPins(posts: Posts): void {
    const pinned = posts.filter((post) => post.pinned && post.kind !== "story");
    patchList(pins, pinned, "data-scroll-post", ({ id }) => id, pinnedCard, Object.is);
    pins.hidden = pinned.length === 0;
  }

  function showPosts(next: ShownPosts): void {
    shown = next;
    // Emptiness is judged after arranging: when the last saved post is unsaved, the filter leaves
    // none and the text for an empty list appears.
    const posts = arrange[route]?.(next.posts) ?? next.posts;
    cards.show(posts);
    rest.show(posts.length === 0 && (route === "saved" ? nothingSaved : nothing));
    if (route === "myposts") showPins(posts);
    markTools();
    if (placeToFind) cards.returnTo(placeToFind);
    placeToFind = null;
  }

  const publications = createServerList<ShownPosts>({
    api,
    owner,
    path,
    read: readReply,
    show: showPosts,
    isCurrent,
    own,
  });

  function onEnded(ids: ReadonlySet<string>): void {
    const withoutThem = (all: ShownPosts) => ({ ...all, posts: all.posts.filter(({ id }) => !ids.has(id)) });
    // The write does nothing, so ended statuses leave the list without a request of their own.
    void publications.change(withoutThem, async () => undefined);
  }

  const rest = createListRest({
    place: list.nextElementSibling as HTMLElement,
    loading: loading("Загружаем публикации…"),
    read: publications.refresh,
    isCurrent,
  });

  async function refresh(): Promise<boolean> {
    statuses?.resume();
    return rest.refresh();
  }

  const form = root.querySelector<HTMLFormElement>("#searchForm");
  if (form)
    bindSearch(form, {
      app,
      scope: route,
      owner,
      life,
      async redraw(wanted) {
        filter = wanted;
        fill(form.previousElementSibling as Element, searchSummary(route, filter));
        return refresh();
      },
      sayResult: () => sayFound(shown.posts.length),
    });

  /** Opens other recommendations. When they can't be loaded, the current ones stay. */
  async function turn(next: Partial<FeedPlace>): Promise<void> {
    // `place` is the caller's object and changes before the answer is known, so a copy is kept for
    // the way back. If a new mode fails to load from offset 30, the old mode and 30 return, and
    // the caller gets the error.
    const before = { ...place };
    Object.assign(place, next);
    markTools();
    try {
      await publications.refresh();
    } catch (error) {
      Object.assign(place, before);
      markTools();
      throw error;
    }
    cards.showFromTop();
  }

  return {
    route,
    owner,
    life,
    isCurrent,
    turn,
    refresh,
    // Going back stops at 0: from offset 10 it gives 0, not -20. Going forward takes the offset
    // the server named, or the present one at the end of the list.
    turnPage: (isBack: boolean): Promise<void> =>
      turn({ offset: isBack ? Math.max(0, place.offset - pageSize) : (shown.next ?? place.offset) }),

    find: (id: string): FeedPost | undefined => shown.posts.find((post) => post.id === id),
    /** Shows a change at once, and takes it back when `write` fails. */
    async change(apply: (posts: Posts, route: FeedRoute) => Posts, write: () => Promise<unknown>): Promise<void> {
      await publications.change((all) => ({ ...all, posts: apply(all.posts, all.route) }), write);
    },
    /** Reads the list again when the server doesn't find a post: it was deleted, or is shown to fewer people. */
    followRefusal(error: unknown): void {
      if (statusOf(error) === 404) refresh().catch(unheard);
    },
    readingPlace: (): ReadingPlace | null => cards.readingPlace(),
  };
}

export type FeedPage = ReturnType<typeof openFeedPage>;
