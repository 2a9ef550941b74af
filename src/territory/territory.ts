import { elementOf, html } from "../kit/html";
import { createTickets } from "../kit/ticket";
import { lazyPointMap } from "./demo-lazy-point-map";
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
 * What helps to say where something is, in every form that asks for it: suggestions, a map, the phone's position. The
 * form's own fields stay the only truth. They go by class (`territory-city`) where a form has several places, else by name.
 */

/** Gives a fieldset or form with a country and a city all that helps to fill it. Once; called again it does nothing. */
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
  const tell = (text: string) => {
    line.textContent = text;
  };
  const map = lazyPointMap(panel.querySelector(".map-area") as HTMLElement, {
    ...readPoint(box),
    radius: Number(radius.value) || defaultRadius,
    onPoint: (lng, lat) => setPoint(lng, lat, false),
    onError: () => tell(mapFailed),
  });
  /** Whoever waits for the phone's position may have chosen another point meanwhile. */
  const choices = createTickets();

  function write(role: "lat" | "lng", value: number): HTMLInputElement {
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
    tell(point ? pointChosen : mapHelp);
  }

  /** Which of the own territories a search has chosen. Not every search offers the place of the phone. */
  function chooseArea(area: string): void {
    const areas = box.querySelector<HTMLSelectElement>('[name="area"]');
    if (!areas) return;
    areas.value = area;
    if (areas.selectedIndex < 0) areas.value = "";
  }

  function setPoint(lng: number, lat: number, isFocused = true, area = ""): void {
    choices.expire();
    chooseArea(area);
    const field = write("lat", lat);
    write("lng", lng);
    showPoint(isFocused);
    if (searchMode && searchMode.get() !== "combined") searchMode.set("radius");
    // a draft hears of it
    field.dispatchEvent(new Event("input", { bubbles: true }));
  }

  function clearPoint(): void {
    choices.expire();
    showPoint(false);
    usePlace.hidden = true;
    searchMode?.set("territory");
    tell("Точка не выбрана. Ограничение по радиусу выключено.");
  }

  function findMe(): void {
    if (!("geolocation" in navigator)) {
      tell("Геолокация недоступна. Выберите место в подсказках.");
      return;
    }
    const choice = choices.take();
    locate.disabled = true;
    navigator.geolocation.getCurrentPosition(
      (position) => {
        locate.disabled = false;
        keepPosition(position);
        const { longitude, latitude } = position.coords;
        if (choice.isCurrent() && box.isConnected) setPoint(longitude, latitude, true, "current");
      },
      () => {
        locate.disabled = false;
        if (choice.isCurrent()) tell("Локация не получена. Можно выбрать рабочую точку из подсказок.");
      },
      { timeout: 12_000, enableHighAccuracy: true, maximumAge: 0 },
    );
  }

  function showPlace(label: string, lng: number, lat: number): void {
    // a community keeps to the name until somebody wants a point
    if (box.closest("form")?.id !== "groupForm") setPoint(lng, lat);
    tell(`На карте: ${label}. Для поиска по километрам выберите рабочую точку.`);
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
    // it may come this time
    if (line.textContent === mapFailed) tell(mapHelp);
    map.open();
    // each place of a profile has this choice
    nearbyChoice.refresh();
  });
  nearer.onclick = () => map.focus();
  locate.onclick = findMe;
  radius.addEventListener("input", () => map.setRadius(Number(radius.value)));
  // a closed map hides the field that keeps the form from being sent
  radius.addEventListener("invalid", () => {
    panel.open = true;
  });
  box.addEventListener("change", ({ target }) => {
    if (target !== fieldOf(box, "lat") && target !== fieldOf(box, "lng")) return;
    const isWritten = fieldOf(box, "lat")?.value && fieldOf(box, "lng")?.value;
    // what is no point of the earth moves nothing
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
  // a profile may have many districts in one city
  const rows = box.querySelector(".district-rows") ?? box;
  const watch = new MutationObserver(() => (box.isConnected ? bindNames() : watch.disconnect()));
  watch.observe(rows, { childList: true });
}

const mapPage = "https://www.openstreetmap.org/export/embed.html";

/** The address of a map that can stand in a page of its own; `span` is how much of the earth it shows, in degrees. */
export function mapUrl(lng = 0, lat = 20, span = 80): string {
  const within = (value: number, most: number) => Math.max(-most, Math.min(most, value));
  const bounds = [within(lng - span, 180), within(lat - span, 85), within(lng + span, 180), within(lat + span, 85)];
  const query = new URLSearchParams({ bbox: bounds.join(","), layer: "mapnik" });
  if (span < 80) query.set("marker", `${lat},${lng}`);
  return `${mapPage}?${query}`;
}
