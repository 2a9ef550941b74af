/*
 * Searches the services that clients can find, and lets private masters add their own. SQL filters
 * by price, words, visibility and blocks; the place is checked afterwards in code, because it is
 * inside the profile's JSON. `findServices` returns everything that it finds, and the route for
 * the catalogue then shortens the list.
 */
import type { Hono } from "hono";
import { isRecord } from "../../src/kit/records";
import { needName } from "../account/profile";
import { idOf, readBody } from "../body";
import { once } from "../once";
import { isApart } from "../privacy";
import { reach, readSearch } from "../searched-place";
import type { Service } from "../service";
import type { Env } from "../session";
import { addService, isPublicService, serviceFields } from "./beauty-business";

/** The services that clients can find. */

/** The most services in one answer. The account's own services aren't limited. */
const mostServices = 2000;

/**
 * The columns that the code here reads or removes. The query selects more, such as `name` and
 * `price`, which reach the answer through `...row`.
 */
interface Row {
  id: string;
  owner: string;
  org: string | null;
  title: string;
  profile: string | null;
  photo: string | null;
  stars: number;
}

/**
 * A missing or empty bound becomes null, and `coalesce` in the query then lets every price pass on
 * that side. "0" stays a real bound.
 */
const readBound = (text = ""): number | null => (text === "" ? null : Number(text));

/** Finds the services for the fields of a search. `isMeant` can leave out more of them. */
export function findServices(
  service: Service,
  account: string,
  query: Record<string, string>,
  isMeant: (row: Row) => boolean = () => true,
) {
  const search = readSearch(service, account, query);
  // Ratings are counted per master over his published reviews, so all his services show the same
  // stars. A branch's address goes before the one on the master's card. A master without a name is
  // found only by himself.
  const rows = service
    .all<Row>(
      `with ratings as materialized (
         select master, count(*) as reviews, avg(rating) as stars
         from beauty_reviews join beauty_visits on beauty_visits.id = visit where published group by master)
       select beauty_services.id, beauty_services.owner, beauty_services.org, beauty_services.title, coalesce(name, '') as name, profile,
         coalesce(beauty_orgs.title, '') as business_title, duration, price, coalesce(reviews, 0) as reviews,
         coalesce(stars, 0) as stars, coalesce(beauty_branches.address, beauty_cards.address, '') as address,
         coalesce(phone, '') as phone, coalesce(email, '') as email, photo
       from beauty_services join accounts on accounts.id = beauty_services.owner
         left join beauty_orgs on beauty_orgs.id = beauty_services.org
         left join beauty_branches on beauty_branches.id = beauty_services.branch
         left join beauty_cards on beauty_cards.account = beauty_services.owner
         left join ratings on master = beauty_services.owner
       where price >= coalesce(@least, 0) and price <= coalesce(@most, price)
         and matches(@words, beauty_services.title, name, beauty_orgs.title)
         and (name <> '' or beauty_services.owner = @account)
         and ${isPublicService("beauty_services")} and not ${isApart("beauty_services.owner", "@account")}
       order by beauty_services.created desc, beauty_services.id`,
      { account, words: query.q ?? "", least: readBound(query.min_price), most: readBound(query.max_price) },
    )
    .filter(isMeant);
  // A master can have many services, so his profile is parsed once and kept for his other rows.
  const profiles = new Map<string, Record<string, unknown>>();
  const found = rows.flatMap(({ profile: text, photo, stars, org: _, ...row }) => {
    let profile = profiles.get(row.owner);
    if (!profile) {
      const parsed: unknown = JSON.parse(text ?? "{}");
      // JSON that isn't an object counts as an empty profile, so the defaults below apply.
      profile = isRecord(parsed) ? parsed : {};
      profiles.set(row.owner, profile);
    }
    const reached = reach(profile, search);
    // The empty array makes `flatMap` drop a service that is out of the search's reach.
    if (!reached) return [];
    const { country = "", city = "", district = "", allow_messages = true } = profile;
    // Stars are rounded to one decimal: 4.666 becomes 47 / 10 = 4.7. `photo` is left out entirely
    // when there is none.
    return {
      ...row,
      country,
      city,
      district,
      distance: reached.distance ?? null,
      stars: Math.round(stars * 10) / 10,
      allow_messages: Boolean(allow_messages),
      ...(photo && { photo: `/api/files/${photo}` }),
    };
  });
  // Services without a distance go last. Two of them give Infinity - Infinity, which is NaN, and
  // `|| 0` makes that a tie; the sort is stable, so ties stay newest first.
  if (search.from) found.sort((a, b) => (a.distance ?? Infinity) - (b.distance ?? Infinity) || 0);
  return found;
}

export function routes(app: Hono<Env>, service: Service): void {
  app.get("/api/beauty/services", (context) => {
    const { account } = context.var;
    // The limit applies to the sorted list: places 0 to 1999 stay, and later ones only if they are
    // the account's own, so the answer can be longer than `mostServices`.
    const found = findServices(service, account, context.req.query());
    // owners always find their own services
    return context.json(found.filter(({ owner }, place) => place < mostServices || owner === account));
  });

  app.post("/api/beauty/services", async (context) => {
    const { id, ...form } = await readBody(context);
    const { account } = context.var;
    const key = idOf(id);
    const body = serviceFields(form);
    const made = once(service, { account, call: "own-beauty-service", key, body }, () => {
      needName(service, account);
      // No salon, branch or room is given, so these columns stay null and mark the service of a
      // private master.
      addService(service, { id: key, owner: account, ...body });
      return { ok: true };
    });
    return context.json(made);
  });
}
