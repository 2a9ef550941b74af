import type { App, OwnProfile } from "../app/app";
import { html, type Markup } from "../kit/html";
import type { Lifetime } from "../kit/lifetime";
import { messageOf } from "../kit/records";
import { activeTerritories, defaultRadius, type ProfileTerritory, territoryCity } from "./profile-territories";
import { type SearchFilter, savePreference } from "./search-preferences";
import { hasRadius, pointOfArea, searchPoint } from "./search-query";
import { bindTerritory } from "./territory";

/** The form above a list with search words, a place and a radius. */

export interface FilterFormOptions {
  /** The route of the list. */
  scope: string;
  filter: SearchFilter;
  profile: OwnProfile | null;
  /** Further fields beside the words and the place. */
  choices?: Markup | undefined;
}

const placeNames = ["country", "city", "district", "area", "lat", "lng"] as const;

/** Whether the list is limited by an area or radius; then the button that resets the territory is visible, too. */
const isPlaced = ({ area, radius }: SearchFilter) => Boolean(area || radius);

const nameOf = ({ districts, ...territory }: ProfileTerritory): string =>
  [[territory.country, territoryCity(territory)].filter(Boolean).join(" · ") || "Весь мир", districts.join(", ")]
    .filter(Boolean)
    .join(" · ");

function areas({ scope, filter, profile }: FilterFormOptions): Markup | false {
  const territories = activeTerritories(profile);
  // the position of the device has no name, so only searches with a radius can use it
  const here = hasRadius(scope) ? [["current", "Моя текущая локация"] as const] : [];
  const own = territories.map((territory, index) => [String(index), nameOf(territory)] as const);
  // a stored position may be too old to count as the current one
  const chosen = filter.area === "current" && !pointOfArea("current", profile) ? "" : filter.area;
  return (
    territories.length > 0 &&
    html`<select name="area" aria-label="От какой территории искать" autocomplete="off"><option value="">Выбранная точка / основная рабочая</option>${[
      ...here,
      ...own,
    ].map(
      ([value, name]) => html`<option value="${value}"${value === chosen && html` selected`}>${name}</option>`,
    )}</select>`
  );
}

export function filterForm(options: FilterFormOptions): Markup {
  const { scope, filter, profile, choices } = options;
  const mode = filter.geo_mode || (filter.radius ? "radius" : "territory");
  const point = searchPoint(filter, profile);
  const field = (name: string, label: string, placeholder: string) =>
    html`<input name="${name}" maxlength="100" enterkeyhint="search" autocomplete="off" value="${filter[name]}" aria-label="${label}" placeholder="${placeholder}">`;
  return html`<div class="place-search"><form id="searchForm" role="search" data-geo-mode="${mode}"${isPlaced(filter) && html` data-placed`}>
    ${field("q", "Что ищем", "Что ищем? Имя, @ник или предложение")}
    ${field("country", "Страна поиска", "Весь мир / страна")}
    ${field("city", "Город поиска", "Город / везде")}
    ${field("district", "Район поиска", "Район / любой")}
    ${choices}
    ${areas(options)}
    <button type="submit">Найти</button>
    <button id="worldSearch" type="button">Весь мир · сбросить территорию</button>
    <p class="hint">Настройки сохраняются отдельно для этой вкладки и вашего аккаунта. Без территории — весь мир. Страна без города — вся страна. Радиус считается от точки. Чтобы искать там, где вы сейчас, выберите «Моя текущая локация» и разрешите её определение.</p>
    <input type="hidden" name="lat" value="${point?.lat}"><input type="hidden" name="lng" value="${point?.lng}">
    ${
      hasRadius(scope) &&
      html`<label>Радиус поиска, км<input name="radius" type="number" min="1" max="40000" step="1" autocomplete="off" value="${filter.radius || defaultRadius}"${mode === "territory" && html` disabled`}></label>`
    }</form></div>`;
}

/** Makes the current values the default ones, so that only later changes count as unsent. Returns them. */
function settle(form: HTMLFormElement): SearchFilter {
  for (const field of form.elements) {
    if (field instanceof HTMLInputElement) field.defaultValue = field.value;
    if (field instanceof HTMLSelectElement)
      for (const option of field.options) option.defaultSelected = option.selected;
  }
  return Object.fromEntries([...new FormData(form)].map(([name, value]) => [name, String(value).trim()]));
}

/**
 * Leaves the point out of the stored filter unless the list is searched by it. A point that belongs to a territory
 * is left out as well, because the profile may change it.
 */
function withoutPoint({ lat, lng, ...filter }: SearchFilter, scope: string, profile: OwnProfile | null): SearchFilter {
  const own = filter.area === "current" ? null : pointOfArea(filter.area ?? "", profile);
  const isOwn = own && Number(lat) === own.lat && Number(lng) === own.lng;
  return lat && lng && hasRadius(scope) && !isOwn ? { ...filter, lat, lng } : filter;
}

export interface BindSearchOptions {
  app: Pick<App, "state" | "notice">;
  scope: string;
  owner: string;
  life: Lifetime;
  /**
   * Shows the results. If it fails, the error is shown and the form stays open; if it returns false, the form stays
   * open, too.
   */
  redraw: (filter: SearchFilter) => Promise<unknown>;
  /** Says how much was found, once that is on the screen. */
  sayResult?: () => void;
}

export function bindSearch(
  form: HTMLFormElement,
  { app, scope, owner, life, redraw, sayResult }: BindSearchOptions,
): void {
  const fieldOf = (name: string) => form.elements.namedItem(name) as HTMLInputElement | HTMLSelectElement | null;
  const writeField = (name: string, value: unknown = "") => {
    const field = fieldOf(name);
    if (field) field.value = String(value ?? "");
  };
  const profile = () => app.state.me?.profile ?? null;

  /** Updates the point of the chosen area, which may have moved since, so that the map shows what is sent. */
  function updatePoint(): void {
    const point = area?.value ? pointOfArea(area.value, profile()) : null;
    if (!point || (fieldOf("lat")?.value === String(point.lat) && fieldOf("lng")?.value === String(point.lng))) return;
    writeField("lat", point.lat);
    writeField("lng", point.lng);
    fieldOf("lat")?.dispatchEvent(new Event("change", { bubbles: true }));
  }

  async function search(): Promise<void> {
    updatePoint();
    const filter = withoutPoint(settle(form), scope, profile());
    savePreference(owner, scope, filter);
    form.toggleAttribute("data-placed", isPlaced(filter));
    try {
      const isShown = await redraw(filter);
      // closes the map to show the results
      if (panel && isShown !== false) panel.open = false;
      if (!life.ended && isShown !== false) sayResult?.();
    } catch (error) {
      if (!life.ended) app.notice(messageOf(error));
    }
  }

  const area = fieldOf("area");
  area?.addEventListener("change", () => {
    const point = pointOfArea(area.value, profile());
    writeField("lat", point?.lat);
    writeField("lng", point?.lng);
    if (point) form.dispatchEvent(new CustomEvent("territory-point", { detail: point }));
    else form.dispatchEvent(new Event("territory-clear-point"));
    const mode = fieldOf("geo_mode");
    if (point || area.value !== "current" || !mode) return;
    // with a radius, the search says that the position of the device is missing
    mode.value = "radius";
    mode.dispatchEvent(new Event("change", { bubbles: true }));
  });

  (form.querySelector("#worldSearch") as HTMLButtonElement).onclick = () => {
    for (const name of placeNames) writeField(name);
    writeField("radius", defaultRadius);
    form.dispatchEvent(new Event("territory-clear-point"));
    form.requestSubmit();
  };

  form.onsubmit = (event) => {
    event.preventDefault();
    void search();
  };
  bindTerritory(form);
  const panel = form.querySelector<HTMLDetailsElement>(".point-map");
}
