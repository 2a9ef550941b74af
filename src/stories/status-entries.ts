import { elementOf, html } from "../kit/html";
import { cardId } from "./feed-card";
import type { FeedPost } from "./feed-post";

/** The list of statuses: one line per author, which says how many of his are new. */

export interface StatusItem {
  post: FeedPost;
  /** Its card, which has the buttons for it. Only the first one of an author is to be seen. */
  card: HTMLElement;
  /** The photo, the film, or what stands for a text. */
  preview: HTMLElement;
}

/** What somebody has published, the oldest first. */
export interface AuthorStatuses {
  isOwn: boolean;
  items: readonly StatusItem[];
}

const previewNames: Record<string, string> = {
  VIDEO: "Открыть статус со звуком",
  IMG: "Открыть фото статуса",
};

/** Own ones first, then who has published last. */
export function groupByAuthor(posts: readonly FeedPost[], owner: string): FeedPost[][] {
  const authors = [...new Set(posts.map(({ author }) => author))];
  const groups = authors.map((author) =>
    posts.filter((post) => post.author === author).toSorted((one, other) => one.created - other.created),
  );
  const isOwn = (group: FeedPost[]) => Number(group[0]?.author === owner);
  const newest = (group: FeedPost[]) => group.at(-1)?.created ?? 0;
  return groups.toSorted((one, other) => isOwn(other) - isOwn(one) || newest(other) - newest(one));
}

function makeButton(element: HTMLElement, label: string): void {
  element.role = "button";
  element.tabIndex = 0;
  element.ariaLabel = label;
}

/** What the card shows of its status. */
function preparePreview(card: HTMLElement): HTMLElement {
  const media = card.querySelector<HTMLElement>(":scope > :is(img, video)");
  const preview = media ?? elementOf(html`<div class="status-tile" data-guest>Текст</div>`);
  if (!media) card.append(preview);
  makeButton(preview, previewNames[preview.tagName] ?? "Открыть текст статуса");
  if (preview instanceof HTMLVideoElement) Object.assign(preview, { muted: true, loop: true });
  return preview;
}

/** Turns the cards of a list into one entry per author, in the order in which they are watched. */
export function joinByAuthor(list: HTMLElement, posts: readonly FeedPost[], owner: string): AuthorStatuses[] {
  const cards = new Map([...list.querySelectorAll<HTMLElement>(".post")].map((card) => [card.id, card]));
  list.classList.add("by-author");
  return groupByAuthor(posts, owner).map((group) => {
    const items = group.flatMap((post) => {
      const card = cards.get(cardId(post.id));
      return card ? [{ post, card, preview: preparePreview(card) }] : [];
    });
    list.append(...items.map(({ card }) => card));
    for (const { card } of items.slice(1)) card.hidden = true;
    const isOwn = group[0]?.author === owner;
    const head = items[0]?.card.querySelector<HTMLElement>(".post-head");
    if (head) makeButton(head, isOwn ? "Мои статусы" : `Статусы: ${group[0]?.name || "Собеседник"}`);
    // its place is there before the device has told what was seen
    head?.querySelector("div")?.append(elementOf(html`<small data-status-viewed>\u00a0</small>`));
    return { isOwn, items };
  });
}

/** `seen`: the ids of what was watched on this device. */
export function labelAuthor({ isOwn, items }: AuthorStatuses, seen: ReadonlySet<string>): void {
  const fresh = isOwn ? 0 : items.filter(({ post }) => !seen.has(post.id)).length;
  const text = isOwn ? "Мой статус" : fresh > 0 ? `Новый статус · ${fresh} из` : "Просмотрено на этом устройстве";
  const head = items[0]?.card.querySelector(".post-head");
  head?.querySelector(".avatar")?.setAttribute("data-ring", fresh > 0 ? "new" : "seen");
  const label = head?.querySelector("[data-status-viewed]");
  if (label) label.textContent = `${text}${fresh > 0 ? " " : " · "}${items.length}`;
}
