import type { OwnProfile } from "../app/app";
import { isRecord, readList, textOf } from "../kit/records";

/** A place where a person works, as it is stored in the profile. */

export interface ProfileTerritory {
  /** Without country and city it means the whole world, without a city the whole country. */
  country: string;
  city: string;
  /** No districts means the whole city. */
  districts: string[];
  lat: number | null;
  lng: number | null;
  /** In kilometres around the point. */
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

/** The name of the city. Stored ones may begin with their country, even several times. */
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

/** Reads the list of territories. Older profiles have only one place, in separate fields. */
export function readTerritories({ territories, district, ...place }: Partial<OwnProfile>): ProfileTerritory[] {
  const list = readList(territories).flatMap(readTerritory);
  if (list.length > 0) return list;
  const active = !!(place.country || place.city);
  return readTerritory({ ...place, districts: district ? [district] : [], active });
}

/** The first active territory as separate fields, which the profile also stores. */
export function primaryPlace(territories: ProfileTerritory[]) {
  const { country, city, districts, lat, lng, radius } = territories.find(({ active }) => active) ?? emptyTerritory;
  return { country, city, district: districts[0] ?? "", lat, lng, radius };
}

/** The territories in which the person works now; searches and forms offer them. */
export const activeTerritories = (profile: Partial<OwnProfile> | null): ProfileTerritory[] =>
  profile ? readTerritories(profile).filter(({ active }) => active) : [];
