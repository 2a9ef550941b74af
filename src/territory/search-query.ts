import type { OwnProfile } from "../app/app";
import { limitingCountry } from "./location-countries";
import { nearbyPoint } from "./nearby-location";
import { activeTerritories } from "./profile-territories";
import type { SearchFilter } from "./search-preferences";

/** What a list is asked for, from what its form was sent with. */

export interface Point {
  lat: number;
  lng: number;
}

/** Communities and publications are searched by the names of places alone. */
const withoutRadius = new Set(["groups", "feed", "stories", "vb", "saved", "reels", "myposts"]);
export const hasRadius = (scope: string): boolean => !withoutRadius.has(scope);

/** Where the chosen territory is now: that of the phone, one of the profile, or the profile's first. */
export function pointOfArea(area: string, profile: OwnProfile | null): Point | null {
  if (area === "current") return nearbyPoint();
  const { lat = null, lng = null } = (area ? activeTerritories(profile)[Number(area)] : profile) ?? {};
  return lat === null || lng === null ? null : { lat, lng };
}

/** A territory that has a name is where it is now, whatever was searched before. */
export function searchPoint({ area = "", lat, lng }: SearchFilter, profile: OwnProfile | null): Point | null {
  const chosen = lat && lng ? { lat: Number(lat), lng: Number(lng) } : null;
  const named = pointOfArea(area, profile);
  // what was to be near the phone isn't near the profile
  return area ? (named ?? chosen) : (chosen ?? named);
}

/** Fails when a radius has no point to go round. */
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
