import type { App } from "../app/app";
import type { Lifetime } from "../kit/lifetime";
import { readListings } from "../model/listing";
import { mountBeautyMarket } from "./beauty-market";
import type { Listings } from "./offered-listings";
import { showSideListings } from "./side-listings";

/** All offers of suppliers, and those in the paid strip. */
const paths = ["listings?audience=beauty", "listings/beauty-featured"];

/** Each listing once. The row of the strip wins: it also tells until when the listing stands there. */
const union = (replies: unknown[]): Listings => [
  ...new Map(replies.flatMap((reply) => readListings(reply)).map((row) => [row.id, row])).values(),
];

let last: { owner: string; items: Listings } | undefined;

/** Shows the goods of suppliers on the screen of the masters. Answers with a function that reads them again. */
export function openBeautyShowcase({ api, getOwner, main, notice }: App, host: HTMLElement, life: Lifetime) {
  const owner = getOwner() ?? "";
  let market: ReturnType<typeof mountBeautyMarket> | undefined;
  return showSideListings({
    owner,
    life,
    path: () => "",
    api: async (_, ...request) => union(await Promise.all(paths.map((path) => api(path, ...request)))),
    isCurrent: () => !life.ended && getOwner() === owner,
    last: last?.owner === owner ? last.items : undefined,
    show(items) {
      last = { owner, items };
      const rows = { items, featured: items.filter(({ feature_expires }) => feature_expires) };
      if (market) market.update(rows);
      else market = mountBeautyMarket({ ...rows, host, scroller: main, life, me: { id: owner }, api, notice });
    },
  });
}
