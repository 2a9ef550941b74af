import type { Circle, CircleMarker, Map as LeafletMap } from "leaflet";
import { withDeadline } from "../kit/deadline";
import { loadScript } from "../kit/load-script";
import { loadStyle } from "../kit/load-style";
import { placeServices } from "./place-services";

/** A map on which the user chooses a point. Coordinates begin with the longitude. */

type Leaflet = typeof import("leaflet");

declare global {
  interface Window {
    L?: Leaflet;
  }
}

export interface PointMapOptions {
  lat?: number | null;
  lng?: number | null;
  /** In kilometres around the point. */
  radius?: number;
  onPoint: (lng: number, lat: number) => void;
  onError: (error?: unknown) => void;
}

export interface PointMap {
  clearPoint(): void;
  /** Also moves the map there, unless `isFocused` is false. */
  setPoint(lng: number, lat: number, isFocused?: boolean): void;
  /** Moves the map to the point and zooms in to streets and houses. */
  focus(): void;
  setRadius(kilometres: number): void;
}

const longestWait = 20_000;
const defaultRadius = 5;
/** Decimal places of a chosen point, which is about a step. */
const digits = 6;

export const isMapRadius = (kilometres: number): boolean => kilometres >= 0.1 && kilometres <= 40_000;

/** Without animation, because a new movement is lost while an old one is animated. */
const atOnce = { animate: false };

let loading: Promise<void> | undefined;

async function loadLeaflet(): Promise<Leaflet> {
  if (!window.L) {
    const late = () => new Error("Карта недоступна");
    loading ??= withDeadline(
      longestWait,
      async (stop) => void (await Promise.all([loadStyle("leaflet"), loadScript("/leaflet.js", stop)])),
      late,
    ).finally(() => {
      loading = undefined;
    });
    await loading;
  }
  if (!window.L) throw new Error("Карта недоступна");
  return window.L;
}

const attribution =
  '<a href="https://www.openstreetmap.org/copyright" target="_blank" rel="noopener noreferrer">© OpenStreetMap</a>';

function openMap({ map: create, control, tileLayer }: Leaflet, container: HTMLElement, tiles: string): LeafletMap {
  // the mouse wheel keeps scrolling the form
  const map = create(container, { scrollWheelZoom: false, zoomControl: false, trackResize: false });
  map.attributionControl.setPrefix(false);
  control.zoom({ zoomInTitle: "Приблизить", zoomOutTitle: "Отдалить" }).addTo(map);
  tileLayer(tiles, { maxZoom: 19, referrerPolicy: "strict-origin-when-cross-origin", attribution }).addTo(map);
  return map;
}

/**
 * Creates each map when its container becomes visible. All maps share one observer, and the weak map lets removed
 * containers go.
 */
const whenSeen = new WeakMap<Element, () => void>();
const sizes = new ResizeObserver((entries) => {
  for (const { target } of entries) if (target.clientHeight > 0) whenSeen.get(target)?.();
});

/** Creates a map in the container as soon as that is visible. */
export function pointMap(
  container: HTMLElement,
  { lat, lng, radius = defaultRadius, ...events }: PointMapOptions,
): PointMap {
  let point = Number.isFinite(lat) && Number.isFinite(lng) ? { lat: Number(lat), lng: Number(lng) } : null;
  let kilometres = radius;
  let isLoading = false;
  let drawn: { map: LeafletMap; circle: Circle; marker: CircleMarker } | undefined;

  /** The map repeats the world sideways. This returns the point in the copy that the user is looking at. */
  function placeOn(map: LeafletMap): [lat: number, lng: number] {
    const { lat, lng } = point ?? { lat: 0, lng: 0 };
    return [lat, lng + 360 * Math.round((map.getCenter().lng - lng) / 360)];
  }

  function drawPoint(isFitted = false): void {
    if (!drawn) return;
    const { map, circle, marker } = drawn;
    for (const shape of [circle, marker]) {
      if (point) shape.setLatLng(placeOn(map)).addTo(map);
      else shape.remove();
    }
    circle.setRadius(kilometres * 1000);
    if (point && isFitted) map.fitBounds(circle.getBounds(), { padding: [15, 15], maxZoom: 15, ...atOnce });
  }

  const moveToPoint = (zoom: number) => point && drawn?.map.setView(placeOn(drawn.map), zoom, atOnce);

  function createMap(leaflet: Leaflet, tiles: string): void {
    const map = openMap(leaflet, container, tiles);
    map.setView(point ?? [55, 40], point ? 11 : 3);
    const circle = leaflet.circle([0, 0], { radius: 0, fillOpacity: 0.12, interactive: false });
    const marker = leaflet.circleMarker([0, 0], { radius: 7, fillOpacity: 1, interactive: false });
    drawn = { map, circle, marker };
    map.on("click", ({ latlng }) => {
      const { lat, lng } = latlng.wrap();
      point = { lat: Number(lat.toFixed(digits)), lng: Number(lng.toFixed(digits)) };
      drawPoint();
      events.onPoint(point.lng, point.lat);
    });
    drawPoint(true);
  }

  async function loadMap(): Promise<void> {
    if (isLoading) return;
    isLoading = true;
    try {
      const [leaflet, { tiles }] = await Promise.all([loadLeaflet(), placeServices()]);
      if (container.isConnected && container.clientHeight > 0) createMap(leaflet, tiles);
    } catch (error) {
      // the next call for this container tries again
      sizes.unobserve(container);
      events.onError(error);
    } finally {
      isLoading = false;
    }
  }

  whenSeen.set(container, () => {
    if (drawn) drawn.map.invalidateSize();
    else void loadMap();
  });
  sizes.observe(container);

  return {
    clearPoint() {
      point = null;
      drawPoint();
    },
    setPoint(lng, lat, isFocused = true) {
      point = { lat, lng };
      drawPoint();
      if (isFocused) moveToPoint(16);
    },
    focus() {
      moveToPoint(17);
    },
    setRadius(next) {
      if (!isMapRadius(next)) return;
      kilometres = next;
      drawPoint(true);
    },
  };
}
