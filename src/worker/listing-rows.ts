import { isRecord } from "../kit/records";
import { serverNow } from "../kit/server-time";
import type { Listing, ListingStatus } from "../model/listing";

/** The rules for listings that the market's screens and the answers from saved copies share. */

/** Audiences of the beauty market: an offer for one of them also stands in "Lumessa". */
export const beautyAudienceIds = [
  "private_beauty",
  "cosmetologists",
  "salons",
  "clinics",
  "doctors",
  "hair",
  "nails",
  "lashes",
  "makeup",
  "spa",
  "beauty_training",
] as const;

/** The service goes on calling a listing active when its term has ended. */
export const listingStatus = (
  { status, published_until: until }: Pick<Listing, "status" | "published_until">,
  now = serverNow(),
): ListingStatus | "expired" => (status === "active" && until !== null && Number(until) <= now ? "expired" : status);

export interface ListingViewer {
  owner: string;
  /**
   * The field of the address. Any value adds the reader's own listings in every state; all values but "all" leave out
   * those of others.
   */
  mine?: string | null;
  now?: number;
}

/** The rows that may be shown now. A value that is no list is given back unchanged. */
export function visibleListingRows(rows: unknown, { owner, mine, now }: ListingViewer): unknown {
  if (!Array.isArray(rows)) return rows;
  return rows.filter(isRecord).flatMap((row) => {
    const status = listingStatus(row as unknown as Listing, now);
    const isOwn = row.owner === owner;
    const isWanted = !mine || mine === "all" || isOwn;
    return isWanted && (status === "active" || (mine && isOwn)) ? [{ ...row, status }] : [];
  });
}
