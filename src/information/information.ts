/*
 * Builds two screens by filling `app.main` with markup, mostly from tables of tiles that are
 * reduced to the routes the app has. What needs an answer comes after that fill: the version card
 * through a module loaded on demand, the tile for adults through `followAdultAge`, and the
 * connection cards through `followConnections`. Each of these looks up its place in the new
 * markup, so the fill has to come first. The last answer about age is kept per `openSection` call
 * and so outlives a single visit.
 */
import { followAdultAge } from "../account/adult-age";
import type { App } from "../app/app";
import { reportFault } from "../kit/faults";
import { fill, html, type Markup } from "../kit/html";
import type { Lifetime } from "../kit/lifetime";
import { head } from "../kit/screen-parts";
import { statusHours } from "../model/status-life";
import { followConnections } from "./integration-capabilities";

/** The overview of all sections, and what the service can do. */

/** A tile shows as soon as its section is in the list. */
type Tile = readonly [route: string, icon: string, title: string, subtitle: string, glyph?: string];

const sections: Tile[] = [
  ["dating", "heart", "Знакомства", "Отдельная анкета · PIN", "♡"],
  ["features", "check", "Возмож\u00ADности", "Что уже работает", "✓"],
  ["bookings", "home", "Бронирования", "Мои заявки и объекты", "▦"],
  ["clinics", "clinic", "Клиники", "Данные лицензии", "✚"],
  ["tariffs", "price", "Тарифы", "Услуги, цены и условия", "₽"],
  ["about", "info", "О нас и реквизиты", "Компания и поддержка", "ⓘ"],
  ["suggestions", "edit", "Предложить улучшение", "Пожелания к функциям", "✎"],
  ["vb", "feed", "Вирбала", "Посты, рилсы, сторис", "▧"],
  ["privacy", "shield", "Конфи\u00ADденци\u00ADальность", "Контакты и блокировки", "◈"],
  ["people", "find-person", "Люди", "Поиск участников", "◎"],
  ["beauty", "beauty", "Lumessa", "Мастера и салонный уход", "✦"],
  ["market", "shop", "Rozo-vozide", "Товары, услуги и заявки", "▱"],
  ["couriers", "delivery", "Курьеры", "Пешие, авто и вело", "◇"],
  ["jobs", "work", "Работа рядом", "Курьерские задания", "▤"],
  ["groups", "groups", "Сообщества", "Чаты, форумы, каналы", "◉"],
  ["stories", "stories", "Сторис", `Публикации на ${statusHours()}`, "◎"],
  ["saved", "mark", "Сохранённое", "Закладки публикаций", "☆"],
  ["calendar", "calendar", "Календарь", "Личная занятость", "▦"],
  ["places", "place", "Места и Яндекс", "Кафе, рестораны, адреса", "⌖"],
];

/**
 * These tiles carry no glyph, so `tile` leaves out that span. A route may stand here and in
 * `sections` too, with another title, because the two lists are shown on different screens.
 */
const working: Tile[] = [
  ["chats", "chats", "Переписка и голосовые", "Сообщения, фото, видео, запись с микрофона"],
  ["market", "shop", "Объявления и заявки", "Публикация, поиск, отклики, выбор исполнителя"],
  ["groups", "groups", "Группы и каналы", "Вступление по запросу, одобрение создателем"],
  ["vb", "feed", "Лента и сторис", "Посты, рилсы, лайки, комментарии"],
  ["notebook", "note", "Блокнот", "Папки, заметки, даты в календаре"],
  ["calendar", "calendar", "Личный календарь", "Занятость и предупреждения о пересечениях"],
  ["bookings", "home", "Бронирования", "Заявки аренды, подтверждение, заезд и выезд"],
  ["people", "find-person", "Люди и территории", "Роли, города, районы и поиск"],
];

/**
 * The `data-route` written here is also how `more` finds the tile for adults again after drawing,
 * so a changed attribute breaks that lookup.
 */
const tile = ([route, icon, title, subtitle, glyph]: Tile): Markup =>
  html`<button class="tile" type="button" data-route="${route}" data-icon="${icon}">
    ${glyph && html`<span class="glyph" aria-hidden="true">${glyph}</span>`}<b>${title}</b><small>${subtitle}</small></button>`;

/** Links to pages beside the app. Both screens have this row. */
const helpers = html`<nav class="tiles joined" aria-label="Помощники и общие дела">
  <a class="tile" href="/interactive.html?tab=adult" data-icon="assistant"><span class="glyph" aria-hidden="true">✦</span><b>KVI-помощник</b></a>
  <a class="tile" href="/interactive.html?tab=kids" data-icon="smile"><span class="glyph" aria-hidden="true">☺</span><b>KVI Kids</b></a>
  <a class="tile" href="/interactive.html?tab=magic" data-icon="magic"><span class="glyph" aria-hidden="true">✧</span><b>Zuru zer</b></a>
  <a class="tile" href="/agreements.html" data-icon="tasks"><span class="glyph" aria-hidden="true">✓</span><b>Общие дела</b></a></nav>`;

/** The card about versions on the overview. Its text depends on the device, and comes later. */
const versionCard = html`<section class="card section-version">
    <h2 data-icon="refresh"><span class="glyph">↻ </span>Наш сайт и обновление версии</h2>
    <p data-installed-version>Определяем установленную версию…</p>
    <p data-available-version></p>
    <button class="secondary" type="button" data-version-check>Проверить обновление</button>
    <a class="primary" href="/android-update.html" data-version-action>Скачать Android</a>
    <p class="links"><a class="text-button" href="/home.html" target="_blank" rel="noopener" data-icon="out"><span class="glyph">↗ </span>Наш сайт</a>
      <a class="text-button" href="/download.html#ios">Установка на iPhone</a></p></section>`;

/**
 * Fills the version card after the screen is drawn. The card and the ticket are taken before the
 * first await, so both belong to the drawing that started this call, and not to a later one.
 */
async function fillVersionCard({ main, takeTicket }: App): Promise<void> {
  const card = main.querySelector<HTMLElement>(".section-version");
  const ticket = takeTicket();
  if (!card) return;
  // Both conditions are needed: the ticket tells whether this call is still the current one, and
  // `isConnected` turns false once the card itself has been taken out of the document.
  const isCurrent = () => ticket.isCurrent() && card.isConnected;
  try {
    // A failed load of the module ends in the same catch as a failure while the card is mounted.
    const { mountAppVersionCard } = await import("../install/app-version-card");
    // The check comes after the import because the user may have left meanwhile. It is also passed
    // on, since mounting has waits of its own. Without the `await` here a rejection would slip
    // past the catch.
    if (isCurrent()) await mountAppVersionCard(card, { isCurrent });
  } catch (error) {
    reportFault(error);
    const installed = card.querySelector("[data-installed-version]");
    // The fault is reported in either case, but the text changes only on a card that is still
    // current. Until then it would go on saying that the version is being determined.
    if (installed && isCurrent())
      installed.textContent = "Не удалось определить установленную версию. Откройте сведения о версии по ссылке ниже.";
  }
}

export function openSection(app: App) {
  /** The last answer. With it the tile for adults is there at once; without one the tiles behind it wait a moment. */
  let known: { owner: string | null; isAdult: boolean } | undefined;

  // The screens are asked for at each drawing, so the filter follows what `hasScreen` says at that
  // moment. The order of the list is kept.
  const tiles = (list: Tile[]): Markup[] => list.filter(([route]) => app.hasScreen(route)).map(tile);

  return {
    screens: {
      more(life: Lifetime): void {
        fill(
          app.main,
          html`${head("Ваш QUILBA")}
            ${helpers}
            <div class="tiles joined">${tiles(sections)}
              <a class="tile" href="/account" data-icon="key"><b>Вход и безопасность</b><small>Аккаунты, сеансы и PIN</small></a></div>
            <nav class="tiles joined" aria-label="Платные услуги"><a class="tile" href="/catalog.html" data-icon="price"><span class="glyph">₽ </span>Каталог услуг</a></nav>
            ${versionCard}
            <section class="card feedback-card">
              <h2 data-icon="mail"><span class="glyph">✉ </span>Обратная связь</h2>
              <p>Ошибки, вопросы и предложения для команды QUILBA.</p>
              <button class="secondary" type="button" data-route="suggestions">Написать в поддержку</button>
              <p class="links"><a class="text-button" href="mailto:${__OPERATOR__.supportMail}">${__OPERATOR__.supportMail}</a></p>
              <p class="hint">Форма подготовит письмо. Отправку подтвердите в своей почтовой программе.</p></section>
            <h2 class="section-title">Документы</h2>
            <nav class="document-links" aria-label="Документы">
              <a href="/terms.html">Публичная оферта</a>
              <a href="/personal-data-consent.html">Согласие на обработку данных</a>
              <a href="/privacy.html">Политика обработки данных</a></nav>`,
        );
        // Not awaited, so the tile below is settled in the same run as the fill. Its failures are
        // handled inside, which is why dropping the promise is enough.
        void fillVersionCard(app);
        const dating = app.main.querySelector<HTMLElement>('[data-route="dating"]');
        // The tile is missing when the app has no `dating` screen. Then the age is not followed at
        // all.
        if (!dating) return;
        const owner = app.getOwner();
        // The row is marked along with the tile, because a tile that appears late would move the
        // ones behind it.
        const parts = [dating, dating.parentElement as HTMLElement];
        // Without any answer `known?.owner` is undefined, which differs from a null owner too, so
        // the parts are marked as waiting even when nobody is signed in.
        for (const part of parts) part.toggleAttribute("data-expected", known?.owner !== owner);
        // An answer counts only for the owner it was given for. After `{ owner: "anna", isAdult:
        // true }` the tile is there at once for "anna"; for "boris" it stays hidden until his own
        // answer, and a stored `isAdult: false` hides it for "anna" as well.
        dating.hidden = known?.owner !== owner || !known.isAdult;
        // Followed even when an answer is known, so a newer one can still change the tile. The
        // owner is read anew inside the callback, and the waiting marks go whichever way the
        // answer falls.
        followAdultAge(app, life, (isAdult) => {
          known = { owner: app.getOwner(), isAdult };
          dating.hidden = !isAdult;
          for (const part of parts) part.removeAttribute("data-expected");
        });
      },

      features(life: Lifetime): void {
        fill(
          app.main,
          html`${head("Возможности Квилба")}
            <nav class="tiles joined" aria-label="Контакты и план">
              <a class="tile" href="/contacts.html" data-icon="contact"><span class="glyph" aria-hidden="true">♧</span><b>Контакты</b></a>
              <a class="tile" href="/launch-plan.html" data-icon="tasks"><span class="glyph" aria-hidden="true">▤</span><b>План запуска</b></a></nav>
            <p class="lead">Возможности QUILBA и состояние подключений.</p>
            ${helpers}
            <div class="tiles joined">${tiles(working)}</div>
            <h2 class="section-title">Состояние подключений</h2>
            <div class="cards joined"></div>`,
        );
        // Has to follow the fill, which creates the empty `.cards` element. The cast rests on that
        // markup.
        followConnections(app, app.main.querySelector(".cards") as Element, life);
      },
    },
  };
}
