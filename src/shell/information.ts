/*
 * Draws two screens from fixed lists of tiles: a hub that leads to sections, the account page and
 * the legal documents, and a summary of abilities with the state of the connections. Both replace
 * the content of `main` through `fill`. A tile has no handler of its own, because the `route`
 * action bound in `live` takes the target from `data-route`.
 */
import { fill, html, type Markup } from "../kit/html";
import { head } from "../kit/screen-parts";
import type { App } from "./app";
import { integrationCapabilities } from "./integration-capabilities";

/** The overview of all sections, and what the service can do. */

interface Tile {
  /**
   * The name that the router gets when the tile is pressed. Two tiles may share it, as both lists
   * do with `people`.
   */
  route: string;
  icon: string;
  title: string;
  subtitle: string;
}

const tileButton = ({ route, icon, title, subtitle }: Tile): Markup =>
  html`<button class="tile" type="button" data-route="${route}">
    <span class="glyph" aria-hidden="true">${icon}</span><b>${title}</b><small>${subtitle}</small></button>`;

const sections: Tile[] = [
  { route: "features", icon: "✓", title: "Возможности", subtitle: "Что уже работает" },
  { route: "privacy", icon: "◈", title: "Конфиденциальность", subtitle: "Контакты и блокировки" },
  { route: "people", icon: "◎", title: "Люди", subtitle: "Поиск участников" },
];

const working: Tile[] = [
  { route: "chats", icon: "◫", title: "Переписка", subtitle: "Личные чаты, группы и каналы" },
  { route: "people", icon: "◎", title: "Люди и территории", subtitle: "Роли, города, районы и поиск" },
];

export function drawSections(main: HTMLElement): void {
  fill(
    main,
    html`${head("Ваш QUILBA")}
      <div class="tiles">${sections.map(tileButton)}
        <a class="tile" href="/account"><b>Вход и безопасность</b><small>Аккаунты, сеансы и PIN</small></a></div>
      <h2 class="section-title">Документы</h2>
      <nav class="document-links" aria-label="Документы">
        <a href="/terms.html">Публичная оферта</a>
        <a href="/personal-data-consent.html">Согласие на обработку данных</a>
        <a href="/privacy.html">Политика обработки данных</a></nav>`,
  );
}

export async function drawFeatures(app: App, main: HTMLElement): Promise<void> {
  // Taken before the request. If the user moves to another screen meanwhile, the late answer must
  // not be drawn over it.
  const ticket = app.takeTicket();
  // A rejected request ends the function here: `main` stays as it was, and the caller gets the
  // error.
  const capabilities = integrationCapabilities(await app.api("integrations"));
  if (!ticket.isCurrent()) return;
  fill(
    main,
    html`${head("Возможности Квилба")}
      <p class="lead">Возможности QUILBA и состояние подключений.</p>
      <div class="tiles">${working.map(tileButton)}</div>
      <h2 class="section-title">Состояние подключений</h2>
      <div class="cards">${capabilities.map(([title, text]) => html`<article class="card"><h3>${title}</h3><p>${text}</p></article>`)}</div>`,
  );
}
