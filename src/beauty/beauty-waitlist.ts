/*
 * Reads the title of the service named in the query and the same service at other places, and
 * draws both under a notice that no waiting list exists. The list loads and reads the reply, while
 * the offers draw the services found and lead to the visits in the catalogue when they call back.
 */
import { drawList } from "../frame/list-page";
import { html } from "../kit/html";
import { isRecord, textOf } from "../kit/records";
import { type BeautyPage, startBeautyPage } from "./beauty-page";
import { type OfferedService, readServices } from "./booking-records";
import { rememberScreen } from "./booking-screen";
import { createOffers } from "./service-offers";
import { leadBack } from "./way-back";

/** The page behind a service without a free hour. There is no waiting list yet, so it offers the same service elsewhere. */

interface Elsewhere {
  title: string;
  services: OfferedService[];
}

const service = new URLSearchParams(location.search).get("service") ?? "";

function start(page: BeautyPage): Promise<() => Promise<void>> {
  const offers = createOffers(page, () => {
    // Has to be stored before the page is left, for the catalogue to find it.
    rememberScreen(page.owner, "visits");
    location.assign("/beauty.html");
  });
  return drawList<Elsewhere>(page, {
    path: () => `beauty/waitlist/options?${new URLSearchParams({ service })}`,
    // A reply of another shape gives an empty title and no services, which shows the hint.
    read: (reply) => ({
      title: isRecord(reply) ? textOf(reply.title) : "",
      services: readServices(isRecord(reply) ? reply.services : []),
    }),
    show({ title, services }) {
      page.draw(html`<header class="intro"><h2>${title}</h2></header>
        <p class="banner">Лист ожидания ещё не подключён: сообщить об освободившемся времени мы пока не можем.</p>
        <section><h2>Та же услуга в другом месте</h2>
          ${services.length === 0 && html`<p class="hint">Рядом её больше никто не предлагает. Посмотрите свободное время позже.</p>`}<div id="results"></div></section>`);
      // The offers need the element that the draw above has just put in.
      offers.show(page.content.querySelector("#results") as HTMLElement, services);
    },
  });
}

const catalog = "/beauty.html";
startBeautyPage({ back: catalog, start });
leadBack(catalog);
