/*
 * Checks when the device is asked for its position, what is stored, and when a stored position
 * stops counting. The geolocation methods of the browser are mocked: the tests hold the callbacks
 * and deliver positions themselves. The module under test keeps its running watch between tests,
 * so each test ends by switching the location off.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  chooseLocationMode,
  keepPosition,
  locationMode,
  nearbyPoint,
  setupNearbyLocation,
  startLocation,
} from "./nearby-location";

const key = "quilba-location-anna";
let owner: string | null = null;
let status: HTMLElement;
let watched: Set<number>;
let once: PositionCallback[];
let last: PositionCallback;
// Called once for the whole file, because its listeners on the document and the window are never
// removed. It gets a function, so the account can be set later, in `beforeEach`.
setupNearbyLocation(() => owner);

const position = (lat: number, timestamp = Date.now()) =>
  ({ coords: { latitude: lat, longitude: 49.1, accuracy: 17.6 }, timestamp }) as GeolocationPosition;
/** A single position is heard of a moment after the device has given it. */
const settled = () => new Promise((done) => setTimeout(done));
const saved = () => JSON.parse(localStorage.getItem(key) ?? "null");

beforeEach(() => {
  owner = "anna";
  localStorage.clear();
  status = document.createElement("p");
  document.body.replaceChildren(status);
  watched = new Set();
  once = [];
  let id = 0;
  // Each watch gets the next number, starting at 1 in every test, so the set shows which watches
  // still run. `last` is the callback of the newest one.
  vi.spyOn(navigator.geolocation, "watchPosition").mockImplementation((onPosition) => {
    last = onPosition;
    watched.add(++id);
    return id;
  });
  vi.spyOn(navigator.geolocation, "clearWatch").mockImplementation((ended) => void watched.delete(ended));
  vi.spyOn(navigator.geolocation, "getCurrentPosition").mockImplementation((onPosition) => void once.push(onPosition));
});
afterEach(() => {
  // Must come before the mocks are restored, so that the running watch is ended through the mocked
  // `clearWatch`.
  chooseLocationMode("off");
  vi.restoreAllMocks();
});

test("nobody is asked for a position that he hasn't chosen to give", () => {
  // Three cases count as no choice: no record, an unreadable one, and "off", even with a fresh
  // position beside it.
  startLocation();
  localStorage.setItem(key, "{broken");
  startLocation();
  localStorage.setItem(key, JSON.stringify({ mode: "off", lat: 55.8, lng: 49.1, updated: Date.now() }));
  startLocation();
  expect([once.length, watched.size, nearbyPoint()]).toEqual([0, 0, null]);
});

test("with «always» one watch follows the phone, until the page is hidden", () => {
  chooseLocationMode("always", status);
  // A second start ends the first watch before it begins its own, so one remains and not two.
  startLocation(status);
  expect([watched.size, nearbyPoint()]).toEqual([1, null]);
  last(position(55.8));
  expect(nearbyPoint()).toEqual({ lat: 55.8, lng: 49.1 });
  expect(status.textContent).toBe("Локация обновлена. Точность устройства: около 18 м.");

  const hidden = vi.spyOn(document, "hidden", "get").mockReturnValue(true);
  document.dispatchEvent(new Event("visibilitychange"));
  expect(watched.size).toBe(0);
  hidden.mockReturnValue(false);
  document.dispatchEvent(new Event("visibilitychange"));
  expect(watched.size).toBe(1);
});

test("a position that comes after «don't use it» leaves no trace, in whichever window that was chosen", async () => {
  chooseLocationMode("once", status);
  chooseLocationMode("off", status);
  // The callback of the earlier request still fires, but `keepPosition` reads the stored mode
  // again and finds "off".
  once[0]?.(position(55.8));
  await settled();
  expect(saved()).toEqual({ mode: "off" });

  chooseLocationMode("always");
  last(position(55.8));
  const before = localStorage.getItem(key);
  // Imitates another window that deletes the record. The next position finds no choice, so it
  // isn't stored and the watch ends.
  localStorage.removeItem(key);
  last(position(55.9));
  expect([localStorage.getItem(key), watched.size]).toEqual([null, 0]);

  localStorage.setItem(key, JSON.stringify({ mode: "always" }));
  // Browsers send `storage` only to the other windows, so the test sends it by hand. The mode goes
  // from none to "always", which starts watch 2.
  window.dispatchEvent(new StorageEvent("storage", { key, oldValue: null, newValue: localStorage.getItem(key) }));
  expect(watched).toEqual(new Set([2]));
  // the other window has only stored a new position
  window.dispatchEvent(new StorageEvent("storage", { key, oldValue: before, newValue: localStorage.getItem(key) }));
  expect(watched).toEqual(new Set([2]));
});

test("a late position replaces no newer one, one that stays isn't written again, and an old one is no longer near", () => {
  const now = Date.now();
  chooseLocationMode("once");
  keepPosition(position(55.8, now - 3000));
  // Six seconds older than the stored position, so its age is negative and it is dropped.
  keepPosition(position(55.7, now - 9000));
  expect(nearbyPoint()?.lat).toBe(55.8);
  // It moved by 0.00003 degrees, less than 0.0005, and only two seconds have passed, so the stored
  // time stays.
  keepPosition(position(55.80003, now - 1000));
  expect(saved().updated).toBe(now - 3000);
  // A move of 0.001 degrees is enough to be stored, although a minute hasn't passed.
  keepPosition(position(55.801, now));
  expect(nearbyPoint()?.lat).toBe(55.801);
  // stored while the clock of the phone was ahead
  localStorage.setItem(key, JSON.stringify({ ...saved(), updated: now + 24 * 3_600_000 }));
  expect(nearbyPoint()).toBeNull();
  // A record from the future loses its position and time but keeps its mode. The age is then
  // counted from 0, so the new position is accepted.
  keepPosition(position(55.9, now));
  expect(nearbyPoint()?.lat).toBe(55.9);
  localStorage.setItem(key, JSON.stringify({ ...saved(), updated: now - 24 * 3_600_000 }));
  expect([nearbyPoint(), locationMode()]).toEqual([null, "once"]);
});
