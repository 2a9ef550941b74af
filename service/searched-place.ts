import type Database from "better-sqlite3";
import { isRecord, readList, textOf } from "../src/kit/records";
import { countryOfCity } from "../src/territory/known-cities";
import { countryCode } from "../src/territory/location-countries";
import { distanceKm, type Point, roughPoint } from "./distances";
import { fold } from "./matches";
import type { Service } from "./service";

/** Decides for every list with a search by place whether an item matches. */

export interface NamedPlace {
  country: string;
  city: string;
  /** An empty list means the whole city. */
  districts: readonly string[];
}

export interface Territory extends NamedPlace {
  lat: unknown;
  lng: unknown;
}

/** The words of a name, each after a space. "The whole world" counts as no name. */
function wordsOf(name: string): string {
  const words = fold(name)
    .replace(/[^\p{L}\p{N}]+/gu, " ")
    .trim();
  return words === "" || words === "весь мир" ? "" : ` ${words}`;
}

/** The names of a country in all languages share one code. Without a country, a well-known city provides it. */
function countryNames({ country, city }: NamedPlace, mayTell: boolean): string[] {
  const code = countryCode(country) || (wordsOf(country) || !mayTell ? "" : countryOfCity(city));
  return [wordsOf(country), code && ` ${code}`];
}

const levelsOf = (place: NamedPlace, mayTell = true) =>
  [countryNames(place, mayTell), [wordsOf(place.city)], place.districts.map(wordsOf)].map((names) =>
    names.filter(Boolean),
  );

const namesNothing = (place: NamedPlace): boolean => levelsOf(place).every((names) => names.length === 0);

/**
 * Whether a place matches a search: what both name must be equal, and at least one level must be named by both. So a
 * search for a country finds its cities, and a city is found with or without its country.
 */
export function isInside(place: NamedPlace, wanted: NamedPlace): boolean {
  const own = levelsOf(place);
  // for a city without a country, places that consist of the whole country have to match, too
  const both = levelsOf(wanted, !place.city).flatMap((names, level) => {
    const its = own[level] ?? [];
    return names.length > 0 && its.length > 0 ? [{ names, its }] : [];
  });
  return both.length > 0 && both.every(({ names, its }) => names.some((name) => its.some((one) => one.includes(name))));
}

/** The active territories of a stored profile. An older profile has a single place instead of a list. */
export function activeTerritories(profile: Record<string, unknown>): Territory[] {
  const list = readList(profile.territories).filter(isRecord);
  const { district, ...flat } = profile;
  const places = list.length > 0 ? list : [{ ...flat, districts: [district], active: flat.country || flat.city }];
  return places
    .filter(({ active }) => active)
    .map(({ country, city, districts, lat, lng }) => ({
      country: textOf(country),
      city: textOf(city),
      lat,
      lng,
      districts: Array.isArray(districts) ? districts.map(textOf) : [],
    }));
}

/**
 * The place that the search names, or else the chosen territory of the reader. Null means that the place doesn't
 * matter.
 */
export function readPlace(
  { one }: Pick<Service, "one">,
  account: string,
  { country = "", city = "", district = "", area = "", radius = "" }: Record<string, string>,
): NamedPlace | null {
  const named = { country, city, districts: [district] };
  if (!namesNothing(named)) return named;
  // with a radius, the territory has only provided the point
  if (!/^\d+$/.test(area) || radius) return null;
  const row = one<{ profile: string | null }>("select profile from accounts where id = ?", account);
  const profile: unknown = JSON.parse(row?.profile ?? "null");
  const own = isRecord(profile) ? activeTerritories(profile)[Number(area)] : undefined;
  return own && !namesNothing(own) ? own : null;
}

export interface Search {
  place: NamedPlace | null;
  from: Point | null;
  /** In kilometres around that point. */
  radius: number | null;
}

export function readSearch(service: Pick<Service, "one">, account: string, query: Record<string, string>): Search {
  const from = query.lat && query.lng ? { lat: Number(query.lat), lng: Number(query.lng) } : null;
  return {
    place: readPlace(service, account, query),
    from,
    radius: from && query.radius ? Number(query.radius) : null,
  };
}

/** Whether a territory counts for a search. One without a name means every place. */
export const meets = (own: NamedPlace, place: NamedPlace): boolean => namesNothing(own) || isInside(own, place);

/** Returns the distance to the nearest matching territory, if it has a point. Null when no territory matches. */
export function reach(profile: Record<string, unknown>, { place, from, radius }: Search): { distance?: number } | null {
  const territories = activeTerritories(profile);
  const meeting = place ? territories.filter((own) => meets(own, place)) : territories;
  const distances = from ? meeting.flatMap((own) => roughPoint(own) ?? []).map((point) => distanceKm(from, point)) : [];
  const nearest = Math.min(...distances);
  if ((place && meeting.length === 0) || (radius !== null && !(nearest <= radius))) return null;
  return distances.length > 0 ? { distance: Math.round(nearest * 10) / 10 } : {};
}

/** Adds `is_inside(place, country, city, district)` to SQL. `place` is the wanted place as JSON. */
export function addIsInside(db: Database.Database): void {
  db.function(
    "is_inside",
    { deterministic: true },
    (wanted: unknown, country: unknown, city: unknown, district: unknown) => {
      const place = JSON.parse(String(wanted)) as NamedPlace | null;
      const own = { country: textOf(country), city: textOf(city), districts: [textOf(district)] };
      return !place || isInside(own, place) ? 1 : 0;
    },
  );
}
