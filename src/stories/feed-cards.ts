import type { Markup } from "../kit/html";
import { patchList } from "../kit/keyed-list";
import type { Lifetime } from "../kit/lifetime";
import { cardId } from "./feed-card";
import type { FeedPost } from "./feed-post";

/** A list starts with a few cards and grows as the reader nears its end: cards that nobody sees cost nothing. */
const firstCards = 6;
const cardsAtOnce = 12;
const nearEndPx = 1500;
const framesToSettle = 3;

/** A reader's place in a list: the topmost visible card, and how far below the edge it begins, in px. */
export interface ReadingPlace {
  id: string;
  top: number;
}

export interface FeedCardsOptions<Item> {
  list: HTMLElement;
  /** On a phone the whole screen scrolls, on a wide one only the list beside its tools. */
  scrollers: readonly HTMLElement[];
  card: (item: Item) => Markup;
  life: Lifetime;
  /** Called after each drawing, which may have added cards. */
  onDrawn?: () => void;
}

/** The cards of a screen. Drawing again leaves unchanged cards alone, so that their videos play on. */
export function mountFeedCards<Item extends { id: string } = FeedPost>({
  list,
  scrollers,
  card,
  life,
  onDrawn,
}: FeedCardsOptions<Item>) {
  let posts: readonly Item[] = [];
  let limit = firstCards;

  const view = () => (scrollers[0] ?? list).getBoundingClientRect();
  const cardOf = (id: string) => list.querySelector(`#${CSS.escape(cardId(id))}`);

  function drawCards(): void {
    patchList(list, posts.slice(0, limit), "id", ({ id }) => cardId(id), card, Object.is);
    onDrawn?.();
    // the first cards are shown before more are drawn
    if (limit < posts.length) requestAnimationFrame(drawFurther);
  }

  function drawFurther(): void {
    if (life.ended || limit >= posts.length) return;
    if (list.getBoundingClientRect().bottom - view().bottom > nearEndPx) return;
    limit += cardsAtOnce;
    drawCards();
  }

  /** Repeated for a few frames, because cards get their real height only when they come near the view. */
  function moveTo(place: ReadingPlace, frames: number): void {
    const card = life.ended ? null : cardOf(place.id);
    if (!card) return;
    // only one of the scrollers can move
    for (const scroller of scrollers) scroller.scrollTop += card.getBoundingClientRect().top - view().top - place.top;
    if (frames > 0) requestAnimationFrame(() => moveTo(place, frames - 1));
  }

  for (const scroller of scrollers) life.listen(scroller, "scroll", drawFurther, { passive: true });

  return {
    show(next: readonly Item[]): void {
      posts = next;
      drawCards();
    },

    showFromTop(): void {
      for (const scroller of scrollers) scroller.scrollTop = 0;
      limit = firstCards;
      drawCards();
    },

    readingPlace(): ReadingPlace | null {
      const { top: edge } = view();
      const seen = [...list.children].find((element) => element.getBoundingClientRect().bottom > edge);
      const post = posts.find(({ id }) => cardId(id) === seen?.id);
      return seen && post ? { id: post.id, top: seen.getBoundingClientRect().top - edge } : null;
    },

    returnTo(place: ReadingPlace): void {
      limit = Math.max(limit, posts.findIndex(({ id }) => id === place.id) + cardsAtOnce);
      drawCards();
      moveTo(place, framesToSettle);
    },
  };
}
