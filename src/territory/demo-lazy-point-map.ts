import { isMapRadius, type PointMap, type PointMapOptions, pointMap } from "./point-map";

/** A map that is created only when it is opened. Until then it just remembers what to show. */
export interface LazyPointMap extends PointMap {
  /** Null when the map can't be created; undefined when its place is no longer on the page. */
  open(): PointMap | null | undefined;
}

export function lazyPointMap(
  container: HTMLElement,
  options: PointMapOptions,
  { createMap = pointMap }: { createMap?: typeof pointMap } = {},
): LazyPointMap {
  let map: PointMap | undefined;
  const latest = {
    ...options,
    onError(error?: unknown) {
      // the next call creates a new map
      map = undefined;
      options.onError(error);
    },
  };
  return {
    open() {
      if (!container.isConnected) return undefined;
      try {
        map ??= createMap(container, latest);
        return map;
      } catch (error) {
        latest.onError(error);
        return null;
      }
    },
    setPoint(lng, lat, isFocused = true) {
      Object.assign(latest, { lng, lat });
      map?.setPoint(lng, lat, isFocused);
    },
    setRadius(kilometres) {
      if (!isMapRadius(kilometres)) return;
      latest.radius = kilometres;
      map?.setRadius(kilometres);
    },
    clearPoint() {
      Object.assign(latest, { lng: null, lat: null });
      map?.clearPoint();
    },
    focus() {
      map?.focus();
    },
  };
}
