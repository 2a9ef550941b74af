import { isRecord } from "../kit/records";

/** The listings of the market, as the server sends them. */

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

export const sellerTypes = ["personal", "business"] as const;
export const itemConditions = ["unspecified", "new", "used"] as const;
export const rentalPeriods = ["unspecified", "daily", "monthly"] as const;

/** The most characters of its texts. */
export const listingLengths = { title: 120, body: 5000, promotion_text: 300, advertiser: 500 } as const;

/** The highest price. */
export const mostRubles = 1e12;

/** What it costs to tell one person who saved a listing about a discount, in kopecks. */
export const recipientKopeks = 5000;

/** For how many days a new listing can be published. */
export const listingDays = [14, 30] as const;

/** The most listings in one list of the market. */
export const mostListings = 500;

/** The first photo is the cover. */
export const mostPhotos = 10;

export const listingStatuses = ["active", "pending_ad", "closed"] as const;
export type ListingStatus = (typeof listingStatuses)[number];

export interface Listing {
  id: string;
  owner: string;
  title: string;
  body: string;
  /** In rubles; may have kopecks after the point. */
  price: number;
  category: (typeof listingCategories)[number];
  kind: (typeof listingKinds)[number];
  status: ListingStatus;
  /** When the listing ends, in ms. */
  published_until: number | null;
  country: string;
  city: string;
  district: string;
  /** In kilometres, from the centre of the search. */
  distance?: number | null;
  /** File ids; the first photo is the cover. */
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
  /** Whether the owner accepts calls from this reader. */
  allow_calls: boolean;
  /** Only for paid placements: when the placement ends, in ms. */
  feature_expires?: number;
}

const isListing = (row: unknown): row is Listing =>
  isRecord(row) && typeof row.id === "string" && typeof row.title === "string";

/** The listings in a reply. Rows that a newer server sends in another form are left out. */
export const readListings = (reply: unknown): readonly Listing[] =>
  Array.isArray(reply) ? reply.filter(isListing) : [];

/** Whether the listing is booked by nights. For other listings people offer a price. */
export const isRental = ({ kind, category }: Record<"kind" | "category", string>): boolean =>
  kind === "Аренда" && category === "Недвижимость";
