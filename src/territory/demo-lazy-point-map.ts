import { isMapRadius, type PointMap, type PointMapOptions, pointMap } from "./point-map";

/** A map that nobody has opened yet: it knows what it will show, and costs nothing. */
export interface LazyPointMap extends PointMap {
  /** Null: the map can't be built. Undefined: its place is no longer in the page. */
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
      // whoever opens it again gets another one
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
