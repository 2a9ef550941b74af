import { isRecord } from "../kit/records";

/** What people offer and look for, as the service gives it. */

export const listingCategories = [
  "Бьюти",
  "Товары",
  "Недвижимость",
  "Автомобили",
  "Доставка",
  "Работа",
  "Другое",
] as const;
export const listingKinds = ["Продаю", "Ищу", "Услуга", "Аренда", "Работа"] as const;

export type ListingStatus = "active" | "pending_ad" | "closed";

export interface Listing {
  id: string;
  owner: string;
  title: string;
  body: string;
  /** Rubles, with kopecks. */
  price: number;
  category: (typeof listingCategories)[number];
  kind: (typeof listingKinds)[number];
  status: ListingStatus;
  /** End of its term. */
  published_until: number | null;
  country: string;
  city: string;
  district: string;
  /** Kilometres from the point that was searched around. */
  distance?: number | null;
  /** The first is the cover. */
  photos: readonly string[];
  author: string;
  created: number;
  liked: boolean;
  seller_type: string;
  item_condition: string;
  rental_period: string;
  property_role: string;
  audiences: readonly string[];
  product_group: string;
  promotion_text: string;
  allow_messages: boolean;
  /** Whether the owner takes calls of this reader. */
  allow_calls: boolean;
  /** Of a row in the paid strip: until then. */
  feature_expires?: number;
}

const isListing = (row: unknown): row is Listing =>
  isRecord(row) && typeof row.id === "string" && typeof row.title === "string";

/** The rows of a reply; what a later service sends in another shape is left out. */
export const readListings = (reply: unknown): readonly Listing[] =>
  Array.isArray(reply) ? reply.filter(isListing) : [];

/** Booked by nights, and not answered with a price. */
export const isRental = ({ kind, category }: Record<"kind" | "category", string>): boolean =>
  kind === "Аренда" && category === "Недвижимость";
