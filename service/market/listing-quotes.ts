/*
 * Answers what a discount campaign for a listing would cost and whether the listing qualifies for
 * the beauty strip. Both routes accept only a published listing of the asking account, and they
 * read from the database without writing to it.
 */
import type { Hono } from "hono";
import { discountCampaignQuote } from "../../src/market/discount-quote";
import { mostRubles } from "../../src/model/listing";
import { numberOf, readBody, textOf } from "../body";
import { isApart } from "../privacy";
import { Refusal } from "../refusal";
import type { Service } from "../service";
import type { Env } from "../session";
import { isForBeauty, openOwnListing } from "./listings";

/** Calculates the price for advertising a listing. Nothing can be paid here, and nothing is sent. */
export function routes(app: Hono<Env>, service: Service): void {
  const { one } = service;

  // Ownership is checked first, so a stranger doesn't learn from the answer whether the listing is
  // published.
  function openPublished(account: string, id: unknown) {
    const listing = openOwnListing(service, account, id);
    if (!listing.published) throw new Refusal(422, "Объявление не опубликовано.");
    return listing;
  }

  app.post("/api/listings/discount-quote", async (context) => {
    const { id, mode, value } = await readBody(context);
    const { account } = context.var;
    const { id: listing, price } = openPublished(account, id);
    // Counts the likes, leaving out the owner's own and those of accounts separated from the owner
    // by a block.
    const likes = one<{ count: number }>(
      `select count(*) as count from listing_likes
       where listing = @listing and account <> @owner and not ${isApart("listing_likes.account", "@owner")}`,
      { listing, owner: account },
    );
    // Rounding is needed because 19.99 * 100 gives slightly less than 1999. The upper limit for
    // `value` is the same in both modes; whether it suits the price is left to the calculation.
    const wish = {
      priceKopeks: Math.round(price * 100),
      recipients: likes?.count ?? 0,
      mode: textOf(mode, 20),
      value: numberOf(value, 0, mostRubles),
    };
    try {
      return context.json(discountCampaignQuote(wish));
    } catch (error) {
      // A discount above the price makes the calculation throw, and its message becomes the text
      // of the refusal.
      throw new Refusal(422, error instanceof Error ? error.message : String(error));
    }
  });

  app.post("/api/listings/beauty-featured-quote", async (context) => {
    const { id } = openPublished(context.var.account, (await readBody(context)).id);
    // `isForBeauty` yields an SQL condition, so the stored listing is asked once more by its id.
    if (!one(`select 1 from listings where id = ? and ${isForBeauty("listings")}`, id))
      throw new Refusal(422, "Сначала выберите для объявления бьюти-аудиторию.");
    return context.json({ ok: true });
  });
}
