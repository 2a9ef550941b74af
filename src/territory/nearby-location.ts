import { currentPosition, followPosition } from "../kit/device-position";
import { reportFault } from "../kit/faults";
import { isRecord } from "../kit/records";
import { locationOwner, setLocationOwner } from "./location-owner";

/**
 * The position of the device, as far as the user allows its use. Each account chooses that on each device, and
 * nobody is asked without that choice. The position is read only while the page is visible.
 */

export type LocationMode = "off" | "once" | "always";

interface LocationPreference {
  mode: LocationMode;
  lat?: number;
  lng?: number;
  /** In metres. */
  accuracy?: number;
  /** When the position was read, in ms. */
  updated?: number;
}

export interface NearbyPoint {
  lat: number;
  lng: number;
}

/** An older position no longer says where the user is. */
const freshMs = 12 * 3_600_000;
/**
 * A phone that lies on a desk reports small changes every second. A position is stored only after about 50 metres or
 * a minute.
 */
const sameMs = 60_000;
const sameDegrees = 0.0005;

const keyOf = (owner: string) => `quilba-location-${owner}`;
let stopFollowing = () => {};

function parse(text: string | null): LocationPreference {
  try {
    const saved: unknown = JSON.parse(text ?? "null");
    if (isRecord(saved) && (saved.mode === "once" || saved.mode === "always")) {
      // the clock was set back since, so the age of this position is unknown
      const isAhead = Number(saved.updated) > Date.now() + sameMs;
      return isAhead ? { mode: saved.mode } : (saved as unknown as LocationPreference);
    }
  } catch (error) {
    reportFault(error);
    // an unreadable record counts as no choice
  }
  return { mode: "off" };
}

function readPreference(owner: string | null): LocationPreference {
  try {
    return parse(owner && localStorage.getItem(keyOf(owner)));
  } catch (error) {
    reportFault(error);
    return parse(null);
  }
}

function writePreference(owner: string, preference: LocationPreference): void {
  try {
    localStorage.setItem(keyOf(owner), JSON.stringify(preference));
  } catch (error) {
    reportFault(error);
    // without storage, the user is asked again next time
  }
}

export const locationMode = (): LocationMode => readPreference(locationOwner()).mode;

export function nearbyPoint(): NearbyPoint | null {
  const { lat, lng, updated = 0 } = readPreference(locationOwner());
  const isKnown = Number.isFinite(lat) && Number.isFinite(lng) && Date.now() - updated < freshMs;
  return isKnown ? { lat: lat as number, lng: lng as number } : null;
}

/** Stores the position, unless the user has switched that off meanwhile in any window. */
export function keepPosition({ coords, timestamp }: GeolocationPosition): void {
  const owner = locationOwner();
  const saved = readPreference(owner);
  if (!owner || saved.mode === "off") return;
  const { latitude: lat, longitude: lng, accuracy } = coords;
  const age = timestamp - (saved.updated ?? 0);
  const isNear = (one: number, other = Number.POSITIVE_INFINITY) => Math.abs(one - other) < sameDegrees;
  const isSame = isNear(lat, saved.lat) && isNear(lng, saved.lng);
  if (age < 0 || (isSame && age < sameMs)) return;
  writePreference(owner, { mode: saved.mode, lat, lng, accuracy, updated: timestamp });
}

export function stopLocation(): void {
  stopFollowing();
  stopFollowing = () => {};
}

/** Reads the position in the way that the user has chosen. `reporter` shows the result while it is on the page. */
export function startLocation(reporter?: HTMLElement): void {
  stopLocation();
  const { mode } = readPreference(locationOwner());
  if (mode === "off" || document.hidden) return;
  const tell = (text: string) => {
    if (reporter?.isConnected) reporter.textContent = text;
  };
  const onPosition = (position: GeolocationPosition) => {
    keepPosition(position);
    if (locationMode() === "off") stopLocation();
    else tell(`Локация обновлена. Точность устройства: около ${Math.round(position.coords.accuracy)} м.`);
  };
  const wishes = {
    timeout: 12_000,
    maximumAge: 60_000,
    enableHighAccuracy: true,
    missing: "Браузер не поддерживает геолокацию.",
    failed: "Доступ к локации не получен. Разрешите его в настройках браузера или выберите место на карте.",
  };
  if (mode === "always") stopFollowing = followPosition(wishes, onPosition, tell);
  else currentPosition(wishes).then(onPosition, (error: Error) => tell(error.message));
}

/** Stores the choice. Switching it off also deletes the stored position. */
export function chooseLocationMode(mode: LocationMode, reporter?: HTMLElement): void {
  const owner = locationOwner();
  if (!owner) return;
  writePreference(owner, mode === "off" ? { mode } : { ...readPreference(owner), mode });
  startLocation(reporter);
}

/** Tells this module the account of the page. Reading the position begins only with `startLocation`. */
export function setupNearbyLocation(owner: () => string | null): void {
  setLocationOwner(owner);
  document.addEventListener("visibilitychange", () => (document.hidden ? stopLocation() : startLocation()));
  window.addEventListener("pagehide", stopLocation);
  // reacts only to another choice: if a new position also counted, two windows would wake each other forever
  window.addEventListener("storage", ({ key, oldValue, newValue }) => {
    const id = locationOwner();
    if (id && key === keyOf(id) && parse(oldValue).mode !== parse(newValue).mode) startLocation();
  });
}
