/*
 * Fills an element with a small form in which one map point is chosen, by the device's position or
 * by a press on a Yandex map, and then added to the draft as text. Both ways end in `choose`,
 * which keeps the point, enables the add button and moves the marker if a map is open. Whatever
 * waits for the device, the server or the map checks `isOpen` afterwards, so a late answer changes
 * nothing in a closed view.
 */
import { currentPosition } from "../kit/device-position";
import { elementOf, fill, html } from "../kit/html";
import { partsOf } from "../kit/parts";
import { isRecord, messageOf } from "../kit/records";
import { isMapPoint, locationDraft, type MapPoint } from "./map-point";
import { loadYandexMaps, type MapCoordinates, type MapsAccess, openMap, type YandexMap } from "./yandex-maps";

export interface ChatLocationOptions {
  api: (path: string) => Promise<unknown>;
  /** Adds text to the message that is being written. */
  append: (text: string) => void;
  /** Opens the form that shares the position for some time. */
  shareLive?: () => void;
  isCurrent?: () => boolean;
  geolocation?: Pick<Geolocation, "getCurrentPosition">;
}

/**
 * The keys are the standard codes of a geolocation error: 1 is a denied permission, 2 an
 * unavailable position, 3 a timeout.
 */
const failures: Record<number, string> = {
  1: "Доступ к местоположению запрещён. Разрешите его для QUILBA в настройках приложения или браузера; также проверьте геолокацию телефона. Можно выбрать точку на карте.",
  2: "Устройство не смогло определить точку. Проверьте, включено ли местоположение; попробуйте у окна или выберите точку на карте.",
  3: "Определение местоположения заняло слишком долго. Повторите попытку или выберите точку на карте.",
};

export const geolocationFailure = ({ code }: Pick<GeolocationPositionError, "code">): string =>
  failures[code] ?? "Местоположение не получено. Повторите попытку или выберите точку на карте.";

/**
 * The times are in milliseconds: the device gets 12 seconds, and a position that it found up to 30
 * seconds ago will do.
 */
const locationWishes = {
  enableHighAccuracy: true,
  timeout: 12_000,
  maximumAge: 30_000,
  missing: "Геолокация недоступна на этом устройстве",
  failed: geolocationFailure,
};

const view = html`<h3>Местоположение</h3>
  <p class="hint">Отправьте текущую точку или выберите другую на карте. Ссылка сначала добавится в черновик.</p>
  <div><button class="choice" type="button" data-icon="locate" data-here>Текущее местоположение</button><button class="choice" type="button" data-icon="map" data-map>Выбрать на карте Яндекса</button></div>
  <div class="place-choice"><div class="place-map" hidden></div><p data-point></p></div>
  <button class="primary" type="button" data-add disabled>Прикрепить выбранную точку</button>
  <div><button class="choice" type="button" data-icon="live" data-live hidden>Делиться местоположением на время</button></div>
  <p class="hint" role="status"></p>`;

const dot = () => elementOf(html`<span class="place-point" role="img" aria-label="Выбранная точка">●</span>`);

/** Lets the user choose a place for a message. Returns a function that closes the view. */
export function mountChatLocation(
  root: HTMLElement,
  { api, append, shareLive, isCurrent = () => true, geolocation }: ChatLocationOptions,
): () => void {
  fill(root, view);
  const part = partsOf<HTMLButtonElement>(root);
  const [heading, status, area] = [part("h3"), part("[role=status]"), part<HTMLElement>(".place-map")];
  const [here, onMap, add, live] = [part("[data-here]"), part("[data-map]"), part("[data-add]"), part("[data-live]")];
  const line = part<HTMLElement>("[data-point]");
  let isOver = false;
  let point: MapPoint | null = null;
  let shown: { map: YandexMap; mark: (place: MapCoordinates) => void } | null = null;

  // The heading shows whether the view still fills `root`: once other content replaces it, `root`
  // may still be connected, but no longer contains it.
  const isOpen = () => !isOver && root.isConnected && root.contains(heading) && isCurrent();
  const tell = (text: string) => status.replaceChildren(text);

  // An invalid point is ignored, and the one chosen before stays. The map takes longitude first:
  // latitude 60 and longitude 30 are marked as [30, 60].
  function choose({ lat, lng }: MapPoint): void {
    if (!isMapPoint({ lat, lng })) return;
    point = { lat, lng };
    line.textContent = "Точка выбрана";
    add.disabled = false;
    shown?.mark([lng, lat]);
  }

  here.onclick = async () => {
    if (!isOpen()) return;
    here.disabled = true;
    tell("Определяем местоположение…");
    try {
      const { latitude: lat, longitude: lng } = (await currentPosition(locationWishes, geolocation)).coords;
      if (!isOpen()) return;
      tell("Точка получена. Проверьте её перед прикреплением.");
      choose({ lat, lng });
      // Without an open map the point is only kept, and `showMap` centres on it later.
      shown?.map.setLocation({ center: [lng, lat], zoom: 16 });
    } catch (error) {
      if (isOpen()) tell(messageOf(error));
    } finally {
      if (isOpen()) here.disabled = false;
    }
  };

  async function showMap(): Promise<void> {
    const access = await api("integrations");
    if (!isOpen()) return;
    if (!isRecord(access) || !access.yandex_key) throw new Error("Яндекс Карты пока не настроены");
    const maps = await loadYandexMaps(access as MapsAccess);
    if (!isOpen()) return;
    area.hidden = false;
    // A point that is already known is shown close up, at zoom 16; otherwise the map opens at zoom
    // 10 without a given centre.
    const map = openMap(maps, area, point && [point.lng, point.lat], point ? 16 : 10);
    map.addChild(new maps.YMapDefaultFeaturesLayer({}));
    map.addChild(
      new maps.YMapListener({
        layer: "any",
        onClick: (_, { coordinates: [lng, lat] }) => isOpen() && choose({ lat, lng }),
      }),
    );
    let marker: object | null = null;
    const mark = (coordinates: MapCoordinates) => {
      // There is one marker at most: the old one goes before the new one is added.
      if (marker) map.removeChild(marker);
      marker = new maps.YMapMarker({ coordinates }, dot());
      map.addChild(marker);
    };
    // Set only when the map is complete, because from here on `choose` marks points on it and
    // another press of the map button does nothing.
    shown = { map, mark };
    if (point) mark([point.lng, point.lat]);
    tell("Перемещайте карту и нажмите на нужное место.");
  }

  onMap.onclick = async () => {
    if (!isOpen() || shown) return;
    onMap.disabled = true;
    tell("Загружаем карту…");
    try {
      await showMap();
    } catch (error) {
      // After a failure the button works again, since `shown` is still null and the next press
      // starts anew.
      if (!isOpen()) return;
      area.hidden = true;
      onMap.disabled = false;
      tell(messageOf(error));
    }
  };

  add.onclick = () => {
    if (isOpen() && point) append(locationDraft(point));
  };
  live.hidden = !shareLive;
  live.onclick = () => isOpen() && shareLive?.();

  return () => {
    // This comes first, so that a map that is still loading is not opened after the view has
    // closed.
    isOver = true;
    shown?.map.destroy();
    shown = null;
  };
}
