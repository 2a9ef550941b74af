import { reportFault } from "../kit/faults";
import { elementOf, html } from "../kit/html";
import { textOf } from "../kit/records";
import { createTickets, type Ticket } from "../kit/ticket";
import { cityPrefixes, countryOfCity } from "./known-cities";
import { countryCode, countryName, limitingCountry } from "./location-countries";
import { findPlaces } from "./place-search";
import { rankTerritoryFeatures, type TerritoryFeature } from "./territory-suggestion-policy";

/** The list of places that opens below a field for a city or a district. What is typed may always stay as it is. */
export interface SuggestionsOptions {
  kind: "city" | "district";
  country: HTMLInputElement;
  city: HTMLInputElement;
  /** A city that was chosen by its name alone: there is no point to it. */
  onCity: () => void;
  onPlace: (label: string, lng: number, lat: number) => void;
}

const pauseMs = 700;

function labelOf({ properties }: TerritoryFeature): string {
  const { name, city, county, state, country } = properties;
  return [...new Set([name, city, county, state, country].map(textOf).filter(Boolean))].join(" · ");
}

const attached = new WeakSet<HTMLInputElement>();

export function attachSuggestions(field: HTMLInputElement, options: SuggestionsOptions): void {
  if (attached.has(field)) return;
  attached.add(field);
  const { kind, country, city, onCity, onPlace } = options;
  // the browser would lay a list of its own over this one
  field.removeAttribute("list");
  // a search hides its hints with the map; this line belongs to the field
  const status = elementOf(html`<p class="tag" role="status"></p>`);
  const list = elementOf(
    html`<div class="suggestions" role="group" aria-label="${kind === "city" ? "Подсказки городов" : "Подсказки районов"}"></div>`,
  );
  (field.closest("label") ?? field).after(status, list);
  // the field would be left between press and release: what moves then takes the button away from under the finger
  list.onmousedown = (event) => event.preventDefault();

  const searches = createTickets();
  let pause: ReturnType<typeof setTimeout> | undefined;
  let request: AbortController | undefined;
  /** What the choice itself reports is no typing. */
  let ownEvent: Event | undefined;

  /** Whatever was asked before is over. */
  function begin(): Ticket {
    clearTimeout(pause);
    request?.abort();
    list.replaceChildren();
    return searches.take();
  }

  const tell = (text: string) => {
    status.textContent = text;
  };

  function offer(label: string, choose: () => void): void {
    const button = elementOf(html`<button type="button">${label}</button>`);
    button.onclick = ({ detail }) => {
      begin();
      choose();
      // a draft hears of it, and whoever waits for a finished change
      ownEvent = new Event("input", { bubbles: true });
      field.dispatchEvent(ownEvent);
      field.dispatchEvent(new Event("change", { bubbles: true }));
      // pressed with a key: the button is gone, and the way through the form goes on from here
      if (detail === 0) field.focus();
      else field.blur();
    };
    list.append(button);
  }

  function chooseCity(name: string): void {
    field.value = name;
    const code = countryOfCity(name);
    if (limitingCountry(country.value) && countryCode(country.value) !== code) country.value = countryName(code);
    onCity();
    tell(
      `${[name, limitingCountry(country.value)].filter(Boolean).join(" · ")} — город выбран; карта и координаты необязательны.`,
    );
  }

  function choosePlace(place: TerritoryFeature): void {
    const { properties, geometry } = place;
    field.value = textOf(properties.name);
    const itsCountry = countryName(
      textOf(properties.countrycode) || countryCode(properties.country),
      textOf(properties.country),
    );
    if (kind === "city" && itsCountry) country.value = itsCountry;
    tell(labelOf(place));
    onPlace(labelOf(place), ...geometry.coordinates);
  }

  async function search(text: string, ticket: Ticket): Promise<void> {
    // a draft or an own territory may have taken the place of what was typed
    const isCurrent = () => ticket.isCurrent() && field.isConnected && field.value.trim() === text;
    if (!isCurrent()) return;
    request = new AbortController();
    const around = kind === "district" ? [city.value.trim()] : [];
    try {
      const found = await findPlaces([text, ...around, limitingCountry(country.value)], kind, request.signal);
      if (!isCurrent()) return;
      const places = rankTerritoryFeatures(found, text, { country: country.value, city: city.value, type: kind });
      tell(
        places.length > 0
          ? "Выберите место из списка или оставьте своё название."
          : "Не найдено. Можно сохранить название вручную.",
      );
      for (const place of places) offer(labelOf(place), () => choosePlace(place));
    } catch (error) {
      reportFault(error);
      if (isCurrent()) tell("Подсказки временно недоступны. Введите город или район вручную.");
    }
  }

  // whoever sends the form has what he wants: a search shows its findings here
  field.form?.addEventListener("submit", () => {
    begin();
    tell("");
  });
  field.addEventListener("input", (event) => {
    if (event === ownEvent) return;
    const ticket = begin();
    const text = field.value.trim();
    if (!text) return tell("Можно оставить пустым или ввести вручную.");
    if (kind === "city")
      for (const name of cityPrefixes(text)) offer(`${name} · выбрать без карты`, () => chooseCity(name));
    tell("Ищу место…");
    pause = setTimeout(search, pauseMs, text, ticket);
  });
}
