/*
 * Draws everything on a feed screen except the publications themselves, whose containers start
 * empty. The route decides the parts. "vb" has mode buttons and a pager where the other screens
 * have a folded search. "stories" leaves out the shortcuts and folds the audience note away below
 * the list. The search form comes in ready-made, together with the filter that its label
 * describes.
 */
import { html, type Markup } from "../kit/html";
import { head } from "../kit/screen-parts";
import { type FeedMode, newestInFeed } from "../model/publication";
import { mostStatusesADay, statusHours } from "../model/status-life";
import type { SearchFilter } from "../territory/search-preferences";
import { type FeedRoute, feedScreens } from "./feed-screens";

/** The frame of a feed screen: heading, tools and search above the publications, small print below them. */

const modes: Record<FeedMode, string> = { for_you: "Для вас", following: "Подписки", new: "Новые" };

/**
 * Built once, when the module loads, and shared by the screens. A value that changes while the
 * page is open would not show up here.
 */
const reachNote = html`<p class="hint">Аудитория задаётся автором: все участники сайта или его контакты. Сторис: до ${mostStatusesADay} в день, доступны ${statusHours()}. Видео статуса — до 1 минуты 30 секунд и 15 МиБ на фрагмент. Подписка с безлимитом пока не подключена.</p>`;

/**
 * The buttons follow the order in which the modes are declared. None is marked as chosen in this
 * markup.
 */
const modeTools = html`<div class="switch" role="group" aria-label="Режим ленты">${Object.entries(modes).map(([mode, name]) => html`<button type="button" data-feed-mode="${mode}">${name}</button>`)}</div>
  <button class="icon-only" type="button" data-icon="tune" title="Мои интересы" data-feed-interests>Мои интересы</button>
  <p class="hint"><span class="glyph">🌍 </span>Публикации со всего мира · первая версия рекомендаций · подбор из ${newestInFeed} последних доступных публикаций</p>`;

/**
 * Both buttons start hidden, so no page can be turned until they are revealed.
 */
const pager = html`<nav class="pager" aria-label="Страницы ленты"><button class="secondary" type="button" data-feed-page="back" hidden>Назад</button><button class="secondary" type="button" data-feed-page="next" hidden>Дальше</button></nav>`;

/**
 * The current section is marked twice, by class for the eye and by aria-current for screen
 * readers.
 */
const shortcuts = (here: FeedRoute): Markup =>
  html`<nav class="chat-filters" aria-label="Разделы ленты">${Object.entries(feedScreens).map(
    ([route, { shortcut, sign }]) =>
      html`<button type="button" data-route="${route}"${route === here && html` class="active" aria-current="page"`}>${sign && html`<span class="glyph">${sign} </span>`}${shortcut}</button>`,
  )}</nav>`;

/** The label of the folded search, which tells when a filter is set. For statuses a phone shows another name. */
export function searchSummary(route: FeedRoute, filter: SearchFilter): Markup {
  // Any field with a truthy value counts as set. A filter of empty strings adds nothing, while a
  // single filled field adds " · настроены".
  const more = Object.values(filter).some(Boolean) && " · настроены";
  return html`<span>Поиск и фильтры${more}</span>${route === "stories" && html`<span>Поиск и территория${more}</span>`}`;
}

const search = (route: FeedRoute, filter: SearchFilter, form: Markup): Markup =>
  html`<details${route === "stories" && html` data-status-search="true"`}><summary>${searchSummary(route, filter)}</summary>${form}</details>`;

/** `form` is the search form, last sent with `filter`. */
export function feedFrame(route: FeedRoute, filter: SearchFilter, form: Markup): Markup {
  // A screen without a kind has nothing to publish, so its heading gets no button.
  const { title, kind } = feedScreens[route];
  const isStatuses = route === "stories";
  return html`<section class="feed" data-feed="${route}">
    ${head(title, kind && html`<button class="primary" type="button" data-icon="plus" data-compose-post="${kind}"><span class="glyph">＋ </span>Опубликовать</button>`)}
    ${!isStatuses && shortcuts(route)}
    ${route === "vb" ? modeTools : search(route, filter, form)}
    ${!isStatuses && reachNote}
    <div class="feed-list">
      <div class="pins" hidden></div>
      <div class="posts"></div>
      <div></div>
      ${route === "vb" && pager}</div>
    ${isStatuses && html`<details><summary>О статусах</summary>${reachNote}</details>`}</section>`;
}
