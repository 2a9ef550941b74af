import { reportFault } from "../kit/faults";
import { isRecord } from "../kit/records";

/**
 * Where the user is now, as far as he lets the app know. Each account chooses that on each device, and without a choice
 * nobody is asked: the position is taken only while the page is looked at.
 */

export type LocationMode = "off" | "once" | "always";

interface LocationPreference {
  mode: LocationMode;
  lat?: number;
  lng?: number;
  /** Metres. */
  accuracy?: number;
  /** When the position was taken. */
  updated?: number;
}

export interface NearbyPoint {
  lat: number;
  lng: number;
}

/** Later it is where somebody was, not where he is. */
const freshMs = 12 * 3_600_000;
/** A phone on a desk sees itself elsewhere every second. That isn't written, a walk is: about 50 metres, or a minute. */
const sameMs = 60_000;
const sameDegrees = 0.0005;

const keyOf = (owner: string) => `quilba-location-${owner}`;
let getOwner: () => string | null = () => null;
let watch: number | undefined;

function parse(text: string | null): LocationPreference {
  try {
    const saved: unknown = JSON.parse(text ?? "null");
    if (isRecord(saved) && (saved.mode === "once" || saved.mode === "always")) {
      // taken before the clock was set back: nobody knows how long ago
      const isAhead = Number(saved.updated) > Date.now() + sameMs;
      return isAhead ? { mode: saved.mode } : (saved as unknown as LocationPreference);
    }
  } catch (error) {
    reportFault(error);
    // nothing that can be read, nothing that was chosen
  }
  return { mode: "off" };
}

function read(owner: string | null): LocationPreference {
  try {
    return parse(owner && localStorage.getItem(keyOf(owner)));
  } catch (error) {
    reportFault(error);
    return parse(null);
  }
}

function write(owner: string, preference: LocationPreference): void {
  try {
    localStorage.setItem(keyOf(owner), JSON.stringify(preference));
  } catch (error) {
    reportFault(error);
    // a browser that keeps nothing asks again next time
  }
}

export const locationMode = (): LocationMode => read(getOwner()).mode;

export function nearbyPoint(): NearbyPoint | null {
  const { lat, lng, updated = 0 } = read(getOwner());
  const isKnown = Number.isFinite(lat) && Number.isFinite(lng) && Date.now() - updated < freshMs;
  return isKnown ? { lat: lat as number, lng: lng as number } : null;
}

/** Meanwhile somebody may have chosen, in any window, not to be located: then nothing is kept. */
export function keepPosition({ coords, timestamp }: GeolocationPosition): void {
  const owner = getOwner();
  const saved = read(owner);
  if (!owner || saved.mode === "off") return;
  const { latitude: lat, longitude: lng, accuracy } = coords;
  const age = timestamp - (saved.updated ?? 0);
  const isNear = (one: number, other = Number.POSITIVE_INFINITY) => Math.abs(one - other) < sameDegrees;
  const isSame = isNear(lat, saved.lat) && isNear(lng, saved.lng);
  if (age < 0 || (isSame && age < sameMs)) return;
  write(owner, { mode: saved.mode, lat, lng, accuracy, updated: timestamp });
}

export function stopLocation(): void {
  if (watch !== undefined) navigator.geolocation.clearWatch(watch);
  watch = undefined;
}

/** Takes the position as it was chosen; `reporter` tells how it went, as long as it is in the page. */
export function startLocation(reporter?: HTMLElement): void {
  stopLocation();
  const { mode } = read(getOwner());
  if (mode === "off" || document.hidden) return;
  const tell = (text: string) => {
    if (reporter?.isConnected) reporter.textContent = text;
  };
  if (!("geolocation" in navigator)) {
    tell("Браузер не поддерживает геолокацию.");
    return;
  }
  const onPosition = (position: GeolocationPosition) => {
    keepPosition(position);
    if (locationMode() === "off") stopLocation();
    else tell(`Локация обновлена. Точность устройства: около ${Math.round(position.coords.accuracy)} м.`);
  };
  const onFailure = () =>
    tell("Доступ к локации не получен. Разрешите его в настройках браузера или выберите место на карте.");
  const wishes = { timeout: 12_000, maximumAge: 60_000, enableHighAccuracy: true };
  if (mode === "always") watch = navigator.geolocation.watchPosition(onPosition, onFailure, wishes);
  else navigator.geolocation.getCurrentPosition(onPosition, onFailure, wishes);
}

/** Whoever doesn't want to be located any more leaves no position behind. */
export function chooseLocationMode(mode: LocationMode, reporter?: HTMLElement): void {
  const owner = getOwner();
  if (!owner) return;
  write(owner, mode === "off" ? { mode } : { ...read(owner), mode });
  startLocation(reporter);
}

/** The page has its account from now on; it says with `startLocation` when it has time for a position. */
export function setupNearbyLocation(owner: () => string | null): void {
  getOwner = owner;
  document.addEventListener("visibilitychange", () => (document.hidden ? stopLocation() : startLocation()));
  window.addEventListener("pagehide", stopLocation);
  // another window has chosen anew. A position alone wakes nobody: two windows would wake each other for ever
  window.addEventListener("storage", ({ key, oldValue, newValue }) => {
    const id = getOwner();
    if (id && key === keyOf(id) && parse(oldValue).mode !== parse(newValue).mode) startLocation();
  });
}
