import { currentPosition } from "../kit/device-position";
import { elementOf, html } from "../kit/html";
import { messageOf } from "../kit/records";
import { createTickets } from "../kit/ticket";
import { lazyPointMap } from "./demo-lazy-point-map";
import { bindDistricts } from "./districts";
import { placeNearbyChoice } from "./nearby-choice";
import { keepPosition } from "./nearby-location";
import { defaultRadius } from "./profile-territories";
import {
  fieldOf,
  mapFailed,
  mapHelp,
  mapPanel,
  placeRadius,
  placeSearchMode,
  pointChosen,
  readPoint,
  selectorOf,
} from "./territory-fields";
import { attachSuggestions } from "./territory-suggestions";

/**
 * Helps to fill in a place, in every form that has one: with suggestions, a map and the position of the device. The
 * form's own fields hold the values. They are found by class (`territory-city`) in forms with several places, else
 * by name.
 */

/** Adds the suggestions and the map to a fieldset or form with a country and a city. Further calls do nothing. */
export function bindTerritory(box: HTMLElement): void {
  if (box.dataset.mapBound) return;
  box.dataset.mapBound = "1";
  const [country, city] = [fieldOf(box, "country"), fieldOf(box, "city")];
  if (!country || !city) return;

  const isSearch = box.id === "searchForm" && box.querySelector('[name="radius"]') !== null;
  const panel = elementOf(mapPanel()) as HTMLDetailsElement;
  box.append(panel);
  const radius = placeRadius(box, panel);
  const searchMode = isSearch ? placeSearchMode(box, panel, radius) : null;
  const nearbyChoice = placeNearbyChoice(box);
  const line = panel.querySelector('[role="status"]') as HTMLElement;
  const [nearer, usePlace, locate] = panel.querySelectorAll("button") as unknown as [
    HTMLButtonElement,
    HTMLButtonElement,
    HTMLButtonElement,
  ];
  const showStatus = (text: string) => {
    line.textContent = text;
  };
  const map = lazyPointMap(panel.querySelector(".map-area") as HTMLElement, {
    ...readPoint(box),
    radius: Number(radius.value) || defaultRadius,
    onPoint: (lng, lat) => setPoint(lng, lat, false),
    onError: () => showStatus(mapFailed),
  });
  /** Expires when the user chooses another point while the position is being read. */
  const choices = createTickets();

  function writeCoordinate(role: "lat" | "lng", value: number): HTMLInputElement {
    let field = fieldOf(box, role);
    if (!field) {
      field = elementOf(html`<input type="hidden" name="${role}">`) as HTMLInputElement;
      box.append(field);
    }
    field.value = String(value);
    return field;
  }

  function showPoint(isFocused: boolean): void {
    const point = readPoint(box);
    box.classList.toggle("has-point", point !== null);
    if (point) map.setPoint(point.lng, point.lat, isFocused);
    else map.clearPoint();
    showStatus(point ? pointChosen : mapHelp);
  }

  /** Selects an area in a search form. Not every search offers the position of the device. */
  function chooseArea(area: string): void {
    const areas = box.querySelector<HTMLSelectElement>('[name="area"]');
    if (!areas) return;
    areas.value = area;
    if (areas.selectedIndex < 0) areas.value = "";
  }

  function setPoint(lng: number, lat: number, isFocused = true, area = ""): void {
    choices.expire();
    chooseArea(area);
    const field = writeCoordinate("lat", lat);
    writeCoordinate("lng", lng);
    showPoint(isFocused);
    if (searchMode && searchMode.get() !== "combined") searchMode.set("radius");
    // notifies the form's draft
    field.dispatchEvent(new Event("input", { bubbles: true }));
  }

  function clearPoint(): void {
    choices.expire();
    showPoint(false);
    usePlace.hidden = true;
    searchMode?.set("territory");
    showStatus("Точка не выбрана. Ограничение по радиусу выключено.");
  }

  async function findMe(): Promise<void> {
    const choice = choices.take();
    locate.disabled = true;
    try {
      const position = await currentPosition({
        timeout: 12_000,
        enableHighAccuracy: true,
        maximumAge: 0,
        missing: "Геолокация недоступна. Выберите место в подсказках.",
        failed: "Локация не получена. Можно выбрать рабочую точку из подсказок.",
      });
      keepPosition(position);
      const { longitude, latitude } = position.coords;
      if (choice.isCurrent() && box.isConnected) setPoint(longitude, latitude, true, "current");
    } catch (error) {
      if (choice.isCurrent()) showStatus(messageOf(error));
    } finally {
      locate.disabled = false;
    }
  }

  function showPlace(label: string, lng: number, lat: number): void {
    // a community is found by its name, so it gets a point only on request
    if (box.closest("form")?.id !== "groupForm") setPoint(lng, lat);
    showStatus(`На карте: ${label}. Для поиска по километрам выберите рабочую точку.`);
    usePlace.hidden = false;
    usePlace.onclick = () => setPoint(lng, lat);
  }

  function chooseCity(): void {
    for (const role of ["lat", "lng"] as const) {
      const field = fieldOf(box, role);
      if (field) field.value = "";
    }
    chooseArea("");
    box.dispatchEvent(new Event("territory-clear-point"));
  }

  function bindNames(): void {
    const common = { country: country as HTMLInputElement, city: city as HTMLInputElement };
    const events = { onCity: chooseCity, onPlace: showPlace };
    attachSuggestions(common.city, { kind: "city", ...common, ...events });
    for (const field of box.querySelectorAll<HTMLInputElement>(selectorOf("district")))
      attachSuggestions(field, { kind: "district", ...common, ...events });
  }

  box.classList.toggle("has-point", readPoint(box) !== null);
  panel.addEventListener("toggle", () => {
    if (!panel.open) return;
    // opening the map again makes a new attempt; a line that was heard may end with a sign that can't be seen
    if (line.textContent.startsWith(mapFailed)) showStatus(mapHelp);
    map.open();
    // a profile with several places shows this choice several times
    nearbyChoice.refresh();
  });
  nearer.onclick = () => map.focus();
  locate.onclick = findMe;
  radius.addEventListener("input", () => map.setRadius(Number(radius.value)));
  box.addEventListener("change", ({ target }) => {
    if (target !== fieldOf(box, "lat") && target !== fieldOf(box, "lng")) return;
    const isWritten = fieldOf(box, "lat")?.value && fieldOf(box, "lng")?.value;
    // incomplete or invalid coordinates don't move the map
    if (!isWritten || readPoint(box)) showPoint(true);
  });
  box.addEventListener("territory-restored", () => {
    showPoint(false);
    map.setRadius(Number(radius.value));
  });
  box.addEventListener("territory-clear-point", clearPoint);
  box.addEventListener("territory-point", ({ detail: { lat, lng } }) => {
    setPoint(lng, lat, true, box.querySelector<HTMLSelectElement>('[name="area"]')?.value);
  });

  bindNames();
  bindDistricts(box);
  // a profile can have several districts in one city
  const rows = box.querySelector(".district-rows") ?? box;
  const watch = new MutationObserver(() => (box.isConnected ? bindNames() : watch.disconnect()));
  watch.observe(rows, { childList: true });
}

const mapPage = "https://www.openstreetmap.org/export/embed.html";

/** The address of an embeddable map. `span` says how much of the earth it shows, in degrees. */
export function mapUrl(lng = 0, lat = 20, span = 80): string {
  const within = (value: number, most: number) => Math.max(-most, Math.min(most, value));
  const bounds = [within(lng - span, 180), within(lat - span, 85), within(lng + span, 180), within(lat + span, 85)];
  const query = new URLSearchParams({ bbox: bounds.join(","), layer: "mapnik" });
  if (span < 80) query.set("marker", `${lat},${lng}`);
  return `${mapPage}?${query}`;
}
