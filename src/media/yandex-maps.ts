import { withDeadline } from "../kit/deadline";
import { loadScript } from "../kit/load-script";

/** Loads the maps of Yandex. Their coordinates begin with the longitude. */
export type MapCoordinates = [lng: number, lat: number];

export interface YandexMap {
  addChild(child: object): YandexMap;
  removeChild(child: object): YandexMap;
  setLocation(location: { center: MapCoordinates; zoom: number }): void;
  destroy(): void;
}

export interface YandexMaps {
  ready: Promise<unknown>;
  YMap: new (root: HTMLElement, props: { location: { center: MapCoordinates; zoom: number } }) => YandexMap;
  YMapDefaultSchemeLayer: new (props: object) => object;
  YMapDefaultFeaturesLayer: new (props: object) => object;
  YMapListener: new (props: {
    layer: "any";
    onClick: (object: unknown, event: { coordinates: MapCoordinates }) => void;
  }) => object;
  YMapMarker: new (props: { coordinates: MapCoordinates }, element: HTMLElement) => object;
}

declare global {
  interface Window {
    ymaps3?: YandexMaps;
  }
}

/** What the service says about its maps. */
export interface MapsAccess {
  /** Missing when the service has no key. */
  yandex_key?: string;
  /** The address of the script. */
  yandex_maps?: string;
}

const longestWait = 12_000;
const moscow: MapCoordinates = [37.6176, 55.7558];

const late = () => new Error("Карта загружается слишком долго. Повторите попытку.");

export async function waitMapReady(maps: YandexMaps | undefined, limitMs = longestWait): Promise<YandexMaps> {
  if (!maps) throw new Error("Яндекс Карты недоступны");
  await withDeadline(limitMs, async () => maps.ready, late);
  return maps;
}

const addScript = (address: string): Promise<void> =>
  withDeadline(
    longestWait,
    (stop) =>
      loadScript(address, stop, "origin").catch(() => {
        throw new Error("Не удалось загрузить Яндекс Карты. Проверьте подключение.");
      }),
    late,
  );

let loading: Promise<void> | undefined;

/** Loads the script only once, however many maps the page shows. */
export async function loadYandexMaps({ yandex_key = "", yandex_maps = "" }: MapsAccess): Promise<YandexMaps> {
  if (!window.ymaps3) {
    const address = `${yandex_maps}/v3/?apikey=${encodeURIComponent(yandex_key)}&lang=ru_RU`;
    loading ??= addScript(address).finally(() => {
      loading = undefined;
    });
    await loading;
  }
  return waitMapReady(window.ymaps3);
}

/** Opens a map in this element, around `center` or as an overview of Moscow. */
export function openMap(maps: YandexMaps, root: HTMLElement, center: MapCoordinates | null, zoom: number): YandexMap {
  const map = new maps.YMap(root, { location: { center: center ?? moscow, zoom } });
  return map.addChild(new maps.YMapDefaultSchemeLayer({}));
}
