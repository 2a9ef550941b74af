/*
 * Draws a search form whose link opens the maps service, and can show a map inside the page as
 * well. `aim` rebuilds the link from both fields whenever one changes, so the form itself is never
 * sent. The map is a separate path through `bindMap`: ask for the key, load the maps, open one
 * around the profile's point and tie it to the lifetime of the screen.
 */
import type { App } from "../app/app";
import { fill, html } from "../kit/html";
import type { Lifetime } from "../kit/lifetime";
import { isRecord, messageOf } from "../kit/records";
import { head } from "../kit/screen-parts";
import { loadYandexMaps, openMap } from "../media/yandex-maps";

/** Cafés, restaurants and addresses: the search itself opens in the maps service. */

/** The button that shows a map around the own working place. */
function bindMap({ api, state }: App, form: HTMLFormElement, life: Lifetime): void {
  const button = form.querySelector("[data-map]") as HTMLButtonElement;
  const area = form.querySelector(".place-map") as HTMLElement;
  const tell = (text: string) => form.querySelector("[role=status]")?.replaceChildren(text);

  button.onclick = async () => {
    // Stays disabled after a success, so a second click cannot open another map in the same area.
    // Only the catch enables it again.
    button.disabled = true;
    tell("");
    try {
      const access = await api("integrations");
      // The error thrown here lands in the catch below, which shows its text in the status line.
      if (!isRecord(access) || !access.yandex_key)
        throw new Error(
          "Встроенная карта пока не активирована: нужен ключ Яндекс Карт для домена Quilba. Поиск по ссылке выше доступен.",
        );
      tell("Загружаем карту Яндекса…");
      const maps = await loadYandexMaps(access);
      // The screen may have been left during the two waits above. Then no map is opened.
      if (life.ended) return;
      const { lat = null, lng = null } = state.me?.profile ?? {};
      // Shown before the map is opened, because a hidden element has no size.
      area.hidden = false;
      // Longitude goes first: lat 55.7 and lng 37.6 become [37.6, 55.7]. If either is missing,
      // null is passed instead of half a point.
      const map = openMap(maps, area, lat === null || lng === null ? null : [lng, lat], 12);
      life.own(() => map.destroy());
      tell(
        lat === null
          ? "Обзорная карта Москвы. Организации ищите по выбранному городу выше."
          : "Карта вокруг вашей основной рабочей точки. Организации ищите по ссылке выше.",
      );
    } catch (error) {
      // Opening the map can fail after the area was shown, so it is hidden again.
      area.hidden = true;
      button.disabled = false;
      tell(messageOf(error));
    }
  };
}

export const openSection = (app: App) => ({
  screens: {
    places(life: Lifetime): void {
      const { main, state } = app;
      // Either part may be missing and is then left out with its comma: a city alone gives just
      // its name, and neither gives an empty field with the placeholder.
      const { city, district } = state.me?.profile ?? {};
      fill(
        main,
        html`${head("Места и Яндекс Карты")}
          <form class="places" role="search">
            <label>Город и район<input name="place" autocomplete="off" value="${[city, district].filter(Boolean).join(", ")}" placeholder="Москва, Академический"></label>
            <label>Что ищем?<input name="query" autocomplete="off" value="Кафе" placeholder="Кафе, рестораны, адрес"></label>
            <div class="card-actions"><button class="secondary" type="button">Кафе</button><button class="secondary" type="button">Рестораны</button></div>
            <a class="primary" target="_blank" rel="noopener noreferrer">Открыть Яндекс Карты</a>
            <p class="hint">Поиск организаций открывается в Яндексе. Для карты внутри Quilba требуется подключённый ключ.</p>
            <button class="secondary" type="button" data-map>Показать встроенную карту</button>
            <p class="hint" role="status"></p>
            <div class="place-map" hidden></div>
          </form>`,
      );
      const form = main.querySelector(".places") as HTMLFormElement;
      const link = form.querySelector("a") as HTMLAnchorElement;
      const place = form.elements.namedItem("place") as HTMLInputElement;
      const query = form.elements.namedItem("query") as HTMLInputElement;

      function aim(): void {
        // The encoding keeps a typed "&" or "#" inside the search text, where it would otherwise
        // end the parameter.
        link.href = `${__OPERATOR__.mapSearch}?text=${encodeURIComponent(`${query.value} ${place.value}`)}`;
      }

      for (const button of form.querySelectorAll<HTMLButtonElement>(".card-actions button"))
        button.onclick = () => {
          // A value set by code fires no input event, so `aim` has to be called by hand.
          query.value = button.textContent;
          aim();
        };
      // One handler is enough, as input events bubble up from both fields.
      form.oninput = aim;
      // Enter in a field would otherwise submit the form and reload the page.
      form.onsubmit = (event) => event.preventDefault();
      // The link has no address in the markup and gets its first one here.
      aim();
      bindMap(app, form, life);
    },
  },
});
