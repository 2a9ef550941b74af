/*
 * Builds, changes and reads the rows of work territories in the profile form. The DOM is the only
 * store: `add` turns a territory into a row, the listeners on the container handle presses and
 * typing in all rows, and `list` and `read` turn the rows back into territories. `read` checks the
 * points first, while `list` takes the fields as they are. Each child of the container must
 * therefore be a territory row.
 */
import { FieldError } from "../forms/field-error";
import { elementOf, html, type Markup } from "../kit/html";
import { countryNames } from "../territory/location-countries";
import { type ProfileTerritory, territoryCity } from "../territory/profile-territories";
import { bindTerritory } from "../territory/territory";

/** The rows of the profile form in which people say where they work. */

const mostTerritories = 20;
/**
 * The notices below spell out both limits as numbers, so change them together.
 */
const mostDistricts = 30;

/** One list of suggestions serves all rows. */
export const countryList = (): Markup =>
  html`<datalist id="territoryCountries">${countryNames.map((name) => html`<option value="${name}"></option>`)}</datalist>`;

const districtRow = (name: string): Markup => html`<div class="district-row">
  <label><input class="territory-district" autocomplete="off" aria-label="Район" placeholder="Район" maxlength="100" value="${name}"></label>
  <button type="button" aria-label="Убрать район">×</button></div>`;

/**
 * The classes are what `fieldOf`, `readRow` and the listeners look for. The empty fieldset in the
 * first `details` is filled by `add` with all that follows it.
 */
const territoryRow = (territory: ProfileTerritory): Markup => html`<fieldset class="territory-row">
  <legend>Территория работы</legend>
  <label>Страна<input class="territory-country" autocomplete="off" list="territoryCountries" maxlength="100" placeholder="Пусто — весь мир" value="${territory.country}"></label>
  <label>Город<input class="territory-city" autocomplete="off" maxlength="100" placeholder="Введите любой город" value="${territoryCity(territory)}"></label>
  <details class="territory-more"><summary>Районы, радиус и карта</summary><fieldset></fieldset></details>
  <p class="hint">Впишите любую страну или выберите подсказку. Только страна без города — вся страна.</p>
  <p class="hint">Можно выбрать подсказку или вписать свой город. Пустая страна и город — весь мир. Радиус по умолчанию 5 км; без координат ограничение по километрам не применяется.</p>
  <div class="district-rows"></div>
  <button class="secondary add-district" type="button"><span class="glyph">＋ </span>Добавить район</button>
  <details><summary>Радиус и рабочая точка</summary>
    <label>Широта<input class="territory-lat" autocomplete="off" type="number" min="-90" max="90" step="any" value="${territory.lat}"></label>
    <label>Долгота<input class="territory-lng" autocomplete="off" type="number" min="-180" max="180" step="any" value="${territory.lng}"></label>
    <label>Радиус, км<input class="territory-radius" autocomplete="off" type="number" min="1" max="40000" step="any" required value="${territory.radius}"></label>
    <p class="hint">Без точки доступен поиск по городу и району.</p></details>
  <label><input class="territory-active" type="checkbox"${territory.active && html` checked`}><span>Работаю на этой территории</span></label>
  <button class="secondary remove-territory" type="button">Убрать город</button></fieldset>`;

/**
 * Typing in one of these can tick the row; coordinates and radius don't.
 */
const placeNames = ".territory-country, .territory-city, .territory-district";

const fieldOf = (row: Element, name: string) => row.querySelector(`.territory-${name}`) as HTMLInputElement;

function readRow(row: Element): ProfileTerritory {
  const field = (name: string) => fieldOf(row, name);
  // `Number("")` would be 0, a real coordinate on the equator or the prime meridian, so an empty
  // field becomes null.
  const coordinate = (name: string) => (field(name).value === "" ? null : Number(field(name).value));
  const districts = [...row.querySelectorAll<HTMLInputElement>(".territory-district")];
  return {
    country: field("country").value.trim(),
    city: field("city").value.trim(),
    districts: districts.map((input) => input.value.trim()).filter(Boolean),
    lat: coordinate("lat"),
    lng: coordinate("lng"),
    radius: Number(field("radius").value),
    active: field("active").checked,
  };
}

/** A point has both coordinates, or none. */
function checkPoint(row: Element): void {
  // With latitude "55.7" and an empty longitude, one field is missing and the error points to it.
  // With none or both missing the row passes. A number field also reports "" for text that is no
  // number.
  const missing = ["lat", "lng"].map((name) => fieldOf(row, name)).filter(({ value }) => value === "");
  if (missing.length === 1 && missing[0]) throw new FieldError("Для точки нужны и широта, и долгота", missing[0]);
}

export function createTerritoryRows(rows: HTMLElement, notice: (text: string) => void) {
  function addDistrict(row: Element, name: string): void {
    const districts = row.querySelector(".district-rows") as HTMLElement;
    if (districts.childElementCount >= mostDistricts) notice("До 30 районов в городе");
    else districts.append(elementOf(districtRow(name)));
  }

  // One listener on the container also serves rows and districts that are added later. A button
  // that is neither of the two named ones removes the district row around it; outside of such a
  // row it does nothing here.
  rows.addEventListener("click", ({ target }) => {
    const button = target instanceof Element ? target.closest("button") : null;
    const row = button?.closest(".territory-row");
    if (!button || !row) return;
    if (button.matches(".add-district")) {
      addDistrict(row, "");
      // At the limit no row was added, so the focus goes to the last one there is.
      row.querySelector<HTMLInputElement>(".district-row:last-child input")?.focus();
    } else if (button.matches(".remove-territory")) row.remove();
    else button.closest(".district-row")?.remove();
  });
  // a place that was just named is ticked: without the tick the city would seem lost
  rows.addEventListener("input", ({ target }) => {
    const row = target instanceof HTMLInputElement && target.closest(".territory-row");
    // `defaultValue` is the text the row was built with. Typing in a field that began empty ticks
    // the row, but correcting a saved city leaves the tick as the user had set it.
    if (!row || !target.matches(placeNames) || target.defaultValue || !target.value.trim()) return;
    fieldOf(row, "active").checked = true;
  });
  function add(territory: ProfileTerritory): void {
    if (rows.childElementCount >= mostTerritories) {
      notice("Можно добавить до 20 территорий");
      return;
    }
    const row = elementOf(territoryRow(territory));
    // Must happen before the `:disabled` test below: a row is disabled through a fieldset around
    // it, which it only has once it stands in the form.
    rows.append(row);
    for (const name of territory.districts) addDistrict(row, name);
    // a form with old copies is disabled, and only there to be read
    if (!row.matches(":disabled")) bindTerritory(row);
    // with the map and the radius, which stand in the row by now
    const more = row.querySelector(".territory-more");
    // Each pass moves the next sibling into the fieldset, which keeps their order, until none
    // follows. Without that fieldset nothing would move and the loop would not end.
    while (more?.nextElementSibling) more.querySelector("fieldset")?.append(more.nextElementSibling);
  }
  /** As they stand there, also while something in them is wrong. */
  const list = (): ProfileTerritory[] => [...rows.children].map(readRow);

  return {
    add,
    list,
    replace(territories: readonly ProfileTerritory[]): void {
      rows.replaceChildren();
      for (const territory of territories) add(territory);
    },
    /** Fails at the field in which something is wrong. */
    read(): ProfileTerritory[] {
      // All rows are checked before any is read, and the first incomplete point throws, so the
      // caller gets either the full list or an error.
      [...rows.children].forEach(checkPoint);
      return list();
    },
  };
}
