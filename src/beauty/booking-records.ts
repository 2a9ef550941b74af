import { isRecord, recordsOf, textOf } from "../kit/records";

/** What the server tells of bookable services, free hours and visits. */

export interface OfferedService {
  id: string;
  /** The master's account. */
  owner: string;
  title: string;
  master: string;
  /** The organisation; empty when the master works for himself. */
  business: string;
  /** Country, city and district, as far as they are known. */
  place: readonly string[];
  /** Kilometres from the point of the search. */
  distance: number | null;
  minutes: number;
  /** Whole rubles. */
  price: number;
  reviews: number;
  stars: number;
  address: string;
  phone: string;
  email: string;
  takesMessages: boolean;
  photo: string;
}

export interface FreeTime {
  id: string;
  start: number;
}

export interface OwnTime extends FreeTime {
  title: string;
  /** Clients may still book it. */
  isOpen: boolean;
  isBooked: boolean;
  /** The master has another visit then. */
  isTaken: boolean;
}

export const bookingStatuses = ["confirmed", "completed", "cancelled"] as const;
export type VisitStatus = (typeof bookingStatuses)[number];

export interface BookedVisit {
  id: string;
  title: string;
  start: number;
  end: number;
  /** Whole rubles. */
  price: number;
  status: VisitStatus;
  master: string;
  masterName: string;
  client: string;
  clientName: string;
  rating: number;
  review: string;
  reviewPhoto: string;
  reply: string;
  replyPhoto: string;
  /** The rating counts for the master's stars. */
  isPublished: boolean;
  /** The master has left the salon: its office decides. */
  isLocked: boolean;
}

const numberOf = (value: unknown): number => (typeof value === "number" ? value : 0);

/** Photos come from this site only. */
const photoOf = (value: unknown): string => (/^\/api\/files\/[\w-]+$/.test(textOf(value)) ? textOf(value) : "");

export const readServices = (reply: unknown): OfferedService[] =>
  recordsOf(reply).map((row) => ({
    id: textOf(row.id),
    owner: textOf(row.owner),
    title: textOf(row.title),
    master: textOf(row.name),
    business: textOf(row.business_title),
    place: [row.country, row.city, row.district].map(textOf).filter(Boolean),
    distance: typeof row.distance === "number" ? row.distance : null,
    minutes: numberOf(row.duration),
    price: numberOf(row.price),
    reviews: numberOf(row.reviews),
    stars: numberOf(row.stars),
    address: textOf(row.address),
    phone: textOf(row.phone),
    email: textOf(row.email),
    takesMessages: row.allow_messages === true,
    photo: photoOf(row.photo),
  }));

export const readFreeTimes = (reply: unknown): FreeTime[] =>
  recordsOf(reply).map(({ id, start }) => ({ id: textOf(id), start: numberOf(start) }));

export const readOwnTimes = (reply: unknown): OwnTime[] =>
  recordsOf(reply).map(({ id, start, title, active, booked, taken }) => ({
    id: textOf(id),
    start: numberOf(start),
    title: textOf(title),
    isOpen: active === true,
    isBooked: booked === true,
    isTaken: taken === true,
  }));

const isStatus = (value: unknown): value is VisitStatus => bookingStatuses.some((status) => status === value);

export const readVisits = (reply: unknown): BookedVisit[] =>
  recordsOf(reply).flatMap((row) =>
    isStatus(row.status)
      ? {
          id: textOf(row.id),
          title: textOf(row.title),
          status: row.status,
          start: numberOf(row.start),
          end: numberOf(row.end),
          price: numberOf(row.price),
          master: textOf(row.owner),
          masterName: textOf(row.master_name),
          client: textOf(row.client),
          clientName: textOf(row.client_name),
          rating: numberOf(row.rating),
          review: textOf(row.review),
          reviewPhoto: photoOf(row.review_photo),
          reply: textOf(row.reply),
          replyPhoto: photoOf(row.reply_photo),
          isPublished: row.published === true,
          isLocked: row.locked === true,
        }
      : [],
  );

/** The place in the reader's profile, with which the search begins. */
export interface OwnPlace {
  country: string;
  city: string;
  lat: number | null;
  lng: number | null;
}

export function readOwnPlace(account: unknown): OwnPlace {
  const { profile }: Record<string, unknown> = isRecord(account) ? account : {};
  const { country, city, lat, lng }: Record<string, unknown> = isRecord(profile) ? profile : {};
  const degrees = (value: unknown) => (typeof value === "number" ? value : null);
  return { country: textOf(country), city: textOf(city), lat: degrees(lat), lng: degrees(lng) };
}
