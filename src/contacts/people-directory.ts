/*
 * Builds the three list screens from one factory: `directory` gives `createSearchScreen` the same
 * path, reader, page size and card, while the route, title, fixed filter and choices differ.
 * `personCard` checks the type of a field before it formats it, so a part without usable data is
 * left out of the card. Its buttons carry only data attributes; no click is handled here. The
 * screen of masters wraps its draw function to fill an extra place in its head.
 */
import type { App } from "../app/app";
import { initials } from "../kit/formats";
import { html, type Markup } from "../kit/html";
import type { Lifetime } from "../kit/lifetime";
import { isRecord, textOf } from "../kit/records";
import { head, showEmpty } from "../kit/screen-parts";
import { type PublicPerson, peopleAtOnce, readPeople } from "../model/person";
import { allRoles, courierWays } from "../model/profile-fields";
import { createSearchScreen, type SearchScreenOptions } from "../territory/search-screen";

/** The members that the user may see, on three routes: all people, couriers, and masters. */

const texts = (value: unknown): string[] => (Array.isArray(value) ? value.map(textOf).filter(Boolean) : []);

/** "Казань: Вахитовский, Советский" */
function territory(place: unknown): string[] {
  // A place without a city gives an empty list, which `flatMap` in `personCard` drops without a
  // trace.
  if (!isRecord(place) || !textOf(place.city)) return [];
  // Without districts the joined text is empty and the fallback steps in: { city: "Иннополис" }
  // becomes "Иннополис: весь город".
  return [`${textOf(place.city)}: ${texts(place.districts).join(", ") || "весь город"}`];
}

function personCard(person: PublicPerson, isMe: boolean): Markup {
  const { id, distance, radius } = person;
  const [name, nickname] = [textOf(person.name), textOf(person.nickname)];
  // A list of roles wins over the single role even when it is empty; `role` counts only if `roles`
  // is no array.
  const roles = Array.isArray(person.roles) ? texts(person.roles) : [textOf(person.role)].filter(Boolean);
  // Either half may be empty. "Курьер" with "Вело" gives "Курьер Вело"; with neither, only the
  // space remains, `trim` removes it, and the paragraph is left out.
  const tag = `${roles.join(" · ")} ${textOf(person.courier)}`.trim();
  const territories = Array.isArray(person.territories) ? person.territories.flatMap(territory) : [];
  // The check is on the type, not on truth, so a distance of 0 is still shown, as "0 км". The
  // Russian locale turns 2.5 into "2,5 км".
  const way = typeof distance === "number" ? `${distance.toLocaleString("ru")} км` : "";
  // Empty parts go before joining, so no separator stands alone: city and distance without a
  // district give "Казань · 2,5 км".
  const place = [textOf(person.city), textOf(person.district), way].filter(Boolean).join(" · ");
  // The heading's id is what `aria-describedby` on the buttons refers to: it tells apart buttons
  // that read the same on every card. This needs each person to be in the page only once.
  return html`<article class="card person" data-person="${id}">
    <span class="avatar" data-peer-avatar="${id}" aria-hidden="true">${initials(name)}</span>
    <div><h3 id="name-${id}" dir="auto">${name}</h3>
      <p>${[nickname && `@${nickname}`, textOf(person.phone)].filter(Boolean).join(" · ")}</p>
      ${tag && html`<p class="tag">${tag}</p>`}
      ${textOf(person.bio) && html`<p class="about" dir="auto">${textOf(person.bio)}</p>`}
      ${territories.length > 0 && html`<p>${territories.join(" / ")}</p>`}
      ${place && html`<p>${place}</p>`}
      ${roles.includes("Курьер") && typeof radius === "number" && html`<p>Заявленный радиус работы: ${radius} км</p>`}</div>
    <div class="card-actions">${
      isMe
        ? html`<button class="secondary" type="button" data-edit-profile>Мой профиль</button>`
        : html`<button class="secondary" type="button" data-peer="${id}" aria-describedby="name-${id}">Написать</button>
          <button class="icon-only" type="button" data-icon="person" data-public-profile="${id}" aria-describedby="name-${id}" title="Профиль">Профиль</button>
          <button class="icon-only" type="button" data-icon="contact" data-contact="${id}" aria-describedby="name-${id}" title="Добавить в мои контакты">Добавить в мои контакты</button>
          <button class="icon-only" type="button" data-icon="block" data-block="${id}" aria-describedby="name-${id}" title="Заблокировать">Заблокировать</button>`
    }</div></article>`;
}

/**
 * Pairs of a route and the label of its button. `top` shows them as links to other screens.
 */
const ways = [
  ["couriers", "Пешие и автокурьеры"],
  ["jobs", "Найти работу"],
  ["stories", "Сторис и предложения"],
  ["clinics", "Для врачей и клиник"],
] as const;

/**
 * Returns a function of the current filter, so the select is built with the value in use already
 * chosen. If no value matches, the browser falls back to the first option, "Все", whose value is
 * empty.
 */
const choice =
  (name: string, label: string, values: readonly string[]): SearchScreenOptions<PublicPerson>["choices"] =>
  (filter) => {
    // The option has no value attribute, so its text is what the form submits; changing a label in
    // these lists changes the search too.
    const option = (value: string) => html`<option${value === filter[name] && html` selected`}>${value}</option>`;
    return html`<label>${label}<select name="${name}"><option value="">Все</option>${values.map(option)}</select></label>`;
  };

const nobody = showEmpty(
  "Пока никого не нашли",
  "Попробуйте другой район или пригласите тестировщиков через настройки доступа к сайту.",
);

/** `showcase` fills a place on the screen of masters with offers from suppliers. */
export function openSection(app: App, showcase?: (place: HTMLElement, life: Lifetime) => void) {
  // Only the draw function is handed out. The `Pick` limits a caller to the fixed filter and the
  // choices; everything else is the same for all three routes.
  function directory(
    route: string,
    title: string,
    more: Pick<SearchScreenOptions<PublicPerson>, "always" | "choices">,
  ) {
    function top(): Markup {
      // The current route and routes without a screen in this app are left out; if none remain,
      // the whole row of buttons goes.
      const others = ways.filter(([name]) => name !== route && app.hasScreen(name));
      return html`${head(title)}
        ${others.length > 0 && html`<div class="chat-filters">${others.map(([name, label]) => html`<button type="button" data-route="${name}">${label}</button>`)}</div>`}
        ${route === "beauty" && html`<p class="lead booking-way"><a class="secondary" href="/beauty.html">Записаться / Мои услуги</a><span>Выберите услугу и свободное время в разделе записи.</span></p><section class="beauty-market" data-expected></section>`}`;
    }
    return createSearchScreen<PublicPerson>(app, {
      ...more,
      route,
      path: "people",
      read: readPeople,
      pageSize: peopleAtOnce,
      nothing: nobody,
      head: top,
      className: "people",
      attribute: "data-person",
      // `owner` is compared with the person's id, so the user's own card offers the profile
      // instead of writing, adding or blocking.
      card: (person, owner) => personCard(person, person.id === owner),
    }).draw;
  }

  const masters = directory("beauty", "Lumessa", { always: { role: "Мастер" } });

  return {
    screens: {
      people: directory("people", "Найти человека", {
        choices: choice("role", "Роль", allRoles),
      }),
      couriers: directory("couriers", "Курьеры рядом", {
        always: { role: "Курьер" },
        choices: choice("courier", "Способ доставки", courierWays),
      }),
      async beauty(life: Lifetime, isReturn?: boolean): Promise<void> {
        // Not awaited yet, so that the offers needn't wait for the list. This relies on the head
        // being in the page as soon as the call returns; otherwise `place` is null and the
        // showcase is silently skipped.
        const drawn = masters(life, isReturn);
        const place = app.main.querySelector<HTMLElement>(".beauty-market");
        if (place) showcase?.(place, life);
        // Awaited last, so the caller still learns when the list is done or has failed.
        await drawn;
      },
    },
  };
}
