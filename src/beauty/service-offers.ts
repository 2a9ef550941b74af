import { openMemberChat } from "../contacts/member-chat";
import { sendingFailure } from "../forms/form-draft";
import { needsProfile } from "../frame/own-page";
import { ask } from "../kit/dialogs";
import { orElse, unheard } from "../kit/faults";
import { counted, decimal, shortDateTime } from "../kit/formats";
import { html, type Markup } from "../kit/html";
import { uuid } from "../kit/ids";
import { money } from "../kit/money";
import { sayFound } from "../kit/say";
import { type BeautyPage, changeAddress } from "./beauty-page";
import { type FreeTime, type OfferedService, readFreeTimes, readServices, readVisits } from "./booking-records";
import { createCardList, daysOf } from "./booking-screen";
import { moment } from "./crm-parts";

/** Cards of services for clients: who gives them, how to reach the master, and which of his hours can be booked. */

const rating = ({ reviews, stars }: OfferedService): Markup =>
  reviews > 0
    ? html`<p data-icon="star-on"><span class="glyph">★ </span>${decimal(stars)} · ${counted(reviews, ["отзыв", "отзыва", "отзывов"])}</p>`
    : html`<p data-icon="star"><span class="glyph">☆ </span>Пока нет публичных отзывов</p>`;

/** Each day has the same hours, and so has each service. */
const timesOf = (service: string, times: readonly FreeTime[]): Markup =>
  times.length > 0
    ? html`${daysOf(times).map(
        ({ name, hours }) =>
          html`<h4 id="day-${hours[0]?.id}">${name}</h4>${hours.map(({ id, start }) => html`<button type="button" data-book="${id}" aria-describedby="day-${hours[0]?.id} offer-${service}">${moment(start)}</button>`)}`,
      )}`
    : html`<p>Нет свободного времени. Попробуйте позже.</p>`;

/** `times` are there once somebody has asked for them. Nobody books a service of his own. */
function serviceCard(service: OfferedService, account: string, times?: readonly FreeTime[]): Markup {
  const { id, owner, title, master, business, place, distance, minutes, price, address, phone, email, photo } = service;
  const isOwn = owner === account;
  const where = [...place, ...(distance === null ? [] : [`${decimal(distance)}\u00A0км`])].join(" · ");
  return html`<article class="card offer" data-offer="${id}">${photo && html`<img class="photo" src="${photo}" alt="Фото специалиста" loading="lazy">`}
    <h3 id="offer-${id}">${title}</h3><p>${[master, business].filter(Boolean).join(" · ")}</p>${where && html`<p>${where}</p>`}
    <b>${minutes}\u00A0мин · ${money(price)}</b>${rating(service)}${address && html`<p>${address}</p>`}
    <div class="card-actions">${phone && html`<a class="icon-only" data-icon="call" href="tel:${phone.replace(/[^\d+]/g, "")}">${phone}</a>`}
      ${email && html`<a class="icon-only" data-icon="mail" href="mailto:${email}">${email}</a>`}
      ${!isOwn && service.takesMessages && html`<button class="icon-only" type="button" data-icon="chats" data-write="${owner}" aria-describedby="offer-${id}">Написать в QUILBA</button>`}
      <a class="text-button" href="/beauty-specialist.html?owner=${encodeURIComponent(owner)}" aria-describedby="offer-${id}">Статусы · посты · рилсы · объявления · вакансии</a>
      ${!isOwn && html`<button class="secondary" type="button" data-free="${id}" aria-describedby="offer-${id}">Свободное время</button><a class="text-button" href="/beauty-waitlist.html?service=${encodeURIComponent(id)}" aria-describedby="offer-${id}">Лист ожидания · предложить другой салон</a>`}
      <div class="times">${times && timesOf(id, times)}</div></div></article>`;
}

/** `onBooked` runs once an hour has been booked. */
export function createOffers(page: BeautyPage, onBooked: () => void) {
  const { api, owner } = page;
  let place: HTMLElement | undefined;
  let services: readonly OfferedService[] = [];
  /** The free hours of each service that somebody has asked about. */
  const times = new Map<string, FreeTime[]>();
  const showCards = createCardList<OfferedService>({
    attribute: "data-offer",
    card: (service) => serviceCard(service, owner, times.get(service.id)),
  });

  async function readTimes(service: string): Promise<FreeTime[]> {
    // the copy on the device may offer hours that others have taken since
    const path = `beauty/slots?${new URLSearchParams({ service })}`;
    const free = readFreeTimes(await api(path, undefined, owner, { serverFirst: true }));
    times.set(service, free);
    if (place?.isConnected) showCards(place, [...services]);
    return free;
  }

  /** Whether a booking without an answer has arrived. Who doesn't learn of it would book a second hour. */
  async function isBooked(master: string, start: number): Promise<boolean> {
    const reply = await api("beauty/visits", undefined, owner, { serverFirst: true }).catch(orElse(null));
    return readVisits(reply).some(
      (visit) =>
        visit.client === owner && visit.master === master && visit.start === start && visit.status === "confirmed",
    );
  }

  async function book(offered: OfferedService, slot: string, free = times.get(offered.id)) {
    const { id: service, owner: master, title, price } = offered;
    const start = free?.find(({ id }) => id === slot)?.start;
    if (start === undefined) throw new Error("Это время больше недоступно. Выберите другое.");
    const isSure = await ask({
      title: "Подтвердить запись на выбранное время?",
      text: `${title} · ${shortDateTime(start)} · ${money(price)}`,
      yes: "Записаться",
    });
    if (!isSure) return undefined;
    try {
      await api("beauty/book", { id: uuid(), slot });
    } catch (error) {
      // the way back from the profile leads to this hour
      if (needsProfile(error)) changeAddress({ offer: service, hour: slot });
      // somebody else may have been faster
      void readTimes(service).catch(unheard);
      if (sendingFailure(error) !== "unknown" || !(await isBooked(master, start))) throw error;
    }
    times.delete(service);
    onBooked();
    return "Вы записаны. Визит появился в разделе «Мои записи».";
  }

  /** Goes on with the hour that was chosen before the profile was filled in. */
  async function takeUpHour(service: string, slot: string) {
    changeAddress({ offer: "", hour: "" });
    // the search may look only in the town of the new profile
    const [found, free] = await Promise.all([api("beauty/services", undefined, owner), readTimes(service)]);
    const offered = readServices(found).find(({ id }) => id === service);
    // not the hours of the cards: a search that has begun meanwhile forgets those
    return offered && book(offered, slot, free);
  }
  const { offer, hour } = Object.fromEntries(new URLSearchParams(location.search));
  if (offer && hour) void page.guarded(() => takeUpHour(offer, hour));

  page.buttons({
    async write(peer) {
      await openMemberChat(page, peer);
      return "";
    },
    async free(service) {
      await readTimes(service);
      sayFound(times.get(service)?.length ?? 0);
    },
    async book(slot, button) {
      const card = button.closest<HTMLElement>("[data-offer]");
      const offered = services.find(({ id }) => id === card?.dataset.offer);
      return offered && book(offered, slot);
    },
  });

  return {
    show(root: HTMLElement, next: readonly OfferedService[]): void {
      [place, services] = [root, next];
      showCards(root, [...next]);
    },
    /** Forgets the free hours: others may have taken them by now. */
    forgetTimes: (): void => times.clear(),
  };
}
