import type { Hono } from "hono";
import { isRecord } from "../../src/kit/records";
import { type PublicPerson, peopleAtOnce } from "../../src/model/person";
import { isApart, visiblePhone } from "../privacy";
import { Refusal } from "../refusal";
import { activeTerritories, reach, readSearch } from "../searched-place";
import type { Service } from "../service";
import type { Env } from "../session";
import { findPeople } from "./people-search";

interface Person {
  id: string;
  nickname: string;
  phone: string;
  account_type: string;
  profile: string;
}

/** Members with a profile whom the reader may see. A block hides both people from each other. */
const visiblePeople = `
  select people.id, coalesce(nickname, '') as nickname, ${visiblePhone("people")} as phone, account_type, profile
  from accounts people
  where profile is not null and not ${isApart("people.id", "@account")}`;

type ShownPerson = PublicPerson & { roles: string[]; distance?: number };

/**
 * The column holds JSON text. Text that parses to something other than a record, such as `null`,
 * fails the whole request instead of showing an empty person.
 */
function readProfile({ id, profile: text }: Person): Record<string, unknown> {
  const profile: unknown = JSON.parse(text);
  if (!isRecord(profile)) throw new Error(`The profile of ${id} is damaged.`);
  return profile;
}

/** The profile for other people: lists as lists, and without the exact place. */
function publicPerson({ profile: _, ...person }: Person, profile: Record<string, unknown>) {
  // Whatever isn't named here goes out to other people through `shown`, so a new private field of
  // the profile must be added to this list.
  const { lat, lng, invite_policy, invite_allow, roles, territories, ...shown } = profile;
  // Roles are JSON text inside the JSON of the profile, hence the second parse. Territories keep
  // only city and districts, which drops their points.
  return {
    ...person,
    ...shown,
    roles: JSON.parse(String(roles ?? "[]")) as string[],
    territories:
      territories === "[]" ? [] : activeTerritories(profile).map(({ city, districts }) => ({ city, districts })),
  } as ShownPerson;
}

export function routes(app: Hono<Env>, service: Service): void {
  const { one, all } = service;

  app.get("/api/people", (context) => {
    const query = context.req.query();
    // The parameter may be repeated. An empty one is dropped, so `role=` sets no condition.
    const roles = context.req.queries("role")?.filter(Boolean) ?? [];
    const search = readSearch(service, context.var.account, query);
    const { courier = "", after = "" } = query;
    // people describe their offers in the text about themselves
    const words = (query.q ?? "").trim().replace(/^@/, "");
    // Ids in the query replace the search by `findPeople`, but the rows still pass the visibility
    // check and `reach` below.
    const asked = context.req.queries("id");
    const ids =
      asked?.slice(0, peopleAtOnce) ??
      findPeople(service, context.var.account, { ...search, words, roles, courier, after });
    // The ids travel as one JSON value, so the SQL text stays the same for any number of them.
    const rows = all<Person>(`${visiblePeople} and people.id in (select value from json_each(@ids))`, {
      account: context.var.account,
      ids: JSON.stringify(ids),
    });
    // SQL promises no order for `in`, so the rows are looked up by id and the order of `ids`
    // decides.
    const found = new Map(rows.map((row) => [row.id, row]));
    // An id without a visible row, or a person whom `reach` rejects, leaves no gap. An id that was
    // asked for twice is answered twice.
    return context.json(
      ids.flatMap((id) => {
        const row = found.get(id);
        const profile = row && readProfile(row);
        const reached = profile && reach(profile, search);
        return reached ? [{ ...publicPerson(row, profile), ...reached }] : [];
      }),
    );
  });

  /** Which of these people the reader may still see: a device deletes its copies about the others. */
  app.get("/api/visible-people", (context) => {
    const rows = all<{ id: string }>(`${visiblePeople} and people.id in (select value from json_each(@ids))`, {
      account: context.var.account,
      ids: JSON.stringify((context.req.queries("id") ?? []).slice(0, peopleAtOnce)),
    });
    return context.json(rows.map(({ id }) => id));
  });

  app.get("/api/peer-contact", (context) => {
    const row = one<Person>(`${visiblePeople} and people.id = @peer`, {
      account: context.var.account,
      peer: context.req.query("peer") ?? "",
    });
    // Somebody unknown, blocked or without a profile gets the same answer, so the reader can't
    // tell these apart.
    if (!row) throw new Refusal(404, "Данные контакта больше недоступны.");
    const { id, name, nickname, phone, city, country, bio, allow_calls, allow_messages } = publicPerson(
      row,
      readProfile(row),
    );
    return context.json({ id, name, nickname, phone, city, country, bio, allow_calls, allow_messages });
  });
}
