import { isRecord, textOf } from "../kit/records";
import { countryCode, plainName } from "./location-countries";

/** A place in the geocoder's reply. */
export interface TerritoryFeature {
  properties: Partial<Record<"name" | "city" | "county" | "state" | "country" | "countrycode", unknown>>;
  geometry: { coordinates: [lng: number, lat: number] };
}

export interface TerritoryWanted {
  /** The value of the country field. If it is empty or unknown, places in any country match. */
  country?: string;
  /** The city around a district. */
  city?: string;
  type?: "city" | "district";
}

function isFeature(value: unknown): value is TerritoryFeature {
  if (!isRecord(value) || !isRecord(value.properties) || !isRecord(value.geometry)) return false;
  const { coordinates } = value.geometry;
  return Array.isArray(coordinates) && coordinates.length === 2 && coordinates.every(Number.isFinite);
}

const countryOf = ({ countrycode, country }: TerritoryFeature["properties"]): string =>
  textOf(countrycode).toLowerCase() || countryCode(country);

/** Selects the places that match the typed text and sorts them: those with the same name come first. */
export function rankTerritoryFeatures(
  features: unknown,
  text: string,
  { country = "", city = "", type = "city" }: TerritoryWanted = {},
): TerritoryFeature[] {
  const prefix = plainName(text);
  const wantedCountry = countryCode(country);
  const parent = type === "district" ? plainName(city) : "";
  if (!Array.isArray(features) || !prefix) return [];

  const isMeant = ({ properties }: TerritoryFeature): boolean => {
    const own = countryOf(properties);
    const around = [properties.city, properties.county, properties.state].map(plainName).filter(Boolean);
    return (
      plainName(properties.name).startsWith(prefix) &&
      (!wantedCountry || !own || own === wantedCountry) &&
      (!parent || around.length === 0 || around.some((name) => name.includes(parent)))
    );
  };
  const isExact = ({ properties }: TerritoryFeature) => Number(plainName(properties.name) === prefix);
  return features
    .filter(isFeature)
    .filter(isMeant)
    .toSorted((one, other) => isExact(other) - isExact(one));
}
