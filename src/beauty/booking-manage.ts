/*
 * Lets a master add services, open hours for them and close those hours again. Two requests are
 * joined into one `Offers` value, which the list keeps current and the screen is drawn from. The
 * forms and the button only send their change and return a message; they don't touch `offers`
 * themselves. New data reaches the screen through the `show` step of the list.
 */
import type { Api } from "../app/app";
import { ask, wordsOf } from "../kit/dialogs";
import { html, type Markup } from "../kit/html";
import { money } from "../kit/money";
import { serverNow } from "../kit/server-time";
import { type OfferedService, type OwnTime, readOwnTimes, readServices } from "./booking-records";
import { type BookingPage, type BookingScreen, daysOf } from "./booking-screen";
import { moment } from "./crm-parts";

/** What a master offers, and when. Nobody needs an organisation for it. */

interface Offers {
  services: readonly OfferedService[];
  times: readonly OwnTime[];
}

const serviceForm: Markup = html`
  <form id="service" class="card" data-once><label>Название услуги<input name="title" required maxlength="120" autocomplete="off"></label>
    <label class="half">Длительность, минут<input name="duration" type="number" required min="5" max="480" step="1" autocomplete="off"></label>
    <label class="half">Цена, ₽<input name="price" type="number" required min="0" max="10000000" step="1" autocomplete="off"></label>
    <button class="secondary">Добавить услугу</button></form>`;

/**
 * Needs at least one service: the choice is required, and without options the form could never be
 * sent. `offersScreen` shows a hint in that case.
 */
const timeForm = (services: readonly OfferedService[]): Markup => html`
  <form id="slot" class="card" data-once><label>Услуга<select name="service" required autocomplete="off">${services.map(({ id, title, minutes, price }) => html`<option value="${id}">${title} · ${minutes}\u00A0мин · ${money(price)}</option>`)}</select></label>
    <label>Начало (часовой пояс вашего устройства)<input name="start" type="datetime-local" required autocomplete="off"></label>
    <button type="submit">Открыть время</button></form>`;

/** What a client finds who looks for this time. */
function stateOf({ start, isOpen, isBooked, isTaken }: OwnTime): string {
  // The order of the checks decides: a closed time reads as closed even when it is booked. The
  // booking isn't lost from view, because `timeLine` adds its own words for it.
  if (!isOpen) return "Закрыто";
  if (isBooked || isTaken) return "Занято";
  // A time that starts exactly now counts as begun.
  return start > serverNow() ? "Открыто" : "Уже началось";
}

const timeLine = (time: OwnTime): Markup => {
  const { id, title, start, isOpen, isBooked } = time;
  return html`
  <p><b id="time-${id}">${title}</b><i> · </i><span id="when-${id}">${moment(start)} · ${stateOf(time)}${isBooked && " · Есть подтверждённая запись"}</span>${isOpen && html`<button class="text-button" type="button" data-close-time="${id}" aria-describedby="time-${id} when-${id}">Закрыть<span class="unseen"> для новых записей</span></button>`}</p>`;
};

/**
 * `daysOf` joins only neighbouring hours of the same day, so the times have to arrive in order.
 * Monday, Tuesday and the same Monday again would give three headings.
 */
const offersScreen = ({ services, times }: Offers): Markup => html`
  <header class="intro"><h2>Мои услуги и время</h2><p class="hint">Услуги могут добавлять частные мастера без ООО или ИП. Укажите имя или псевдоним в <a href="/#people">профиле</a>.</p>
    <a class="text-button" href="/beauty-business.html">Организации и приглашения →</a></header>
  ${serviceForm}
  <section><h2>Открыть время для записи</h2>${services.length > 0 ? timeForm(services) : html`<p class="hint">Сначала добавьте услугу.</p>`}</section>
  <section><h2>Моё открытое время</h2><div id="ownSlots">${
    times.length > 0
      ? daysOf(times).map(
          ({ name, hours }) => html`<h3>${name}</h3><div class="lines joined">${hours.map(timeLine)}</div>`,
        )
      : html`<p class="hint">Интервалов пока нет.</p>`
  }</div></section>`;

export function createManage(page: BookingPage): BookingScreen {
  const { api, owner } = page;
  let offers: Offers | undefined;

  function drawOffers(): boolean {
    // Before the first answer nothing is drawn and the result is false, which tells the page to
    // show its loading view.
    if (offers) page.draw(offersScreen(offers), "manage");
    return offers !== undefined;
  }

  // Has the shape of `api` so that the list can use it as its reader, but ignores the path it is
  // given and makes two requests side by side. If either fails, the whole read fails, so services
  // and times are never shown from half an answer.
  const readOffers: Api = async (_, body, account, options) => {
    const [services, times] = await Promise.all(
      ["beauty/services", "beauty/my-slots"].map((path) => api(path, body, account, options)),
    );
    // The same address serves the catalogue, so the services of other masters are sifted out by
    // account.
    const own = readServices(services).filter((service) => service.owner === owner);
    return { services: own, times: readOwnTimes(times) };
  };
  const list = page.list<Offers>({
    api: readOffers,
    path: () => "beauty/my-slots",
    // The reply was already turned into `Offers` by `readOffers`, so only its type is stated here.
    read: (reply) => reply as Offers,
    isCurrent: () => page.isOpen("manage"),
    show(next) {
      offers = next;
      drawOffers();
    },
  });

  page.forms({
    async service({ fields: { title, duration, price }, requestId }) {
      // Form fields arrive as text, so duration and price become numbers first: "45" is sent as
      // 45.
      await api("beauty/services", { id: requestId, title, duration: Number(duration), price: Number(price) });
      return "Услуга добавлена";
    },
    async slot({ fields: { service, start = "" }, requestId }) {
      // A value without a zone is read in the time zone of the device and sent as milliseconds
      // since 1970. "2030-05-01T10:00" on a device at UTC+3 becomes 07:00 UTC.
      await api("beauty/slots", { id: requestId, service, start: new Date(start).getTime() });
      return "Время открыто для записи";
    },
  });
  page.buttons({
    async closeTime(id, button) {
      const isSure = await ask({
        title: "Закрыть это время для новых записей?",
        about: wordsOf(button),
        text: "Подтверждённые визиты сохранятся.",
        yes: "Закрыть время",
      });
      // A refusal ends here, before anything is sent and without a message.
      if (!isSure) return undefined;
      await api("beauty/close-slot", { id });
      return "Время закрыто. Подтверждённые визиты сохранены.";
    },
  });

  return { draw: drawOffers, refresh: list.refresh };
}
