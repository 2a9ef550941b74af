import type Database from "better-sqlite3";

export interface Point {
  lat: number;
  lng: number;
}

/** About a kilometre. Distances to the exact point, asked from a few places, would lead to somebody's door. */
const rough = (degrees: number) => Math.round(degrees * 100) / 100;

/** The only form in which a stored point is compared with what somebody searches. */
export const roughPoint = ({ lat, lng }: { lat: unknown; lng: unknown }): Point | null =>
  typeof lat === "number" && typeof lng === "number" ? { lat: rough(lat), lng: rough(lng) } : null;

/** Kilometres over the globe. */
export function distanceKm(a: Point, b: Point): number {
  const rad = (degrees: number) => (degrees * Math.PI) / 180;
  const half = (degrees: number) => Math.sin(rad(degrees) / 2) ** 2;
  const arc = half(b.lat - a.lat) + Math.cos(rad(a.lat)) * Math.cos(rad(b.lat)) * half(b.lng - a.lng);
  return 2 * 6371 * Math.asin(Math.min(1, Math.sqrt(arc)));
}

/** `distance_km(from_lat, from_lng, lat, lng)` in SQL: null when one of them is. The second point is the stored one. */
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
