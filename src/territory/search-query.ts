import type { OwnProfile } from "../app/app";
import { limitingCountry } from "./location-countries";
import { nearbyPoint } from "./nearby-location";
import { activeTerritories } from "./profile-territories";
import type { SearchFilter } from "./search-preferences";

/** Turns the values of a search form into the query for its list. */

export interface Point {
  lat: number;
  lng: number;
}

/** Lists that are searched only by the names of places. */
const withoutRadius = new Set(["groups", "feed", "stories", "vb", "saved", "reels", "myposts"]);
export const hasRadius = (scope: string): boolean => !withoutRadius.has(scope);

/** The current point of an area: the position of the device, a territory of the profile, or the first one. */
export function pointOfArea(area: string, profile: OwnProfile | null): Point | null {
  if (area === "current") return nearbyPoint();
  const { lat = null, lng = null } = (area ? activeTerritories(profile)[Number(area)] : profile) ?? {};
  return lat === null || lng === null ? null : { lat, lng };
}

/** The point for a search. A named area uses its current point, whatever was stored with the search. */
export function searchPoint({ area = "", lat, lng }: SearchFilter, profile: OwnProfile | null): Point | null {
  const chosen = lat && lng ? { lat: Number(lat), lng: Number(lng) } : null;
  const named = pointOfArea(area, profile);
  // if the position of the device is missing, the profile's place must not replace it
  return area ? (named ?? chosen) : (chosen ?? named);
}

/** Fails when there is a radius but no point. */
export function query(scope: string, filter: SearchFilter, profile: OwnProfile | null): URLSearchParams {
  const { geo_mode: mode, radius } = filter;
  const isRound = hasRadius(scope) && mode !== "territory" && Boolean(radius);
  const point = isRound ? searchPoint(filter, profile) : null;
  if (isRound && !point) throw new Error("Выберите точку на карте или нажмите «Определить мою локацию»");
  const fields = {
    ...filter,
    geo_mode: "",
    country: limitingCountry(filter.country ?? ""),
    ...(isRound ? {} : { radius: "" }),
    ...(isRound && mode !== "combined" ? { country: "", city: "", district: "" } : {}),
    lat: point ? String(point.lat) : "",
    lng: point ? String(point.lng) : "",
  };
  return new URLSearchParams(Object.entries(fields).filter(([, value]) => value !== ""));
}
