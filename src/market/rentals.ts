/*
 * Connects rental calendars and bookings to the app as one screen and two button actions. The
 * bookings object of the current owner is shared: the screen, the calendar and the actions reach
 * it through one function, which replaces it when the account changes. The calendar opened last is
 * kept too, so that a confirmed or cancelled booking can be read again in both places. Each action
 * first asks for the owner and uses that same owner to its end.
 */
import type { App } from "../app/app";
import { needOwner } from "../app/need-owner";
import { createStandingScreens } from "../forms/standing-screens";
import { announce } from "../kit/announce";
import { ask, wordsOf } from "../kit/dialogs";
import { unheard } from "../kit/faults";
import { failureText } from "../kit/request-json";
import { createBookings, type OwnBookings } from "./bookings-page";
import { type RentalCalendar, type RentalObject, rentalCalendar } from "./rental-calendar";
import { readListing, shownListings } from "./shown-listings";

/** Opens the calendars of rental objects, and the bookings of both sides. */
export function openSection(app: App) {
  const { api, notice } = app;
  let known: OwnBookings | null = null;
  let calendar: RentalCalendar | null = null;

  // Keeps one object per owner, so repeated calls share its state. Another owner gets a new one,
  // and the former is dropped.
  function bookingsOf(owner: string): OwnBookings {
    if (known?.owner !== owner) known = createBookings(app, owner);
    return known;
  }

  const pages = createStandingScreens(app, {
    open: (place?: number) => bookingsOf(needOwner(app)).open(place),
    placeOf: () => app.main.scrollTop,
  });

  async function findObject(owner: string, id: string): Promise<RentalObject> {
    // Tries what is already at hand before the server: the bookings, then the listings on the
    // screen behind. Only when neither has the object is a request made.
    const booked = bookingsOf(owner).find(id);
    if (booked) return { id, title: booked.title, owner: booked.owner };
    const shown = shownListings(owner)
      ?.listings()
      .find((listing) => listing.id === id);
    if (shown) return shown;
    const listing = await readListing(api, owner, id);
    if (!listing) throw new Error("Объявление снято с публикации или недоступно.");
    return listing;
  }

  /** Reads the bookings again wherever they are shown. A failure here is no failure of the action before. */
  async function refreshBookings(owner: string): Promise<void> {
    // allSettled lets each side fail without stopping the other. With no calendar, or one that is
    // no longer current, the second entry is a plain value, which counts as settled.
    await Promise.allSettled([bookingsOf(owner).refresh(), calendar?.isCurrent() && calendar.refresh()]);
  }

  return {
    screens: { bookings: pages.screen("bookings") },
    actions: {
      async rental(id: string, { dataset }: HTMLButtonElement): Promise<void> {
        const owner = needOwner(app);
        calendar = await rentalCalendar(app, {
          owner,
          id,
          month: dataset.month,
          findObject: () => findObject(owner, id),
          // Not awaited, and its failure goes to unheard, so the calendar doesn't depend on the
          // bookings being read.
          onBooked: () => void bookingsOf(owner).refresh().catch(unheard),
        });
      },

      async rentalAction(action: string, button: HTMLButtonElement): Promise<void> {
        const owner = needOwner(app);
        const { booking = "", object } = button.dataset;
        const isConfirmed = action === "confirm";
        const question = {
          title: "Отменить бронирование?",
          about: wordsOf(button),
          text: "Подтверждённые даты снова станут свободными.",
          yes: "Отменить бронирование",
          no: "Вернуться",
          isHarmful: true,
        };
        // Only "confirm" goes through without a question. Any other action is asked about and,
        // once accepted, settled as "cancelled".
        if (!isConfirmed && !(await ask(question))) return;
        try {
          await api("rental-bookings", { listing: object, id: booking, action }, owner);
          // Reached only when the request has succeeded; a refusal jumps to the notice below.
          await bookingsOf(owner).settle(booking, isConfirmed ? "confirmed" : "cancelled");
          announce(window, "quilba-calendar-changed");
          notice(
            isConfirmed
              ? "Бронь подтверждена. Заезд и выезд появились в календарях обеих сторон."
              : "Бронирование отменено",
          );
        } catch (error) {
          notice(failureText(error));
        }
        // after a refusal, too: the other side may have been faster
        await refreshBookings(owner);
      },
    },
  };
}
