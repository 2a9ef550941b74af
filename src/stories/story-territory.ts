/*
 * Turns loose form values into a checked territory, or throws an error whose text is meant for the
 * user.
 */
import type { StoryTerritory } from "./story-records";

const ranges = { lat: [-90, 90], lng: [-180, 180], radius: [1, 40_000] } as const;

/** Reads the place of a status from form values, which may be texts, numbers or missing. */
export function normalizeStoryTerritory(input: Record<string, unknown> = {}): StoryTerritory {
  function nameOf(value: unknown): string {
    if (typeof (value ?? "") !== "string") throw new Error("Проверьте территорию");
    return String(value ?? "")
      .trim()
      .slice(0, 100);
  }
  function numberOf(name: keyof typeof ranges): number | null {
    const value = input[name];
    // Zero is a valid coordinate, so empty values are compared one by one instead of by falsiness.
    if (value === undefined || value === null || value === "") return null;
    const [least, most] = ranges[name];
    const number = Number(value);
    // The negated check also catches NaN: "abc" fails both comparisons and throws.
    if (!(number >= least && number <= most)) throw new Error("Проверьте координаты и радиус");
    return number;
  }
  const territory = {
    country: nameOf(input.country),
    city: nameOf(input.city),
    district: nameOf(input.district),
    lat: numberOf("lat"),
    lng: numberOf("lng"),
    radius: numberOf("radius"),
  };
  // A latitude of 55 without a longitude gives false !== true and throws.
  if ((territory.lat === null) !== (territory.lng === null))
    throw new Error("Укажите обе координаты или оставьте их пустыми");
  return territory;
}
