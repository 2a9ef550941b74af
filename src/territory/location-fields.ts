/*
 * Renders the fields for a place and keeps them consistent while the user edits them.
 * `locationFields` makes the markup, and `bindLocationFields` then attaches the behaviour to the
 * form that contains it. Values come from three sources: a territory of the profile, the position
 * of the device, or typing. The first two go through `fillPlace`, which writes the fields and then
 * announces the change through the latitude field.
 */
import type { App, OwnProfile } from "../app/app";
import { currentPosition } from "../kit/device-position";
import { html, type Markup } from "../kit/html";
import { messageOf } from "../kit/records";
import { countryNames, plainName } from "./location-countries";
import { activeTerritories, type ProfileTerritory, territoryCity } from "./profile-territories";
import { bindTerritory } from "./territory";

/** The fields for a place: names, and optionally a point on the map. */

const nameOf = (territory: ProfileTerritory): string =>
  [territoryCity(territory) || territory.country || "Весь мир", territory.districts.join(", ")]
    .filter(Boolean)
    .join(" · ");

export interface LocationFieldsOptions {
  /** The initial values of the fields. */
  place?: Partial<Pick<OwnProfile, "country" | "city" | "district" | "lat" | "lng">> | null;
  /** Added at the end of the fieldset. */
  more?: Markup;
}

/**
 * The picker appears only with two or more active territories. Its option values are indexes into
 * `activeTerritories`, so the handler in `bindLocationFields` has to read the same list in the
 * same order.
 */
export function locationFields(profile: OwnProfile | null, { place, more }: LocationFieldsOptions = {}): Markup {
  const territories = activeTerritories(profile);
  return html`<fieldset><legend>Где вы находитесь / работаете</legend>
    ${
      territories.length > 1 &&
      html`<label>Из моих территорий<select data-area-picker autocomplete="off"><option value="">Выбрать город</option>${territories.map(
        (territory, index) => html`<option value="${index}">${nameOf(territory)}</option>`,
      )}</select></label>`
    }
    <div class="place-fields"><label>Страна<input name="country" maxlength="100" autocomplete="off" list="placeCountries" placeholder="Весь мир" value="${place?.country}"></label><label>Город<input name="city" maxlength="100" autocomplete="off" value="${place?.city}"></label><label>Район<input name="district" maxlength="100" autocomplete="off" value="${place?.district}"></label></div>
    <datalist id="placeCountries">${["Весь мир", ...countryNames].map((name) => html`<option value="${name}"></option>`)}</datalist>
    <details><summary>Точка для поиска по радиусу (необязательно)</summary><p class="hint">Укажите удобную рабочую точку, а не домашний адрес. Точные координаты не отображаются в чужих профилях.</p><input type="hidden" name="lat" value="${place?.lat}"><input type="hidden" name="lng" value="${place?.lng}"><button class="secondary" type="button" data-icon="locate" data-point>Определить мою точку</button></details>
    ${more}</fieldset>`;
}

/**
 * The cast hides a missing field, so the form must already contain the markup of `locationFields`.
 */
const fieldOf = (form: HTMLFormElement, name: string) => form.elements.namedItem(name) as HTMLInputElement;

/** Fills the fields and sends their events, so that the form's draft and the map notice the change. */
function fillPlace(form: HTMLFormElement, values: Record<string, string>): void {
  // All values are written before the first event, so no listener sees a new city with an old
  // point. The city gets no change event of its own, so its listener doesn't compare the new place
  // with the profile.
  for (const [name, value] of Object.entries(values)) fieldOf(form, name).value = value;
  const lat = fieldOf(form, "lat");
  // An empty latitude sends `territory-clear-point` instead of `change`; `input` follows in both
  // cases.
  for (const event of [lat.value ? "change" : "territory-clear-point", "input"])
    lat.dispatchEvent(new Event(event, { bubbles: true }));
}

/** Call it before the form is bound to its draft, because the values that it adds aren't edits of the user. */
export function bindLocationFields(form: HTMLFormElement, { state, notice }: Pick<App, "state" | "notice">): void {
  bindTerritory(fieldOf(form, "city").closest("fieldset") ?? form);

  const picker = form.querySelector<HTMLSelectElement>("[data-area-picker]");
  picker?.addEventListener("change", () => {
    // The empty option has to be caught first, because `Number("")` is 0 and would choose the
    // first territory. The profile is read at the time of the change, not when the form was bound.
    const territory =
      picker.value === "" ? undefined : activeTerritories(state.me?.profile ?? null)[Number(picker.value)];
    if (!territory) return;
    const { country, city, districts, lat, lng } = territory;
    // Half a point is no point: if either coordinate is null, both fields become empty. Only the
    // first district is taken, because the form has a single field for it.
    const point = lat === null || lng === null ? ["", ""] : [String(lat), String(lng)];
    fillPlace(form, { country, city, district: districts[0] ?? "", lat: point[0] ?? "", lng: point[1] ?? "" });
  });

  // the point in the profile belongs to the city in the profile, not to another one
  const city = fieldOf(form, "city");
  // Coordinates are compared as text, as the fields hold them. If the form has 55.79 and 49.12
  // from a territory in Казань, writing "Сочи" clears them, while "казань" keeps them. An empty
  // point matches no territory, since a null coordinate turns into the text "null".
  city.addEventListener("change", () => {
    const [lat, lng] = [fieldOf(form, "lat").value, fieldOf(form, "lng").value];
    const isHere = (own: ProfileTerritory) => lat === String(own.lat) && lng === String(own.lng);
    const taken = activeTerritories(state.me?.profile ?? null).find(isHere);
    if (taken && plainName(territoryCity(taken)) !== plainName(city.value)) fillPlace(form, { lat: "", lng: "" });
  });

  const button = form.querySelector<HTMLButtonElement>("[data-point]");
  button?.addEventListener("click", async () => {
    button.disabled = true;
    // Remembered to notice, after the wait, that the latitude has changed in the meantime.
    const before = fieldOf(form, "lat").value;
    try {
      const { coords } = await currentPosition({
        timeout: 12_000,
        missing: "Геолокация недоступна. Укажите точку вручную.",
        failed: "Местоположение не получено. Можно указать точку вручную.",
      });
      // the user has chosen a point meanwhile
      if (!form.isConnected || fieldOf(form, "lat").value !== before) return;
      // Five decimals are about a metre: 55.791234 becomes "55.79123". The city and district stay
      // as they are, which is why the notice asks for them.
      fillPlace(form, { lat: coords.latitude.toFixed(5), lng: coords.longitude.toFixed(5) });
      notice("Точка определена. Город и район укажите отдельно.");
    } catch (error) {
      if (form.isConnected) notice(messageOf(error));
    } finally {
      // This also runs after the early return above, so the button never stays disabled.
      button.disabled = false;
    }
  });
}
