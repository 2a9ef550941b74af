/*
 * Shows one account's bookings as cards and keeps the last rows between visits. A single server
 * list feeds everything: each reply is stored in `rows` and passed to the current `show` callback,
 * which exists only while the screen is open. `open` installs that callback, and the end of the
 * screen's lifetime removes it, so replies that come later still update the stored rows. `settle`
 * puts a confirmed status through the same list, so stored rows and cards stay in step.
 */
import type { App } from "../app/app";
import { mountNearCards } from "../forms/near-cards";
import { createServerList } from "../forms/server-list";
import type { StandingPage } from "../forms/standing-screens";
import { dayName } from "../kit/formats";
import { elementOf, html, type Markup } from "../kit/html";
import { createLifetime } from "../kit/lifetime";
import { money } from "../kit/money";
import { keepSame } from "../kit/same-data";
import { head } from "../kit/screen-parts";
import { type RentalBooking, type RentalStatus, readBookings, rentalStates } from "./rental-booking";

/** «Мои бронирования»: the stays that a person has booked, and those that others ask him for. */

type Bookings = readonly RentalBooking[];

const page = (): Markup => html`<div class="bookings">${head("Мои бронирования")}
  <p class="lead">Ваши заявки и заявки на ваши объекты. Платежи не подключены.</p>
  <div class="booking-list"></div><div class="empty" hidden><h2>Бронирований пока нет</h2></div>
  <button class="secondary" type="button" data-route="market">Найти жильё</button></div>`;

export function bookingCard(booking: RentalBooking, account: string): Markup {
  const { id, listing, owner, guest, guest_name, title, city, start, end, status, total } = booking;
  // One comparison decides the whole point of view: the tag, whether the guest is named, who is
  // written to, and whether a pending request can be confirmed.
  const isLandlord = owner === account;
  // Several cards carry buttons with the same words. Pointing each at the title and dates of its
  // own booking tells a screen reader which stay the button belongs to.
  const about = html`aria-describedby="stay-${id} days-${id}"`;
  const action = (name: "confirm" | "cancel", kind: string, text: string) =>
    html`<button class="${kind}" type="button" data-rental-action="${name}" data-booking="${id}" data-object="${listing}" ${about}>${text}</button>`;
  // A row whose guest is the owner has nobody on the other side, so it gets neither a guest name
  // nor a button for writing. A blocked row uses the same `cancel` action as a real booking, only
  // with other words. For a start of 2030-05-17 the calendar button carries the month 2030-05.
  return html`<article class="card booking" data-stay="${id}"><p class="tag">${isLandlord ? "Вы — арендодатель" : "Вы — арендатор"}</p>
    <h3 id="stay-${id}" dir="auto">${title}</h3>${guest !== owner && isLandlord && guest_name && html`<p dir="auto">Арендатор: <b>${guest_name}</b></p>`}<p id="days-${id}">${city && `${city} · `}${dayName(start)} → ${dayName(end)}</p>
    <small class="state" data-state="${status}">${rentalStates[status]}</small>
    ${total !== null && html`<p>Стоимость проживания: <b>${money(total)}</b> · оплата отдельно</p>`}
    <div class="text-actions">${isLandlord && status === "pending" && action("confirm", "primary", "Подтвердить заявку")}
      <button class="text-button" type="button" data-rental="${listing}" data-month="${start.slice(0, 7)}" ${about}>Календарь объекта</button>
      ${guest !== owner && html`<button class="text-button" type="button" data-peer="${isLandlord ? guest : owner}" data-about="${title}" ${about}>${isLandlord ? "Написать арендатору" : "Написать арендодателю"}</button>`}
      ${status !== "cancelled" && (status === "blocked" ? action("cancel", "text-button", "Открыть даты") : action("cancel", "text-button danger", "Отменить бронирование"))}</div></article>`;
}

/** The bookings of one account. They are kept while their screen is closed, so it opens at once the next time. */
export function createBookings({ api, main, getOwner }: App, owner: string) {
  // Null means that nothing has been read yet; an empty array is a real answer and brings up the
  // empty state.
  let rows: Bookings | null = null;
  let show: ((rows: Bookings) => void) | null = null;

  const list = createServerList<Bookings>({
    api,
    owner,
    path: () => "rental-bookings/mine",
    read: (reply) => keepSame(rows ?? [], readBookings(reply)),
    show(next) {
      rows = next;
      show?.(next);
    },
    isCurrent: () => getOwner() === owner,
  });

  return {
    owner,
    find: (listing: string): RentalBooking | undefined => rows?.find((row) => row.listing === listing),

    /** Opens the screen. `place`: how far it was scrolled when somebody comes back to it. */
    open(place = 0): StandingPage {
      const life = createLifetime();
      const root = elementOf(page());
      const cards = root.querySelector(".booking-list") as HTMLElement;
      const near = mountNearCards<RentalBooking>({
        root: cards,
        scroller: main,
        life,
        attribute: "data-stay",
        key: ({ id }) => id,
        card: (booking) => bookingCard(booking, owner),
      });
      show = (next) => {
        // until then the router shows that the screen loads
        if (!root.isConnected) main.replaceChildren(root);
        near.set(next);
        (cards.nextElementSibling as HTMLElement).hidden = next.length > 0;
      };
      // From here on replies only refresh `rows`; without this they would go on drawing into a
      // closed screen.
      life.own(() => {
        show = null;
      });
      // An empty array passes this test too, so a known empty list is drawn at once.
      if (rows) show(rows);
      // Scrolling comes after the cards, since a page without them would be too short to reach the
      // old position.
      main.scrollTop = place;
      // Until the first rows are drawn `root` isn't in the document, so `isCurrent` is false
      // during the first load.
      return { life, isCurrent: () => !life.ended && root.isConnected && getOwner() === owner, refresh: list.refresh };
    },

    /** Shows what the server has confirmed; an older copy on the device can't undo it. */
    async settle(id: string, status: RentalStatus): Promise<void> {
      // Makes a new array in which only the matching row is replaced; an unknown id leaves the
      // rows as they were.
      const apply = (all: Bookings) => all.map((row) => (row.id === id ? { ...row, status } : row));
      await list.change(apply, async () => undefined);
    },

    refresh: list.refresh,
  };
}

export type OwnBookings = ReturnType<typeof createBookings>;
