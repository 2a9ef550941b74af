import type Database from "better-sqlite3";

export interface Point {
  lat: number;
  lng: number;
}

/**
 * Rounds to about a kilometre. With exact points, a few searches from different places would reveal somebody's
 * address.
 */
const rough = (degrees: number) => Math.round(degrees * 100) / 100;

/** A stored point is compared with a search only in this form. */
export const roughPoint = ({ lat, lng }: { lat: unknown; lng: unknown }): Point | null =>
  typeof lat === "number" && typeof lng === "number" ? { lat: rough(lat), lng: rough(lng) } : null;

export const earthRadiusKm = 6371;
const rad = (degrees: number) => (degrees * Math.PI) / 180;

/** The direction of a point from the centre of the earth. SQL compares thousands of them without a function. */
export const vectorOf = ({ lat, lng }: Point) => ({
  x: Math.cos(rad(lat)) * Math.cos(rad(lng)),
  y: Math.cos(rad(lat)) * Math.sin(rad(lng)),
  z: Math.sin(rad(lat)),
});

/** The distance on the globe in kilometres. */
export function distanceKm(a: Point, b: Point): number {
  const half = (degrees: number) => Math.sin(rad(degrees) / 2) ** 2;
  const arc = half(b.lat - a.lat) + Math.cos(rad(a.lat)) * Math.cos(rad(b.lat)) * half(b.lng - a.lng);
  return 2 * earthRadiusKm * Math.asin(Math.min(1, Math.sqrt(arc)));
}

/**
 * Adds `distance_km(from_lat, from_lng, lat, lng)` to SQL. The second point is the stored one. The result is null
 * when a coordinate is missing.
 */
export function addDistance(db: Database.Database): void {
  db.function(
    "distance_km",
    { deterministic: true },
    (fromLat: unknown, fromLng: unknown, lat: unknown, lng: unknown) => {
      const point = roughPoint({ lat, lng });
      if (typeof fromLat !== "number" || typeof fromLng !== "number" || !point) return null;
      return distanceKm({ lat: fromLat, lng: fromLng }, point);
    },
  );
}
