import { isRecord } from "../kit/records";
import type { Listing, ListingStatus } from "../model/listing";

/** What the screens of the market and the device's own answers both have to know of a listing. */

/** An offer for one of them also stands in "Lumessa". */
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
  now = Date.now(),
): ListingStatus | "expired" => (status === "active" && until !== null && Number(until) <= now ? "expired" : status);

export interface ListingViewer {
  owner: string;
  /** As it was asked for: with any value the reader's own ones are there in every state, with all but "all" no others. */
  mine?: string | null;
  now?: number;
}

/** Rows as they may be shown now. What is no list stays as it is. */
export function visibleListingRows(rows: unknown, { owner, mine, now }: ListingViewer): unknown {
  if (!Array.isArray(rows)) return rows;
  return rows.filter(isRecord).flatMap((row) => {
    const status = listingStatus(row as unknown as Listing, now);
    const isOwn = row.owner === owner;
    const isWanted = !mine || mine === "all" || isOwn;
    return isWanted && (status === "active" || (mine && isOwn)) ? [{ ...row, status }] : [];
  });
}
