import type { Markup } from "../kit/html";
import { patchList } from "../kit/keyed-list";
import { createLifetime, type Lifetime } from "../kit/lifetime";
import { cardId } from "./feed-card";
import type { FeedPost } from "./feed-post";
import { openStatusScreen, type StatusScreen } from "./status-screen";

export interface StatusCardsOptions extends Omit<StatusScreen, "posts"> {
  list: HTMLElement;
  card: (post: FeedPost) => Markup;
}

/**
 * The cards of the statuses. The viewer joins them by author, so other statuses mean other cards. They wait until nothing
 * lies over the screen: whoever watches a status, or writes an answer to one, goes on undisturbed.
 */
export function mountStatusCards({ list, card, ...screen }: StatusCardsOptions) {
  let drawn: readonly FeedPost[] = [];
  let cards: Lifetime | undefined;
  let isExpected = true;
  let waiting: readonly FeedPost[] | null = null;

  const isCovered = () => document.querySelector("dialog[open]") !== null;
  const isSameCard = (one: FeedPost, other?: FeedPost) =>
    one.id === other?.id && one.name === other.name && one.city === other.city;
  const hasSameCards = (posts: readonly FeedPost[]) =>
    posts.length === drawn.length && posts.every((post, index) => isSameCard(post, drawn[index]));

  /** The viewer has put them in an order of its own. */
  function update(posts: readonly FeedPost[]): void {
    const known = new Map(posts.map((post) => [cardId(post.id), post]));
    const inPlace = [...list.children].flatMap(({ id }) => known.get(id) ?? []);
    patchList(list, inPlace, "id", ({ id }) => cardId(id), card, Object.is);
  }

  function draw(posts: readonly FeedPost[]): void {
    cards?.end();
    cards = createLifetime();
    list.replaceChildren();
    patchList(list, posts, "id", ({ id }) => cardId(id), card);
    const { life, isCurrent } = { life: cards, isCurrent: screen.isCurrent };
    openStatusScreen({ ...screen, posts, life, isCurrent: () => !life.ended && isCurrent() });
  }

  function show(posts: readonly FeedPost[]): void {
    waiting = null;
    if (!isExpected && hasSameCards(posts)) update(posts);
    else if (isCovered()) {
      waiting = posts;
      return;
    } else {
      isExpected = false;
      draw(posts);
    }
    drawn = posts;
  }

  screen.life.own(() => cards?.end());
  screen.life.listen(document, "close", () => waiting && screen.isCurrent() && show(waiting), { capture: true });

  return {
    show,
    /** What is shown next is drawn as a whole, with everything else that the screen has. */
    expect(): void {
      isExpected = true;
    },
  };
}
