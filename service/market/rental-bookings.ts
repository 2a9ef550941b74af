import { randomUUID } from "node:crypto";
import type { Hono } from "hono";
import { money } from "../../src/kit/money";
import { nightsOf, type RentalStatus, rentalStates, stayPrice } from "../../src/market/rental-booking";
import { isRental } from "../../src/model/listing";
import { needName } from "../account/profile";
import { choiceOf, dayOf, idOf, readBody, textOf } from "../body";
import { oneOf } from "../database";
import { once } from "../once";
import { isApart } from "../privacy";
import { Refusal } from "../refusal";
import type { Service } from "../service";
import type { Env } from "../session";
import { isListingShown, openListing } from "./listings";

/** The stays in rental objects. For dates that the owner has closed, the owner is stored as the guest. */
export const tables = `
  create table if not exists rental_bookings (
    id text primary key,
    listing text not null references listings (id) on delete cascade,
    guest text not null references accounts (id) on delete cascade,
    -- days as YYYY-MM-DD; the night after the departure is free
    arrival text not null,
    departure text not null,
    status text not null ${oneOf("status", Object.keys(rentalStates))},
    -- the price in rubles when the stay was requested
    total real,
    created integer not null
  );
  create index if not exists rental_bookings_listing on rental_bookings (listing, status);
  create index if not exists rental_bookings_guest on rental_bookings (guest);`;

interface Booking {
  id: string;
  listing: string;
  owner: string;
  arrival: string;
  departure: string;
  status: RentalStatus;
  shown: number;
}

const takesNights = "rental_bookings.status in ('confirmed', 'blocked')";
/** SQL: after a block, only accepted stays remain visible. */
const isShown = `(${takesNights} or not ${isApart("guest", "owner")})`;

const mostNights = 366;

const isOver = "(rental_bookings.status = 'cancelled' or departure < @today)";

export function routes(app: Hono<Env>, service: Service): void {
  const { one, all, run, now, atomic } = service;

  /** In UTC, where a day ends later than anywhere in Russia: whoever arrives tonight can still ask. */
  const today = (): string => new Date(now()).toISOString().slice(0, 10);

  /**
   * The stays of an account as guest and owner. Future ones come first in their order, then past ones with the
   * latest on top.
   */
  const bookingsOf = (account: string, listing: string | null = null): object[] =>
    all(
      `select rental_bookings.id, listing, owner, guest, coalesce(accounts.name, '') as guest_name, title, city,
         arrival as start, departure as "end", rental_bookings.status, total
       from rental_bookings join listings on listings.id = listing join accounts on accounts.id = guest
       where @account in (owner, guest) and (@listing is null or listing = @listing) and ${isShown}
       order by ${isOver}, iif(${isOver}, -1, 1) * julianday(arrival), rental_bookings.created`,
      { account, listing, today: today() },
    );

  const isTaken = (listing: string, start: string, end: string): boolean =>
    one(
      `select 1 from rental_bookings where listing = ? and ${takesNights} and arrival < ? and departure > ?`,
      listing,
      end,
      start,
    ) !== undefined;

  app.get("/api/rental-bookings", (context) => {
    const { account } = context.var;
    // guests keep access to the calendar of their stay, whatever happens to the listing
    const listing = one<{ id: string; price: number; rental_period: string }>(
      `select id, price, rental_period from listings where id = @id and (${isListingShown("listings")} or exists
         (select 1 from rental_bookings where listing = listings.id and guest = @account and status = 'confirmed'))`,
      { id: context.req.query("listing") ?? "", account, now: now() },
    );
    if (!listing) throw new Refusal(404, "Объявление снято с публикации или недоступно.");
    const { id, price, rental_period } = listing;
    return context.json({
      busy: all(
        `select arrival as start, departure as "end" from rental_bookings where listing = ? and ${takesNights} order by arrival`,
        id,
      ),
      nightly: rental_period === "daily",
      price,
      bookings: bookingsOf(account, id),
    });
  });

  app.get("/api/rental-bookings/mine", (context) => context.json(bookingsOf(context.var.account)));

  /**
   * Requests a stay, or closes the dates when the owner asks. `seen` is the price of a night that the guest has
   * seen.
   */
  function book(account: string, form: Record<string, unknown>, seen: unknown): void {
    const listing = openListing(service, account, form.listing);
    if (!isRental(listing)) throw new Refusal(422, "Календарь есть только у аренды недвижимости.");
    const [start, end] = [form.start, form.end].map((day) => dayOf(day, "Выберите даты.")) as [string, string];
    if (end <= start) throw new Refusal(400, "Дата выезда должна быть позже даты заезда.");
    // requested again on another device, or by a form that has lost its id
    const stands = one(
      `select 1 from rental_bookings
       where listing = ? and guest = ? and arrival = ? and departure = ? and status <> 'cancelled'`,
      listing.id,
      account,
      start,
      end,
    );
    if (stands) return;
    if (nightsOf({ start, end }) > mostNights)
      throw new Refusal(400, "Занять даты можно не больше чем на год. Проверьте год и месяц выезда.");
    const isOwner = listing.owner === account;
    if (!isOwner && start < today()) throw new Refusal(422, "Этот день заезда уже прошёл. Выберите другие даты.");
    if (isTaken(listing.id, start, end)) throw new Refusal(409, "Часть этих ночей уже занята. Выберите другие даты.");
    needName(service, account);
    const isPriced = !isOwner && listing.rental_period === "daily";
    if (isPriced && seen !== undefined && seen !== listing.price)
      throw new Refusal(
        422,
        `Цена изменилась: теперь ${money(listing.price)} за ночь. Проверьте сумму и отправьте ещё раз.`,
      );
    run(
      `insert into rental_bookings (id, listing, guest, arrival, departure, status, total, created)
       values (?, ?, ?, ?, ?, ?, ?, ?)`,
      randomUUID(),
      listing.id,
      account,
      start,
      end,
      isOwner ? "blocked" : "pending",
      isPriced ? stayPrice(listing.price, nightsOf({ start, end })) : null,
      now(),
    );
  }

  /** Decides about a stay. Repeating a decision succeeds, because its first answer may have been lost. */
  function decide(account: string, { id, listing, action }: Record<string, unknown>): void {
    const wanted = choiceOf(action, ["confirm", "cancel"]) === "confirm" ? "confirmed" : "cancelled";
    const booking = one<Booking>(
      `select rental_bookings.id, listing, owner, arrival, departure, rental_bookings.status, ${isShown} as shown
       from rental_bookings join listings on listings.id = listing
       where rental_bookings.id = @id and listing = @listing and @account in (owner, guest)`,
      { id: textOf(id, 100), listing: textOf(listing, 100), account },
    );
    if (!booking) throw new Refusal(404, "Бронирование не найдено.");
    if (booking.status === wanted) return;
    if (wanted === "confirmed") {
      if (booking.owner !== account) throw new Refusal(403, "Подтвердить заявку может только владелец.");
      if (booking.status !== "pending" || !booking.shown) throw new Refusal(409, "Эту заявку уже нельзя подтвердить.");
      if (isTaken(booking.listing, booking.arrival, booking.departure))
        throw new Refusal(409, "Часть этих ночей уже занята. Подтвердить заявку нельзя.");
    }
    run("update rental_bookings set status = ? where id = ?", wanted, booking.id);
  }

  app.post("/api/rental-bookings", async (context) => {
    // the price isn't part of the repeated request: it may have changed since the first try
    const { requestId = randomUUID(), price, ...form } = await readBody(context);
    const { account } = context.var;
    if (form.action !== undefined) atomic(() => decide(account, form));
    else
      once(service, { account, call: "rental-booking", key: idOf(requestId), body: form }, () => {
        book(account, form, price);
        return { ok: true };
      });
    return context.json({ ok: true });
  });
}
