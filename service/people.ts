/*
 * Finds members for the search and gives the contact data of one of them. Both routes start from
 * the same query, which leaves out blocked pairs, and pass its rows through `publicPerson`, which
 * unpacks the stored profile and removes what others mustn't see. SQL decides only who is visible;
 * name, number, place, roles and distance are checked afterwards in memory, because they come from
 * the unpacked profile.
 */
import type { Hono } from "hono";
import { isRecord } from "../src/kit/records";
import { visiblePhone } from "./inbox";
import { fold } from "./matches";
import { Refusal } from "./refusal";
import type { Service } from "./service";
import type { Env } from "./session";

/**
 * A row as the query returns it. `profile` is still JSON text here, and `nickname` is empty rather
 * than null.
 */
interface Person {
  id: string;
  nickname: string;
  phone: string;
  account_type: string;
  profile: string;
}

/** Members with a profile whom the reader may see: a block hides both from each other. */
const visiblePeople = `
  select people.id, coalesce(nickname, '') as nickname, ${visiblePhone("people")} as phone, account_type, profile
  from accounts people
  where profile is not null and not exists (select 1 from relations where kind = 'blocks'
    and (account = @account and peer = people.id or account = people.id and peer = @account))`;

interface Point {
  lat: number;
  lng: number;
}

/** Kilometres over the globe. */
function distanceKm(a: Point, b: Point): number {
  const rad = (degrees: number) => (degrees * Math.PI) / 180;
  const half = (degrees: number) => Math.sin(rad(degrees) / 2) ** 2;
  // The haversine formula. With a radius of 6371 km, one degree of latitude comes to about 111.2
  // km.
  const arc = half(b.lat - a.lat) + Math.cos(rad(a.lat)) * Math.cos(rad(b.lat)) * half(b.lng - a.lng);
  // Rounding can lift the root slightly above 1, where `asin` would give NaN, hence the `min`.
  return 2 * 6371 * Math.asin(Math.min(1, Math.sqrt(arc)));
}

/** About a kilometre. Distances to the exact point, asked from a few places, would lead to somebody's door. */
const rough = (degrees: number) => Math.round(degrees * 100) / 100;

/**
 * Places of members are rounded here, before any distance is measured: a latitude of 55.7961
 * becomes 55.8. A place with only one of the two numbers counts as none.
 */
const pointOf = (record: Record<string, unknown>): Point | null =>
  typeof record.lat === "number" && typeof record.lng === "number"
    ? { lat: rough(record.lat), lng: rough(record.lng) }
    : null;

/** The profile as others see it: lists are lists, and the exact place stays private. */
function publicPerson({ profile: text, ...person }: Person, from: Point | null) {
  const profile: unknown = JSON.parse(text);
  if (!isRecord(profile)) throw new Error(`The profile of ${person.id} is damaged.`);
  // Whatever isn't named here goes out to other members with `shown`, so a new private field of
  // the profile has to be added to this list.
  const { lat, lng, invite_policy, invite_allow, roles, territories, ...shown } = profile;
  // The lists are stored as JSON text inside the profile, so they are parsed a second time. A
  // missing one counts as empty.
  const places = (JSON.parse(String(territories ?? "[]")) as Record<string, unknown>[]).filter((place) => place.active);
  const points = [...places, profile].flatMap((place) => pointOf(place) ?? []);
  // The nearest of the active territories and the member's own place counts. Without a place on
  // either side there is no distance, and the field is left out of the answer.
  const distance = from && points.length ? Math.min(...points.map((point) => distanceKm(from, point))) : null;
  return {
    ...person,
    ...shown,
    roles: JSON.parse(String(roles ?? "[]")) as string[],
    territories: places.map(({ city, districts }) => ({ city, districts })),
    ...(distance !== null && { distance: Math.round(distance * 10) / 10 }),
  } as Record<string, unknown> & {
    id: string;
    roles: string[];
    territories: { city: unknown; districts: unknown }[];
    distance?: number;
  };
}

export function routes(app: Hono<Env>, { one, all }: Service): void {
  app.get("/api/people", (context) => {
    const query = context.req.query();
    const roles = context.req.queries("role")?.filter(Boolean) ?? [];
    // Both are still texts here, so a latitude of "0" counts as given.
    const from = query.lat && query.lng ? { lat: Number(query.lat), lng: Number(query.lng) } : null;
    // A radius means nothing without a place to measure from, so it is ignored then.
    const radius = from && query.radius ? Number(query.radius) : null;
    const text = fold(query.q).replace(/^@/, "");
    const digits = text.replace(/[\s()+-]/g, "");

    const people = all<Person>(`${visiblePeople} order by name`, { account: context.var.account })
      .map((row) => publicPerson(row, from))
      .filter((person) => {
        // what somebody offers stands in his own words about himself
        const isNamed = [person.name, person.nickname, person.bio].some((field) => fold(field).includes(text));
        // Fewer than four digits would match too many numbers. A leading 8 before ten digits
        // becomes 7, so "8 916 123-45-67" turns into 79161234567 and finds +79161234567.
        const isNumber = /^\d{4,}$/.test(digits) && String(person.phone).includes(digits.replace(/^8(?=\d{10}$)/, "7"));
        const isIn = (field: "country" | "district" | "city") =>
          !query[field] ||
          fold(person[field]) === fold(query[field]) ||
          person.territories.some(({ city, districts }) =>
            field === "city"
              ? fold(city) === fold(query.city)
              : Array.isArray(districts) && districts.some((district) => fold(district) === fold(query[field])),
          );
        // A radius takes the place of the city, so somebody from the next town can be found too.
        // Whoever has no distance is infinitely far away. The distance is already rounded to 0.1,
        // so 5.04 km still lies within 5.
        const isNear = radius === null ? isIn("city") : (person.distance ?? Number.POSITIVE_INFINITY) <= radius;
        return (
          (isNamed || isNumber) &&
          isNear &&
          isIn("country") &&
          isIn("district") &&
          roles.every((role) => person.roles.includes(role)) &&
          (!query.courier || person.courier === query.courier)
        );
      });
    // Without a radius the order by name stays, and equal distances keep it too, because the sort
    // is stable.
    if (radius !== null) people.sort((a, b) => (a.distance ?? 0) - (b.distance ?? 0));
    return context.json(people);
  });

  app.get("/api/peer-contact", (context) => {
    const row = one<Person>(`${visiblePeople} and people.id = @peer`, {
      account: context.var.account,
      peer: context.req.query("peer") ?? "",
    });
    // A blocked member and an unknown id get the same answer, so it doesn't tell that there is a
    // block.
    if (!row) throw new Refusal(404, "Данные контакта больше недоступны.");
    // The fields are named one by one, so a new field of the profile doesn't appear here by
    // itself.
    const { id, name, nickname, phone, city, country, bio, allow_calls, allow_messages } = publicPerson(row, null);
    return context.json({ id, name, nickname, phone, city, country, bio, allow_calls, allow_messages });
  });
}
