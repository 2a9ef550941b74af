/*
 * Checks the map for choosing a point with the real Leaflet library in a sized container.
 * `pointMap` gives back only its own handle, so an init hook collects the Leaflet maps, and the
 * tests read zoom, centre and shapes from those. The last test needs no real map: it gives
 * `lazyPointMap` a mocked `createMap`.
 */
import * as leaflet from "leaflet";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { lazyPointMap } from "./demo-lazy-point-map";
import { type PointMapOptions, pointMap } from "./point-map";

/**
 * A data address, so tiles load without a network. The placeholders stand after the "#", where
 * they don't change the image.
 */
const tile = "data:image/gif;base64,R0lGODlhAQABAAAAACw=#{z}/{x}/{y}";

/** The maps as objects of their library, to check what they show. */
const maps: leaflet.Map[] = [];
// The hook stays on the class for the whole file, so `maps` is emptied before each test.
leaflet.Map.addInitHook(function (this: leaflet.Map) {
  maps.push(this);
});

beforeEach(() => {
  maps.length = 0;
  window.L = leaflet;
  // Answers every request with the two addresses that `placeServices` requires; without either, it
  // would throw.
  vi.stubGlobal("fetch", async () => Response.json({ geocoder: "https://places.example", map_tiles: tile }));
});
afterEach(() => {
  vi.unstubAllGlobals();
  document.body.replaceChildren();
});

function place(height = 300): HTMLElement {
  const container = document.createElement("div");
  container.style.cssText = `position: relative; width: 400px; height: ${height}px`;
  document.body.append(container);
  return container;
}

async function open(options: Partial<PointMapOptions> = {}) {
  const container = place();
  const onPoint = vi.fn();
  const handle = pointMap(container, { onPoint, onError: vi.fn(), ...options });
  // The map appears some time after `pointMap` has returned. Waiting for exactly one also fails if
  // another container got a map.
  await expect.poll(() => maps.length).toBe(1);
  const [map] = maps as [leaflet.Map];
  const shapes = () => {
    const found: leaflet.Circle[] = [];
    // In Leaflet, `Circle` extends `CircleMarker`, so this finds both the area and the dot. The
    // radius is in metres for the first and in pixels for the second.
    map.eachLayer((layer) => void (layer instanceof leaflet.CircleMarker && found.push(layer as leaflet.Circle)));
    return found.map((shape) => [shape.getLatLng().lng, shape.getLatLng().lat, shape.getRadius()]);
  };
  return { container, handle, map, shapes, onPoint };
}

test("a press chooses the point, also on a copy of the world beside it", async () => {
  const { map, shapes, onPoint } = await open();
  expect(shapes()).toEqual([]);
  const view = [map.getZoom(), map.getCenter().lat];
  map.setView([55, 400], 3, { animate: false });
  // The press is one world to the east: 397.62 - 360 = 37.62, which is the longitude that
  // `onPoint` must get.
  map.fire("click", { latlng: leaflet.latLng(55.75, 397.62) });
  expect(onPoint).toHaveBeenCalledWith(37.62, 55.75);
  expect(view).toEqual([3, 55]);
  // the point is shown there, too
  expect(shapes()).toEqual([
    [397.62, 55.75, 5000],
    [397.62, 55.75, 7],
  ]);
  // Choosing a point must not move the view away from where the user pressed.
  expect([map.getZoom(), map.getCenter().lng]).toEqual([3, 400]);
});

test("the map goes where it is told, and no further", async () => {
  const { handle, map, shapes } = await open({ lng: 49.1, lat: 55.8, radius: 5 });
  const fitted = map.getZoom();
  expect(fitted).toBeGreaterThan(9);
  expect(map.getBounds().contains([55.8, 49.1])).toBe(true);
  // With `false` the point moves but the view stays at 49.1; the next call, without it, moves the
  // view too.
  handle.setPoint(37.6, 55.7, false);
  expect([map.getZoom(), map.getCenter().lng.toFixed(1)]).toEqual([fitted, "49.1"]);
  handle.setPoint(37.6, 55.7);
  expect([map.getZoom(), map.getCenter().lng.toFixed(1)]).toEqual([16, "37.6"]);
  handle.focus();
  expect(map.getZoom()).toBe(17);
  // Both values lie outside the allowed range, so the circle keeps its 5 km, shown as 5000 metres.
  // 40 000 is still accepted.
  handle.setRadius(0.05);
  handle.setRadius(40_001);
  expect(shapes()[0]?.[2]).toBe(5000);
  handle.setRadius(40_000);
  expect(map.getZoom()).toBeLessThan(3);
  handle.clearPoint();
  expect(shapes()).toEqual([]);
  // Without a point there is nothing to go to, so the wide view remains.
  handle.focus();
  expect(map.getZoom()).toBeLessThan(3);
});

test("what is gone before the library comes gets no map; what comes back has its own", async () => {
  const early = place();
  pointMap(early, { onPoint: vi.fn(), onError: vi.fn() });
  // Removed in the same turn, before the map could be created. `open` then expects a single map,
  // which must be its own.
  early.remove();
  const { container, map } = await open();
  const parent = container.parentElement;
  container.remove();
  parent?.append(container);
  // The new height shows that the map still follows its container after it was taken out and put
  // back.
  container.style.height = "200px";
  await expect.poll(() => map.getSize().y).toBe(200);
  expect(maps).toHaveLength(1);
});

test("a map that nobody opened remembers what it will show", () => {
  const createMap = vi.fn((_: HTMLElement, __: PointMapOptions) => ({
    clearPoint: vi.fn(),
    setPoint: vi.fn(),
    focus: vi.fn(),
    setRadius: vi.fn(),
  }));
  const container = place();
  const map = lazyPointMap(container, { lat: 1, lng: 2, onPoint: vi.fn(), onError: vi.fn() }, { createMap });
  map.setPoint(37, 55);
  map.setRadius(0.1);
  map.setRadius(40_001);
  expect(createMap).not.toHaveBeenCalled();
  const built = map.open();
  // `createMap` receives the object that `lazyPointMap` goes on changing, so this check has to
  // come before `clearPoint` sets the coordinates to null. The radius is 0.1 because 40 001 was
  // refused.
  expect(createMap.mock.lastCall?.[1]).toMatchObject({ lng: 37, lat: 55, radius: 0.1 });
  map.clearPoint();
  expect(built?.clearPoint).toHaveBeenCalled();
  expect(map.open()).toBe(built);
  expect(createMap).toHaveBeenCalledTimes(1);
  container.remove();
  // A container that has left the page gives undefined, even though its map was already created.
  expect(map.open()).toBeUndefined();
});
