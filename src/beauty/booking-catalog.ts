/*
 * Turns the search form into a request for services and shows the answer as a list or as a note
 * that explains its absence. The first refresh reads the reader's profile, draws the form with its
 * country and city, and searches at once with the form's initial values. Later refreshes repeat
 * the last search. The form, the results and the note are drawn from shared variables, so `draw`
 * can rebuild the screen after a change of tab without a request.
 */
import { html, type Markup } from "../kit/html";
import { keepSame } from "../kit/same-data";
import { sayFound } from "../kit/say";
import { bindDistricts } from "../territory/districts";
import { type OfferedService, type OwnPlace, readOwnPlace, readServices } from "./booking-records";
import type { BookingPage, BookingScreen } from "./booking-screen";
import { createOffers } from "./service-offers";
import { readSearch, type ServiceSearch } from "./service-search";

/** The catalogue: a client finds a master, and books one of his free hours. */

const searchForm = ({ country, city }: OwnPlace): Markup => html`
  <form id="beautySearch" role="search" novalidate>
    <label>Услуга, специалист или клиника<input name="q" autocomplete="off" type="search" maxlength="120" enterkeyhint="search"></label>
    <details><summary class="icon-only" data-icon="tune" aria-label="Условия поиска"></summary><div>
      <label>Желаемая стоимость услуги, ₽ (необязательно)<input name="budget" autocomplete="off" type="number" min="0" max="10000000" step="1" placeholder="Введите желаемую сумму"></label>
      <label class="half">Как подбирать цену<select name="price_mode"><option value="approx">Примерно</option><option value="upto">Не дороже</option><option value="exact">Точная цена</option></select></label>
      <label class="half">Допустимое отклонение, %<input name="price_tolerance" autocomplete="off" type="number" min="0" max="100" value="20"></label>
      <label>Страна<input name="country" autocomplete="off" maxlength="100" value="${country}"></label>
      <label class="half">Город<input name="city" autocomplete="off" maxlength="100" value="${city}"></label>
      <label class="half">Район<input name="district" autocomplete="off" maxlength="100"></label>
      <label>Точка поиска<select name="location_mode"><option value="profile">Место из профиля</option><option value="gps">Текущее местоположение</option><option value="address">Другой адрес / точка</option></select></label>
      <div data-address hidden><label>Желаемый адрес<input name="search_address" autocomplete="off" maxlength="500" placeholder="Страна, город, улица, дом"></label>
        <label class="half">Широта<input name="point_lat" autocomplete="off" type="number" min="-90" max="90" step="any"></label><label class="half">Долгота<input name="point_lng" autocomplete="off" type="number" min="-180" max="180" step="any"></label>
        <p class="hint">Автоматическое определение адреса ожидает подключения Яндекс API. Пока укажите координаты выбранной точки на карте.</p></div>
      <label>Расстояние от выбранной точки, км<input name="radius" autocomplete="off" type="number" min="1" max="500" placeholder="Без ограничения"></label>
      <p class="hint">Выбирайте точку и радиус. Для поиска по расстоянию нужны координаты специалиста. Текущее местоположение запрашивается только при нажатии «Найти». Поиск клиники — по названию организации; документы ещё не проверены.</p></div></details>
    <button type="submit">Найти</button>
  </form>
  <a id="nearbyMap" class="text-button" target="_blank" rel="noopener noreferrer">Салоны, клиники и студии на Яндекс Картах</a>
  <h2 class="unseen">Найдено</h2>
  <div id="results"><div></div><p class="hint" role="status"></p></div>`;

/** Windows that have room for the search conditions beside the results. */
const wide = matchMedia("(min-width: 73.75em)");

export function createCatalog(page: BookingPage): BookingScreen {
  const { api, content } = page;
  let own: OwnPlace | undefined;
  // Undefined until the first search has been read. It holds the path for the request, the map
  // link, the place for the note and the price text for the form's reply.
  let search: ServiceSearch | undefined;
  // Undefined means that no answer has come yet, while an empty array means that nothing was
  // found. The note depends on this difference.
  let services: OfferedService[] | undefined;
  let hasFailed = false;
  const offers = createOffers(page, () => page.open("visits"));

  function drawResults(): void {
    // Taken by position: the first child of `#results` holds the cards, the second is the note.
    // Both are missing while another screen is drawn, and then there is nothing to update.
    const [cards, note] = content.querySelectorAll<HTMLElement>("#results > *");
    if (!cards || !note) return;
    offers.show(cards, services ?? []);
    const waiting = hasFailed ? "Список услуг не загрузился. Нажмите «Найти», чтобы повторить." : "Ищем…";
    // the town comes from the profile and stands among folded conditions: whoever finds nothing has to learn of it
    const where =
      search?.place && ` Место поиска: ${search.place}. Измените или уберите его в условиях рядом с «Найти».`;
    note.textContent = services ? `По выбранным условиям услуг не найдено.${where || ""}` : waiting;
    // With three services the note is hidden. With an empty list, or before any answer, the length
    // is 0 or undefined and the note stays visible.
    note.hidden = Boolean(services?.length);
    // Null removes the attribute, so the results count as busy only during a wait without an
    // earlier answer or a failure.
    (note.parentElement as HTMLElement).ariaBusy = services || hasFailed ? null : "true";
    const map = content.querySelector<HTMLAnchorElement>("#nearbyMap");
    if (map && search) map.href = search.map;
  }

  // The path is worked out when it is asked for, so one list serves every search: `search` has to
  // be set before `refresh` is called.
  const found = page.list<OfferedService[]>({
    path: () => search?.path ?? "beauty/services",
    read: (reply) => keepSame(services ?? [], readServices(reply)),
    isCurrent: () => page.isOpen("catalog"),
    show(next) {
      services = next;
      drawResults();
    },
  });

  async function loadServices(): Promise<void> {
    // Cleared before drawing, so that a repeated attempt shows the waiting text instead of the old
    // failure.
    hasFailed = false;
    drawResults();
    try {
      await found.refresh();
    } catch (error) {
      hasFailed = true;
      drawResults();
      // The note has been drawn by now, but the caller still has to learn of the failure:
      // otherwise `beautySearch` would go on as after a success.
      throw error;
    }
  }

  async function findServices(fields: Record<string, string>): Promise<string> {
    // Conditions that can't be read throw here, before the assignment, so the previous search
    // stays in force. Without a loaded profile the place has empty names and null coordinates.
    search = await readSearch(fields, own ?? readOwnPlace(null));
    offers.forgetTimes();
    await loadServices();
    return search.price;
  }

  /** On a phone open conditions would push the results out of view. */
  function foldConditions(): void {
    const conditions = content.querySelector<HTMLDetailsElement>("#beautySearch > details");
    // Sets the state both ways: unfolded from 73.75em up, folded below that. It runs after
    // drawing, after a search and when the window crosses that width.
    if (conditions) conditions.open = wide.matches;
  }
  page.life.listen(wide, "change", foldConditions);

  page.forms({
    async beautySearch({ fields }) {
      const price = await findServices(fields);
      foldConditions();
      // the line below the results says itself that there are none
      if (services?.length) sayFound(services.length);
      return price;
    },
  });
  // The event bubbles up from the form, so one listener on the container goes on working when the
  // form inside it is drawn anew.
  page.life.listen(content, "change", ({ target }) => {
    if (!(target instanceof HTMLSelectElement) || target.name !== "location_mode") return;
    const address = target.form?.querySelector<HTMLElement>("[data-address]");
    // The address and coordinate fields show for the choice "address" only. The choices "profile"
    // and "gps" hide them.
    if (address) address.hidden = target.value !== "address";
  });
  bindDistricts(content);
  return {
    draw() {
      // The form is filled in from the profile, so it can't be drawn before the profile has been
      // read. The false result makes the page show its loading view.
      if (!own) return false;
      page.draw(searchForm(own), "catalog");
      // Both this step and the next look up elements that `page.draw` has just put in place, so
      // they have to follow it.
      foldConditions();
      drawResults();
      return true;
    },
    async refresh() {
      // The profile is asked for once. A failed request leaves `own` undefined, and the next
      // refresh asks again.
      own ??= readOwnPlace(await api("me"));
      // Another tab may have been opened during the wait, and drawing now would put the catalogue
      // over it.
      if (!page.isOpen("catalog")) return;
      // Relies on `this`, so `refresh` has to be called as a method of the returned object, as in
      // `screens[screen].refresh()`.
      this.draw();
      const form = content.querySelector<HTMLFormElement>("#beautySearch");
      // The first time there is no search yet, and the fresh form supplies one: the country and
      // city from the profile, price mode "approx" and a tolerance of "20".
      if (search) await loadServices();
      else if (form) await findServices(Object.fromEntries(new FormData(form)) as Record<string, string>);
    },
  };
}
