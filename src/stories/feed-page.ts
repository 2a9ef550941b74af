import { readFilter, saveFilter } from "../forms/search-filter";
import { searchForm, settle } from "../forms/search-screen";
import { createServerList } from "../forms/server-list";
import { elementOf, html, type Markup } from "../kit/html";
import { patchList } from "../kit/keyed-list";
import { createLifetime, type Lifetime } from "../kit/lifetime";
import { isRecord, messageOf } from "../kit/records";
import { keepSame } from "../kit/same-data";
import { head, showEmpty } from "../kit/screen-parts";
import type { App } from "../shell/app";
import { cardId, pinnedCard, postCard } from "./feed-card";
import { bindFeedMedia } from "./feed-media";
import { type FeedPost, readPosts } from "./feed-post";
import { type FeedMode, type FeedPlace, type FeedRoute, feedScreens } from "./feed-screens";
import { mountStatusCards } from "./status-cards";

/** One of the screens of publications. Drawn anew it keeps its place, what plays in it and what was typed. */

type Posts = readonly FeedPost[];

interface Shown {
  posts: Posts;
  /** Where the next recommendations begin; null at their end. */
  next: number | null;
}

const pageSize = 30;

const modes: [FeedMode, string][] = [
  ["for_you", "Для вас"],
  ["following", "Подписки"],
  ["new", "Новые"],
];

const reachNote =
  "Аудитория задаётся автором: все участники сайта или его контакты. Сторис: до 5 в день, доступны 24 часа. Видео статуса — до 1 минуты 30 секунд и 15 МиБ на фрагмент. Подписка с безлимитом пока не подключена.";

function shortcuts(route: FeedRoute): Markup {
  const buttons = Object.entries(feedScreens).map(
    ([name, { shortcut, sign }]) =>
      html`<button type="button" data-route="${name}"${name === route && html` class="active" aria-current="page"`}>${sign && html`<span class="glyph">${sign} </span>`}${shortcut}</button>`,
  );
  return html`<nav class="chat-filters" aria-label="Разделы ленты">${buttons}</nav>`;
}

const recommendationTools = html`<div class="switch" role="group" aria-label="Режим ленты">${modes.map(([mode, name]) => html`<button type="button" data-feed-mode="${mode}">${name}</button>`)}</div>
  <button class="icon-only" type="button" data-icon="tune" title="Мои интересы" data-feed-interests>Мои интересы</button>
  <p class="hint"><span class="glyph">🌍 </span>Публикации со всего мира · первая версия рекомендаций · подбор из 300 последних доступных публикаций</p>`;

function frame(route: FeedRoute, owner: string): Markup {
  const { title, kind } = feedScreens[route];
  const filter = readFilter(owner, route);
  const isFiltered = Object.values(filter).some(Boolean);
  return html`<section class="feed" data-feed="${route}">
    ${head(title, kind && html`<button class="primary" type="button" data-icon="plus" data-compose-post="${kind}"><span class="glyph">＋ </span>Опубликовать</button>`)}
    ${route !== "stories" && shortcuts(route)}
    ${route === "vb" ? recommendationTools : html`<details${isFiltered && html` open`}><summary>Поиск и фильтры</summary>${searchForm(filter)}</details>`}
    ${route !== "stories" && html`<p class="hint">${reachNote}</p>`}
    <div class="feed-list" aria-busy="true"><p role="status">Загружаем публикации…</p>
      <div class="pins" hidden></div><div class="posts"></div><div hidden>${showEmpty("Пока нет публикаций", "Начните общение первым.")}</div>
      ${route === "vb" && html`<nav class="pager" aria-label="Страницы ленты"><button class="secondary" type="button" data-feed-page="back" hidden>Назад</button><button class="secondary" type="button" data-feed-page="next" hidden>Дальше</button></nav>`}</div>
    ${route === "stories" && html`<details class="about"><summary>О статусах</summary><p class="hint">${reachNote}</p></details>`}</section>`;
}

function pinnedFirst(posts: Posts): Posts {
  return posts.toSorted((a, b) => Number(Boolean(b.pinned)) - Number(Boolean(a.pinned)) || b.created - a.created);
}

export interface FeedPage {
  readonly route: FeedRoute;
  readonly owner: string;
  readonly life: Lifetime;
  isCurrent(): boolean;
  /** The newest that the service has, by the place and the words that are chosen now. */
  refresh(): Promise<void>;
  find(id: string): FeedPost | undefined;
  /** What somebody does is seen at once; it goes back when `write` fails. */
  change(apply: (posts: Posts) => Posts, write: () => Promise<unknown>): Promise<void>;
  /** Goes to other recommendations, or stays where it is when they can't be had. */
  turn(place: Partial<FeedPlace>): Promise<void>;
  turnPage(isBack: boolean): Promise<void>;
}

export function openFeedPage(app: App, owner: string, route: FeedRoute, place: FeedPlace): FeedPage {
  const { main, notice } = app;
  const life = createLifetime();
  const root = elementOf(frame(route, owner));
  const part = <Kind extends HTMLElement>(selector: string) => root.querySelector(selector) as Kind;
  const [pane, pins, list] = [part(".feed-list"), part(".pins"), part(".posts")];
  const isCurrent = () => !life.ended && root.isConnected && app.getOwner() === owner;
  let shown: Shown = { posts: [], next: null };

  const card = (post: FeedPost) => postCard(post, owner, route);
  const statuses = route === "stories" ? mountStatusCards({ app, owner, root, list, card, life, isCurrent }) : null;

  function path(): string {
    const { query } = feedScreens[route];
    if (!query) return `feed?${new URLSearchParams({ mode: place.mode, offset: String(place.offset) })}`;
    const fields = Object.entries(readFilter(owner, route)).filter(([, value]) => value !== "");
    return `posts?${new URLSearchParams([...Object.entries(query), ...fields])}`;
  }

  function read(reply: unknown): Shown {
    const isPage = isRecord(reply);
    const posts = keepSame(shown.posts, readPosts(isPage ? reply.items : reply));
    return { posts, next: isPage && typeof reply.next_offset === "number" ? reply.next_offset : null };
  }

  function markTools(): void {
    for (const button of root.querySelectorAll<HTMLElement>("[data-feed-mode]"))
      button.ariaPressed = String(button.dataset.feedMode === place.mode);
    for (const button of root.querySelectorAll<HTMLElement>("[data-feed-page]"))
      button.hidden = button.dataset.feedPage === "back" ? place.offset === 0 : shown.next === null;
  }

  function show(next: Shown): void {
    shown = next;
    pane.ariaBusy = null;
    pane.querySelector(":scope > [role=status]")?.remove();
    const posts = {
      myposts: pinnedFirst,
      // what is taken out of it goes at once
      saved: (all: Posts) => all.filter(({ saved }) => saved !== false),
    };
    const cards = route in posts ? posts[route as keyof typeof posts](next.posts) : next.posts;
    if (statuses) statuses.show(cards);
    else patchList(list, cards, "id", ({ id }) => cardId(id), card, Object.is);
    (list.nextElementSibling as HTMLElement).hidden = cards.length > 0;
    if (route === "myposts") {
      const pinned = cards.filter((post) => post.pinned && post.kind !== "story");
      patchList(pins, pinned, "data-scroll-post", ({ id }) => id, pinnedCard, Object.is);
      pins.hidden = pinned.length === 0;
    }
    markTools();
  }

  const publications = createServerList<Shown>({ api: app.api, owner, path, read, show, isCurrent });

  main.replaceChildren(root);
  markTools();
  if (!statuses) {
    const media = bindFeedMedia({ root, isCurrent });
    life.own(media.destroy);
  }
  const form = root.querySelector<HTMLFormElement>("#searchForm");
  if (form)
    form.onsubmit = (event) => {
      event.preventDefault();
      saveFilter(owner, route, settle(form));
      publications.refresh().catch((error: unknown) => isCurrent() && notice(messageOf(error)));
    };

  async function turn(next: Partial<FeedPlace>): Promise<void> {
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
    for (const scroller of [main, pane]) scroller.scrollTop = 0;
  }

  return {
    ...{ route, owner, life, isCurrent, turn },

    async refresh() {
      statuses?.expect();
      await publications.refresh();
    },
    find: (id) => shown.posts.find((post) => post.id === id),
    async change(apply, write) {
      await publications.change(({ posts, next }) => ({ posts: apply(posts), next }), write);
    },
    turnPage: (isBack) =>
      turn({ offset: isBack ? Math.max(0, place.offset - pageSize) : (shown.next ?? place.offset) }),
  };
}
