/*
 * Builds the markup of a publication, as a full article in a list or as a small tile for a pinned
 * one. The article is put together from smaller pieces: media, audience line, counters and text
 * buttons, where false stands for a piece with nothing to show. Nothing here listens for clicks.
 * The buttons carry an action's name and the publication's id in data attributes, and those names
 * have to match the keys that the post actions look up.
 */
import { cutText } from "../kit/cut-text";
import { date, initials } from "../kit/formats";
import { html, type Markup } from "../kit/html";
import { type FeedPost, isVideo, mediaAddress } from "./feed-post";
import type { FeedRoute } from "./feed-screens";

/** The card of a publication: its text, its photo or video, and its buttons. */

/** The id of a card's element. */
export const cardId = (id: string): string => `post-${id}`;

function material(post: FeedPost): Markup | false {
  if (!post.media) return false;
  const source = mediaAddress(post.media);
  // With preload="none" a list of videos downloads no film before it is pressed. The
  // data-feed-media attribute is what bindFeedMedia selects by, so a video without it would escape
  // the one-at-a-time rule.
  return isVideo(post)
    ? html`<video src="${source}" data-feed-media controls playsinline preload="none" aria-label="Видео публикации — нажмите воспроизвести"></video>`
    : html`<img src="${source}" loading="lazy" decoding="async" alt="Материал публикации">`;
}

/**
 * Only the two contact values count as restricted. A missing or new value reads as open to all, so
 * another restricted audience has to be added here as well.
 */
const isForAll = ({ audience }: FeedPost) => audience !== "contacts" && audience !== "contacts_except";

function reach(post: FeedPost): string {
  const audience = isForAll(post) ? "Для всех участников" : "Для контактов автора";
  return post.expires ? `${audience} · Показ до ${date(post.expires)}` : audience;
}

/** "1 284" */
const grouped = (count = 0): string => String(count).replace(/\B(?=(\d{3})+$)/g, "\u00a0");

/**
 * The defaults make a missing liked or saved come out as aria-pressed="false" instead of
 * "undefined", and a missing number is shown as 0. The aria-describedby id points to the author's
 * name in the header drawn by postCard, which tells apart buttons that read the same on many
 * cards.
 */
function counts({ id, liked = false, likes, comments, saved = false }: FeedPost): Markup {
  const action = (name: string) =>
    html`type="button" data-post-action="${name}" data-post-id="${id}" aria-describedby="by-${id}"`;
  return html`<div class="post-counts">
    <button ${action("like")} data-icon="heart" aria-label="Нравится · ${grouped(likes)}" aria-pressed="${String(liked)}"><span class="glyph">${liked ? "♥" : "♡"} </span>${grouped(likes)}</button>
    <button ${action("comments")} data-icon="chats">Ответы · ${grouped(comments)}</button>
    <button ${action("save")} class="icon-only" data-icon="star" title="Сохранить" aria-pressed="${String(saved)}"><span class="glyph">${saved ? "★" : "☆"} </span>Сохранить</button>
    <button ${action("repost")} class="icon-only" data-icon="repost" title="Репост">Репост</button></div>`;
}

function links(post: FeedPost, owner: string, route: FeedRoute): Markup | false {
  const { id, author, kind, pinned, following } = post;
  const action = (name: string, text: string | Markup, danger = false) =>
    html`<button class="text-button${danger && " danger"}" type="button" data-post-action="${name}" data-post-id="${id}" aria-describedby="by-${id}">${text}</button>`;
  const pin = pinned ? html`<span class="glyph">⚑ </span>Открепить` : "Закрепить в сетке · до 3";
  // A story can go to the highlights but not be pinned, and for other kinds it is the reverse.
  // Both can be deleted.
  const own = () => [
    kind === "story" && action("highlight", "В Актуальное"),
    action("delete", "Удалить", true),
    kind !== "story" && action("pin", pin),
  ];
  const foreign = () => [
    ...(route === "vb"
      ? [
          action("follow", following ? "Отписаться" : "Подписаться"),
          action("hide", "Не интересно"),
          action("mute", "Скрыть автора"),
        ]
      : []),
    post.allow_messages === true &&
      html`<button class="text-button" type="button" data-peer="${author}" aria-describedby="by-${id}">Написать автору</button>`,
  ];
  // Conditions that don't hold leave false in the list. Another person's post outside "vb" that
  // takes no messages gives [false], which filters down to nothing, so no empty row is drawn.
  const buttons = (author === owner ? own() : foreign()).filter((button) => button !== false);
  return buttons.length > 0 && html`<div class="text-actions">${buttons}</div>`;
}

export function postCard(post: FeedPost, owner: string, route: FeedRoute): Markup {
  const { id, author, name = "", city, created, body, topic, reason, shared_id } = post;
  // Empty parts are dropped before joining, so a repost without a city reads "date · репост" with
  // no stray dot in front.
  const line = [city, date(created), shared_id && "репост"].filter(Boolean).join(" · ");
  const why = route === "vb" && [topic, reason].filter(Boolean).join(" · ");
  return html`<article class="post" id="${cardId(id)}">
    <header class="post-head"><span class="avatar" data-peer-avatar="${author}" aria-hidden="true">${initials(name)}</span><div><b id="by-${id}" dir="auto">${name}</b><small>${line}</small></div></header>
    ${body && html`<p class="post-body" dir="auto">${body}</p>`}
    ${why && html`<p class="post-note">${why}</p>`}
    ${material(post)}
    <p class="post-note">${reach(post)}</p>
    ${counts(post)}
    ${links(post, owner, route)}</article>`;
}

/** A tile in the grid of an author's pinned publications. */
export function pinnedCard(post: FeedPost): Markup {
  // Stays empty for a post without media. The preview is then not built, and the tile shows a note
  // sign instead.
  const source = post.media && mediaAddress(post.media);
  const preview = () =>
    isVideo(post)
      ? html`<video src="${source}" data-feed-media muted playsinline preload="metadata"></video>`
      : html`<img src="${source}" loading="lazy" alt="Закреплённая публикация">`;
  return html`<button class="pinned-post" type="button" data-scroll-post="${post.id}">
    <b class="icon-only" data-icon="pin"><span class="glyph">⚑ </span>Закреплено</b>${source ? preview() : html`<i class="icon-only" data-icon="note" aria-hidden="true">▧</i>`}<span dir="auto">${cutText(post.body, 65)}</span></button>`;
}
