/** Coordinates in degrees. */
export interface MapPoint {
  lat: number;
  lng: number;
}

const isDegrees = (value: unknown, most: number) => Number.isFinite(value) && Math.abs(value as number) <= most;

export const isMapPoint = (point: Partial<Record<keyof MapPoint, unknown>>): point is MapPoint =>
  isDegrees(point.lat, 90) && isDegrees(point.lng, 180);

/** A link that opens the point on the public map. */
export const mapLink = ({ lat, lng }: MapPoint): string =>
  `${__OPERATOR__.mapSearch}?pt=${lng.toFixed(6)},${lat.toFixed(6)}&z=16`;

/** A place as the text of a message. */
export function locationDraft(point: Partial<Record<keyof MapPoint, unknown>>): string {
  if (!isMapPoint(point)) throw new Error("Выберите корректную точку на карте");
  return `Местоположение: ${mapLink(point)}`;
}
