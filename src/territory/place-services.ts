import { isRecord, textOf } from "../kit/records";
import { readFailed, requestJson } from "../kit/request-json";

/** Services from outside that know places. Which ones says the installation. */
export interface PlaceServices {
  /** Finds places by their names, under `/api/`. */
  geocoder: string;
  /** The address of one piece of the map, with `{z}`, `{x}` and `{y}` in it. */
  tiles: string;
}

async function read(): Promise<PlaceServices> {
  const { response, data } = await requestJson("/api/integrations");
  if (!response.ok || !isRecord(data) || !data.geocoder || !data.map_tiles) throw new Error(readFailed);
  return { geocoder: textOf(data.geocoder), tiles: textOf(data.map_tiles) };
}

let services: Promise<PlaceServices> | undefined;

/** The page asks for them once, when the first place is looked for. */
export function placeServices(): Promise<PlaceServices> {
  services ??= read().catch((error: unknown) => {
    services = undefined;
    throw error;
  });
  return services;
}
