import { isRecord, textOf } from "../kit/records";
import { readFailed, requestJson } from "../kit/request-json";

/** External services for places. The installation decides which ones are used. */
export interface PlaceServices {
  /** The address of the geocoder; requests go to its path `/api/`. */
  geocoder: string;
  /** The address of one map tile, with the placeholders `{z}`, `{x}` and `{y}`. */
  tiles: string;
}

async function readServices(): Promise<PlaceServices> {
  const { response, data } = await requestJson("/api/integrations");
  if (!response.ok || !isRecord(data) || !data.geocoder || !data.map_tiles) throw new Error(readFailed);
  return { geocoder: textOf(data.geocoder), tiles: textOf(data.map_tiles) };
}

let services: Promise<PlaceServices> | undefined;

/** Reads the addresses once, when they are first needed. */
export function placeServices(): Promise<PlaceServices> {
  services ??= readServices().catch((error: unknown) => {
    services = undefined;
    throw error;
  });
  return services;
}
