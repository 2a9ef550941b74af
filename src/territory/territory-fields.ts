/*
 * Finds the inputs of a place inside a box, reads a point from them and builds the controls around
 * the map. No state is kept here: the inputs hold it, and callers pass in the box and the panel.
 * The panel has to stand in the form before the two placing functions run, and the radius input
 * that placeRadius returns is what placeSearchMode switches on and off.
 */
import { elementOf, html } from "../kit/html";
import { defaultRadius } from "./profile-territories";

/** The fields of a place, and the elements around them. */

export type Role = "country" | "city" | "district" | "lat" | "lng" | "radius";

/**
 * Either the class or the name is enough; fieldOf takes the first match in document order.
 */
export const selectorOf = (role: Role) => `.territory-${role}, [name="${role}"]`;
export const fieldOf = (box: HTMLElement, role: Role) => box.querySelector<HTMLInputElement>(selectorOf(role));

/** The point in the fields; null when it is incomplete or invalid. */
export function readPoint(box: HTMLElement): { lat: number; lng: number } | null {
  // Number("") is 0, which would pass as a real coordinate, so an empty or absent field becomes
  // NaN first. A typed "0" is a non-empty string and stays.
  const [lat, lng] = (["lat", "lng"] as const).map((role) => fieldOf(box, role)?.value || Number.NaN).map(Number);
  if (lat === undefined || lng === undefined) return null;
  // Comparisons with NaN are false, so text that is no number ends as null here. The limits belong
  // to the range: 90 passes, 91 doesn't.
  return Math.abs(lat) <= 90 && Math.abs(lng) <= 180 ? { lat, lng } : null;
}

export const mapHelp =
  "Нажмите на карту, чтобы поставить точку, или найдите место по названию. Круг показывает радиус по прямой, не расстояние по дорогам. Точность текущей позиции зависит от устройства.";
export const pointChosen = "Рабочая точка выбрана. Изменяйте радиус в километрах — круг на карте обновится.";
export const mapFailed =
  "Карта временно недоступна. Введите город вручную или выберите подсказку. Для сохранения профиля карта не требуется.";

export const mapPanel =
  () => html`<details class="point-map"><summary data-icon="map"><span><span class="glyph">⌖ </span>Выбрать на карте</span></summary>
  <p class="hint" role="status">${mapHelp}</p>
  <div class="map-area" role="group" aria-label="Карта: нажмите, чтобы выбрать точку"></div>
  <button class="text-button" type="button" data-icon="place">К выбранной точке · улицы и дома</button>
  <button class="text-button" type="button" hidden>Использовать выбранное место как рабочую точку</button>
  <button class="text-button" type="button" data-icon="locate"><span><span class="glyph">📍 </span>Определить мою локацию</span></button></details>`;

/** Moves the field for the radius above the map. A form without one gets a field that only changes the circle. */
export function placeRadius(box: HTMLElement, panel: HTMLElement): HTMLInputElement {
  // The input made here has no name, so the form doesn't send it.
  const radius =
    fieldOf(box, "radius") ??
    (elementOf(
      html`<input type="number" min="1" max="40000" step="1" value="${defaultRadius}" autocomplete="off">`,
    ) as HTMLInputElement);
  const block = radius.closest("details");
  // The radius leaves this block, so the block is folded. One that encloses the whole box stays
  // open, as the box doesn't contain it.
  if (block && box.contains(block)) block.open = false;
  radius.ariaLabel = box.id === "searchForm" ? "Радиус поиска, км" : "Радиус, км";
  let label = radius.closest("label");
  if (!label) {
    label = elementOf(html`<label>Радиус поиска, км</label>`) as HTMLLabelElement;
    label.append(radius);
  }
  // An existing label moves with everything in it, so text and input stay together.
  panel.before(label);
  return radius;
}

const searchModes = {
  territory: "По стране, городу или району",
  radius: "Только по точке и радиусу",
  combined: "Страна / город / район и радиус вместе",
};

type SearchMode = keyof typeof searchModes;

/** Adds the choice whether a search uses the names, the radius, or both. An unused radius isn't sent. */
export function placeSearchMode(form: HTMLElement, panel: HTMLElement, radius: HTMLInputElement) {
  const label = elementOf(
    html`<label>Как искать по территории<select name="geo_mode" autocomplete="off" aria-label="Как искать по территории">${Object.entries(
      searchModes,
    ).map(([mode, name]) => html`<option value="${mode}">${name}</option>`)}</select></label>`,
  );
  const hint = elementOf(
    html`<p class="hint">По территории — без ограничения километров. Только радиус — включает соседние города и деревни. Вместе — оставляет результаты внутри указанной территории и круга. Личные сообщения не ограничиваются радиусом.</p>`,
  );
  panel.querySelector(".map-area")?.before(label, hint);
  const choice = label.querySelector("select") as HTMLSelectElement;
  // Setting the value from code fires no change event, so the radius has to be switched here as
  // well. A disabled input keeps its number but is left out of the submitted form.
  const set = (mode: string) => {
    choice.value = mode;
    radius.disabled = mode === "territory";
  };
  choice.onchange = () => set(choice.value);
  // Without data-geo-mode the form starts with "territory", and thus with the radius disabled.
  set(form.dataset.geoMode || "territory");
  return { get: () => choice.value, set: set as (mode: SearchMode) => void };
}
