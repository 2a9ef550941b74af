import { date, initials } from "../kit/formats";
import { html, type Markup } from "../kit/html";
import { cardId } from "./feed-card";
import { type FeedPost, isVideo, mediaAddress } from "./feed-post";

/** The list of statuses: one entry for each author, with the number of new ones. */

export interface AuthorStatuses {
  /** The author's account id. */
  id: string;
  isOwn: boolean;
  /** The oldest first, as they are watched. */
  posts: readonly [FeedPost, ...FeedPost[]];
}

/** The user's own statuses come first, then the authors who published last. */
export function groupByAuthor(posts: readonly FeedPost[], owner: string): AuthorStatuses[] {
  const byAuthor = new Map<string, [FeedPost, ...FeedPost[]]>();
  for (const post of posts.toSorted((one, other) => one.created - other.created)) {
    const known = byAuthor.get(post.author);
    if (known) known.push(post);
    else byAuthor.set(post.author, [post]);
  }
  const newest = ({ posts }: AuthorStatuses) => posts.at(-1)?.created ?? 0;
  return Array.from(byAuthor, ([id, own]) => ({ id, isOwn: id === owner, posts: own })).sort(
    (one, other) => Number(other.isOwn) - Number(one.isOwn) || newest(other) - newest(one),
  );
}

/** The city and the time of a status. */
export const lineOf = ({ city, created }: FeedPost): string => [city, date(created)].filter(Boolean).join(" · ");

function preview(post: FeedPost): Markup {
  const button = (label: string) =>
    html`role="button" tabindex="0" data-status="${post.id}" aria-label="${label}" aria-describedby="author-${post.author}"`;
  if (!post.media) return html`<div class="status-tile" ${button("Открыть текст статуса")}>Текст</div>`;
  const source = mediaAddress(post.media);
  return isVideo(post)
    ? html`<video src="${source}" muted loop playsinline preload="none" ${button("Открыть статус со звуком")}></video>`
    : html`<img src="${source}" loading="lazy" decoding="async" ${button("Открыть фото статуса")}>`;
}

/** `labelAuthor` adds what was seen, so that the entry isn't drawn again and keeps its author's photo. */
export function authorEntry({ id, isOwn, posts: [first] }: AuthorStatuses): Markup {
  const { name = "" } = first;
  return html`<article class="post status-entry" id="${cardId(id)}">
    <div class="post-head" role="button" tabindex="0" data-statuses="${id}" aria-describedby="viewed-${id}"><span class="avatar" data-peer-avatar="${id}" aria-hidden="true">${initials(name)}</span><div><span class="unseen">${isOwn ? "Мои статусы" : "Статусы"}: </span><b id="author-${id}" dir="auto">${name || "Собеседник"}</b><small aria-hidden="true">${lineOf(first)}</small><small id="viewed-${id}" data-status-viewed aria-hidden="true"></small></div></div>
    ${preview(first)}</article>`;
}

/** `seen`: the ids of the statuses watched on this device; null until they are loaded. */
export function labelAuthor(entry: Element, author: AuthorStatuses, seen: ReadonlySet<string> | null): void {
  const { isOwn, posts } = author;
  const fresh = isOwn || !seen ? 0 : posts.filter(({ id }) => !seen.has(id)).length;
  const state = isOwn ? "Мой статус" : fresh > 0 ? "Новый статус" : "Просмотрено на этом устройстве";
  const count = fresh > 0 ? `${fresh} из ${posts.length}` : posts.length;
  entry.querySelector(".avatar")?.setAttribute("data-ring", fresh > 0 ? "new" : "seen");
  const label = entry.querySelector("[data-status-viewed]");
  // an empty line keeps its height until the text is known
  const text = isOwn || seen ? `${state} · ${count}` : "\u00a0";
  if (label && label.textContent !== text) label.textContent = text;
}
