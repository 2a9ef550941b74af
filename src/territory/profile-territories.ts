import type { OwnProfile } from "../app/app";
import { isRecord, readList, textOf } from "../kit/records";

/** Where somebody works, as his profile says it. */

export interface ProfileTerritory {
  /** Empty country and city mean the whole world, an empty city the whole country. */
  country: string;
  city: string;
  /** None means the whole city. */
  districts: string[];
  lat: number | null;
  lng: number | null;
  /** Kilometres around the point. */
  radius: number;
  active: boolean;
}

export const defaultRadius = 5;
export const emptyTerritory: ProfileTerritory = {
  country: "",
  city: "",
  districts: [],
  lat: null,
  lng: null,
  radius: defaultRadius,
  active: true,
};

/** Stored cities may carry their country in front, even several times. */
export function territoryCity({ country, city }: Pick<ProfileTerritory, "country" | "city">): string {
  if (city === "Весь мир") return "";
  const prefix = `${country} · `;
  let name = city;
  while (country && name.startsWith(prefix)) name = name.slice(prefix.length);
  return name;
}

const coordinateOf = (value: unknown) => (typeof value === "number" && Number.isFinite(value) ? value : null);

function readTerritory(value: unknown): ProfileTerritory[] {
  if (!isRecord(value)) return [];
  const { country, city, districts, lat, lng, radius, active } = value;
  return [
    {
      country: textOf(country),
      city: textOf(city),
      districts: Array.isArray(districts) ? districts.filter((item) => typeof item === "string") : [],
      lat: coordinateOf(lat),
      lng: coordinateOf(lng),
      radius: coordinateOf(radius) ?? defaultRadius,
      active: active !== false,
    },
  ];
}

/** A profile from before the list of territories has one place, in fields of its own. */
export function readTerritories({ territories, district, ...place }: Partial<OwnProfile>): ProfileTerritory[] {
  const list = readList(territories).flatMap(readTerritory);
  if (list.length > 0) return list;
  const active = !!(place.country || place.city);
  return readTerritory({ ...place, districts: district ? [district] : [], active });
}

/** The first active territory, in the fields of its own that it also has in the profile. */
export function primaryPlace(territories: ProfileTerritory[]) {
  const { country, city, districts, lat, lng, radius } = territories.find(({ active }) => active) ?? emptyTerritory;
  return { country, city, district: districts[0] ?? "", lat, lng, radius };
}

/** Those where he works now: searches and forms offer them. */
export const activeTerritories = (profile: Partial<OwnProfile> | null): ProfileTerritory[] =>
  profile ? readTerritories(profile).filter(({ active }) => active) : [];
