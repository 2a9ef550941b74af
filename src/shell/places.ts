/*
 * Draws a form with a place and a search text and keeps its link pointing at the matching search
 * in the maps service, which opens in a new tab. Both fields feed one function, `aim`, which
 * rebuilds the address after typing, after a press on a ready-made query and once at the start.
 */
import { fill, html } from "../kit/html";
import { head } from "../kit/screen-parts";
import type { App } from "./app";

/** Cafés, restaurants and addresses: the search itself opens in the maps service. */

export const openSection = ({ main, state }: App) => ({
  screens: {
    places(): void {
      // Without a profile both are undefined, and the place field stays empty. With a city alone
      // the join leaves no stray comma.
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
          </form>`,
      );
      const form = main.querySelector(".places") as HTMLFormElement;
      const link = form.querySelector("a") as HTMLAnchorElement;
      const place = form.elements.namedItem("place") as HTMLInputElement;
      const query = form.elements.namedItem("query") as HTMLInputElement;

      function aim(): void {
        link.href = `${__OPERATOR__.mapSearch}?text=${encodeURIComponent(`${query.value} ${place.value}`)}`;
      }

      for (const button of form.querySelectorAll("button"))
        button.onclick = () => {
          // Setting a value from code fires no input event, so the link must be aimed by hand.
          query.value = button.textContent;
          aim();
        };
      form.oninput = aim;
      form.onsubmit = (event) => event.preventDefault();
      aim();
    },
  },
});
