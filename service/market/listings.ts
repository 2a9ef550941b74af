import type { Hono } from "hono";
import { type Listing, type ListingStatus, listingStatuses, mostListings } from "../../src/model/listing";
import { beautyAudienceIds } from "../../src/worker/listing-rows";
import { oneOf } from "../database";
import { isApart, takesCalls } from "../privacy";
import { Refusal } from "../refusal";
import { readPlace } from "../searched-place";
import type { Service } from "../service";
import type { Env } from "../session";

/** The listings of the market, and who can see them. */
export const tables = `
  create table if not exists listings (
    id text primary key,
    owner text not null references accounts (id) on delete cascade,
    -- a listing with a request for advertising stays unpublished
    status text not null ${oneOf("status", listingStatuses)},
    kind text not null,
    category text not null,
    title text not null,
    body text not null,
    -- rubles, with kopecks
    price real not null,
    seller_type text not null,
    item_condition text not null,
    rental_period text not null,
    property_role text not null default 'unspecified',
    audiences text not null default '[]',
    product_group text not null default 'general',
    promotion_text text not null default '',
    advertiser text not null default '',
    country text not null default '',
    city text not null default '',
    district text not null default '',
    -- the exact place, which is never sent to others
    lat real,
    lng real,
    allow_messages integer not null default 1,
    allow_calls integer not null default 1,
    publication_days integer not null,
    published_until integer,
    -- the end of its paid place
    feature_expires integer,
    created integer not null
  );
  create index if not exists listings_active on listings (created desc, id) where status = 'active';
  create index if not exists listings_owner on listings (owner);
  create index if not exists listings_featured on listings (feature_expires) where feature_expires is not null;
  create table if not exists listing_photos (
    listing text not null references listings (id) on delete cascade,
    place integer not null,
    file text not null references files (id),
    primary key (listing, place)
  ) without rowid;
  create index if not exists listing_photos_file on listing_photos (file);
  create table if not exists listing_likes (
    listing text not null references listings (id) on delete cascade,
    account text not null references accounts (id) on delete cascade,
    created integer not null,
    primary key (listing, account)
  ) without rowid;
  create index if not exists listing_likes_account on listing_likes (account);`;

/** SQL: whether the listing is published and hasn't expired at `@now`. */
export const isPublished = (listing: string) =>
  `(${listing}.status = 'active' and (${listing}.published_until is null or ${listing}.published_until > @now))`;

/** SQL: whether `@account` can find the listing. A block hides it in both directions. */
export const isOffered = (listing: string) =>
  `(${isPublished(listing)} and not ${isApart(`${listing}.owner`, "@account")})`;

/** SQL: whether `@account` may open the listing with its photos and comments. */
export const isListingShown = (listing: string) => `(${listing}.owner = @account or ${isOffered(listing)})`;

/**
 * `answers` and `person` name a table and its column, while `one` and `other` are SQL for two
 * accounts. The pair is compared in both orders, so either of them can be the owner. No status is
 * checked: a cancelled stay still connects them.
 */
const isIn = (answers: string, person: string, one: string, other: string) => `exists (select 1 from ${answers}
  join listings on listings.id = listing where (owner, ${person}) in (values (${one}, ${other}), (${other}, ${one})))`;

/** SQL: whether one of the two has answered a listing of the other or has asked for a stay there. */
export const isAnswered = (one: string, other: string) =>
  `(${isIn("listing_replies", "author", one, other)} or ${isIn("rental_bookings", "guest", one, other)})`;

/**
 * A row as SQLite returns it, with `audiences` still as JSON text. The query takes `listings.*`,
 * so the object also carries undeclared columns such as `lat` and `lng` and can't be sent to
 * others as it is.
 */
export interface OpenListing {
  id: string;
  owner: string;
  title: string;
  body: string;
  price: number;
  category: Listing["category"];
  kind: Listing["kind"];
  status: ListingStatus;
  rental_period: string;
  property_role: string;
  audiences: string;
  allow_messages: number;
  /** 1 when others can see and answer the listing. */
  published: number;
}

/** Finds a listing that the account may open. */
export function openListing({ one, now }: Service, account: string, id: unknown): OpenListing {
  const listing = one<OpenListing>(
    `select listings.*, ${isPublished("listings")} as published from listings
     where id = @id and ${isListingShown("listings")}`,
    { id: typeof id === "string" ? id : "", account, now: now() },
  );
  // One answer for a listing that doesn't exist, has expired or is hidden by a block, so it
  // doesn't tell which.
  if (!listing) throw new Refusal(404, "Объявление снято с публикации или недоступно.");
  return listing;
}

/**
 * Someone else's listing gives 404 while it is hidden and 403 while it can be seen. Its owner gets
 * it in any status.
 */
export function openOwnListing(service: Service, account: string, id: unknown): OpenListing {
  const listing = openListing(service, account, id);
  if (listing.owner !== account) throw new Refusal(403, "Это может только автор объявления.");
  return listing;
}

const columns = `listings.id, owner, coalesce(accounts.name, '') as author,
  coalesce(nickname, '') as nickname, title, body, price, category, kind, status,
  published_until, country, city, district, seller_type, item_condition, rental_period, property_role, audiences,
  product_group, promotion_text, listings.created, allow_messages,
  (select json_group_array(file) from (select file from listing_photos where listing = listings.id order by place)) as photos,
  exists (select 1 from listing_likes where listing = listings.id and account = @account) as liked,
  allow_calls and (owner = @account or ${takesCalls("listings.owner", "@account")}) as allow_calls`;

type Row = Record<string, unknown>;

/**
 * `distance` is left out unless it is a number, and is rounded to tenths: 12.34 becomes 123.4,
 * then 123, then 12.3. `photos` and `audiences` must be in the row, since `JSON.parse` throws on
 * the text `undefined`.
 */
const shownListing = ({ distance, ...row }: Row) => ({
  ...row,
  ...(typeof distance === "number" && { distance: Math.round(distance * 10) / 10 }),
  ...Object.fromEntries(["photos", "audiences"].map((name) => [name, JSON.parse(String(row[name]))])),
  ...Object.fromEntries(["liked", "allow_messages", "allow_calls"].map((name) => [name, Boolean(row[name])])),
});

/** Reads a listing as its owner gets it back. */
export const readOwnListing = ({ all }: Service, account: string, id: string) =>
  all<Row>(`select ${columns} from listings join accounts on accounts.id = owner where listings.id = @id`, {
    account,
    id,
  }).map(shownListing)[0];

const hasWords = `matches(@words, title, body,
  (select concat_ws(' @', accounts.name, nickname) from accounts where accounts.id = owner))`;

const beautyAudiences = beautyAudienceIds.map((id) => `'${id}'`).join();
export const isForBeauty = (listing: string) =>
  `exists (select 1 from json_each(${listing}.audiences) where value in (${beautyAudiences}))`;

export function routes(app: Hono<Env>, service: Service): void {
  const { all, now } = service;

  app.get("/api/listings", (context) => {
    const query = context.req.query();
    const { mine = "", others = "", listing = "", owner = "", audience = "", kind = "", category = "", limit } = query;
    const { account } = context.var;
    const isAround = Boolean(query.lat && query.lng && query.radius);
    const around = (name: string) => (isAround ? Number(query[name]) : null);
    // `limit` becomes a whole number from 1 to `mostListings`: `-5` gives 1, while `0`, a missing
    // value or other text gives `mostListings`. Without a search around a point `lat` and `lng`
    // are null, not absent, because the last query names them in any case.
    const wanted = {
      account,
      now: now(),
      others,
      listing,
      owner,
      kind,
      category,
      words: query.q ?? "",
      place: JSON.stringify(readPlace(service, account, query)),
      lat: around("lat"),
      lng: around("lng"),
      radius: around("radius"),
      limit: Math.min(Math.max(Math.trunc(Number(limit)) || mostListings, 1), mostListings),
    };
    // a listing without a place counts for the whole world
    const isWanted = `(@owner = '' or owner = @owner) and (@others = '' or owner <> @account) and (@kind = '' or kind = @kind)
      and (@category = '' or category = @category) ${audience === "beauty" ? `and ${isForBeauty("listings")}` : ""}
      and (country || city || district = '' or is_inside(@place, country, city, district))
      ${isAround ? "and distance_km(@lat, @lng, lat, lng) <= @radius" : ""} ${query.q ? `and ${hasWords}` : ""}`;
    // The id settles ties between equal times, so the limit cuts at a definite point.
    const order = `${isAround ? "distance_km(@lat, @lng, lat, lng), " : ""}listings.created desc, listings.id`;

    const idsOf = (which: string) => `select id from listings where ${which} and ${isWanted}`;
    // Inside a `union`, SQLite accepts `order by` and `limit` for a part only in a subquery. The
    // limit holds for this part alone: own and liked listings come in full.
    const newest = `select * from (${idsOf(isOffered("listings"))} order by ${order} limit @limit)`;
    const own = idsOf("owner = @account");
    // A like doesn't keep a listing visible: it leaves this list when it expires or a block hides
    // it.
    const liked = idsOf(
      `id in (select listing from listing_likes where account = @account) and ${isOffered("listings")}`,
    );
    // `listing` goes before `mine`. With `mine=all` the union drops duplicates, so a liked listing
    // among the newest comes once. Any other value of `mine` gives the account's own listings,
    // published or not.
    const ids = listing
      ? idsOf(`id = @listing and ${isListingShown("listings")}`)
      : mine === "all"
        ? [newest, own, liked].join(" union ")
        : mine
          ? own
          : newest;
    // The set of ids carries no order, so the rows are sorted again.
    const rows = all<Row>(
      `select ${columns}, distance_km(@lat, @lng, lat, lng) as distance
       from listings join accounts on accounts.id = owner where listings.id in (${ids}) order by ${order}`,
      wanted,
    );
    return context.json(rows.map(shownListing));
  });

  app.get("/api/listings/beauty-featured", (context) => {
    // The place that ends soonest comes first. Without a paid place `feature_expires` is null,
    // which fails the comparison.
    const rows = all<Row>(
      `select ${columns}, feature_expires from listings join accounts on accounts.id = owner
       where feature_expires > @now and ${isOffered("listings")} order by feature_expires, listings.id limit ${mostListings}`,
      { account: context.var.account, now: now() },
    );
    return context.json(rows.map(shownListing));
  });
}
