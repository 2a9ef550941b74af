import { isRecord, recordsOf, textOf } from "../kit/records";

/** Stays in a rental object, counted in nights: from the day of arrival up to that of departure. Days are YYYY-MM-DD. */

export interface NightRange {
  start: string;
  /** The day of departure: the night after it is free. */
  end: string;
}

export const rentalStates = {
  pending: "Ожидает подтверждения",
  confirmed: "Подтверждено",
  blocked: "Закрыто владельцем",
  cancelled: "Отменено",
} as const;

export type RentalStatus = keyof typeof rentalStates;

export interface RentalBooking extends NightRange {
  id: string;
  listing: string;
  owner: string;
  /** The guest's account; the owner's own when he has closed the dates. */
  guest: string;
  guest_name: string;
  title: string;
  city: string;
  status: RentalStatus;
  /** Rubles for the whole stay; null when both sides agree on the price themselves. */
  total: number | null;
}

export interface RentalAvailability {
  busy: readonly NightRange[];
  /** `price` is that of one night. */
  nightly: boolean;
  price: number;
  bookings: readonly RentalBooking[];
}

const isBooking = (row: unknown): row is RentalBooking =>
  isRecord(row) &&
  [row.id, row.start, row.end].every((value) => typeof value === "string") &&
  Object.hasOwn(rentalStates, textOf(row.status));

/** The bookings of a reply. Rows of a newer server that this build doesn't know are left out. */
export const readBookings = (reply: unknown): readonly RentalBooking[] =>
  Array.isArray(reply) ? reply.filter(isBooking) : [];

export function readAvailability(reply: unknown): RentalAvailability {
  if (!isRecord(reply)) throw new Error("Не удалось загрузить данные");
  return {
    busy: recordsOf(reply.busy).map(({ start, end }) => ({ start: textOf(start), end: textOf(end) })),
    nightly: reply.nightly === true,
    price: Number(reply.price),
    bookings: readBookings(reply.bookings),
  };
}

const dayMs = 86_400_000;

/** NaN while one of the days is missing. */
export const nightsOf = ({ start, end }: NightRange): number => (Date.parse(end) - Date.parse(start)) / dayMs;

/** The price of a stay in rubles, to the kopeck. */
export const stayPrice = (price: number, nights: number): number => Math.round(price * nights * 100) / 100;
