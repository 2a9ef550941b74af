import { withDeadline } from "../kit/deadline";
import { reportFault } from "../kit/faults";
import { elementOf, html } from "../kit/html";
import { RecentMap } from "../kit/recent-map";
import { isRecord, textOf } from "../kit/records";
import { createTickets, type Ticket } from "../kit/ticket";
import { cityPrefixes, countryOfCity } from "./known-cities";
import { countryCode, countryName, limitingCountry } from "./location-countries";
import { placeServices } from "./place-services";
import { rankTerritoryFeatures, type TerritoryFeature } from "./territory-suggestion-policy";

const mostAnswers = 100;
const longestWait = 8000;

/** Answers of the geocoder by address, so that each request is sent only once while the page is open. */
const answers = new RecentMap<unknown[]>(mostAnswers);

const layers = { city: ["city"], district: ["district", "locality", "county"] };

const late = () => new Error("the geocoder is silent");

/** Returns the places that the geocoder finds. `names` go from the smallest place to its country. */
async function findPlaces(names: readonly string[], kind: keyof typeof layers, stop: AbortSignal): Promise<unknown[]> {
  return withDeadline(
    longestWait,
    async (deadline) => {
      const { geocoder } = await placeServices();
      const query = new URLSearchParams({ q: names.filter(Boolean).join(", "), limit: "7", lang: "default" });
      for (const layer of layers[kind]) query.append("layer", layer);
      const address = `${geocoder}/api/?${query}`;
      const known = answers.get(address);
      if (known) return known;
      const response = await fetch(address, { credentials: "omit", signal: AbortSignal.any([stop, deadline]) });
      if (!response.ok) throw new Error(`the geocoder answered ${response.status}`);
      const reply: unknown = await response.json();
      const features = isRecord(reply) && Array.isArray(reply.features) ? reply.features : [];
      answers.set(address, features);
      return features;
    },
    late,
  );
}

/** The suggestions below a field for a city or district. Users may always keep what they have typed. */
export interface SuggestionsOptions {
  kind: "city" | "district";
  country: HTMLInputElement;
  city: HTMLInputElement;
  /** Called for a city that was chosen by name, which has no point. */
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
  // otherwise the browser's own list would cover this one
  field.removeAttribute("list");
  // a status line of its own, because a search hides the hints together with the map
  const status = elementOf(html`<p class="tag" role="status"></p>`);
  const list = elementOf(
    html`<div class="suggestions" role="group" aria-label="${kind === "city" ? "Подсказки городов" : "Подсказки районов"}"></div>`,
  );
  (field.closest("label") ?? field).after(status, list);
  // keeps the focus in the field: losing it could move the list away before the button is released
  list.onmousedown = (event) => event.preventDefault();

  const searches = createTickets();
  let pause: ReturnType<typeof setTimeout> | undefined;
  let request: AbortController | undefined;
  /** The event that a choice sends itself, which must not start a new search. */
  let ownEvent: Event | undefined;

  /** Ends the search before. */
  function endSearch(): Ticket {
    clearTimeout(pause);
    request?.abort();
    list.replaceChildren();
    return searches.take();
  }

  const showStatus = (text: string) => {
    status.textContent = text;
  };

  function offer(label: string, choose: () => void): void {
    const button = elementOf(html`<button type="button">${label}</button>`);
    button.onclick = ({ detail }) => {
      endSearch();
      choose();
      // notifies the form's draft, and listeners that wait for "change"
      ownEvent = new Event("input", { bubbles: true });
      field.dispatchEvent(ownEvent);
      field.dispatchEvent(new Event("change", { bubbles: true }));
      // chosen with the keyboard: the button has disappeared, so the focus returns to the field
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
    showStatus(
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
    showStatus(labelOf(place));
    onPlace(labelOf(place), ...geometry.coordinates);
  }

  async function search(text: string, ticket: Ticket): Promise<void> {
    // a draft or a territory may have replaced the typed text
    const isCurrent = () => ticket.isCurrent() && field.isConnected && field.value.trim() === text;
    if (!isCurrent()) return;
    const tell = (line: string, places: readonly TerritoryFeature[] = []) => {
      if (!isCurrent()) return;
      const { activeElement } = document;
      const isHere = activeElement === field || list.contains(activeElement);
      // suggestions would move what somebody presses who has gone on to another field or button
      if (!isHere && activeElement?.matches("a, button, input, select, summary, textarea"))
        return showStatus("Можно оставить своё название.");
      showStatus(line);
      for (const place of places) offer(labelOf(place), () => choosePlace(place));
    };
    request = new AbortController();
    const around = kind === "district" ? [city.value.trim()] : [];
    try {
      const found = await findPlaces([text, ...around, limitingCountry(country.value)], kind, request.signal);
      const places = rankTerritoryFeatures(found, text, { country: country.value, city: city.value, type: kind });
      tell(
        places.length > 0
          ? "Выберите место из списка или оставьте своё название."
          : "Не найдено. Можно сохранить название вручную.",
        places,
      );
    } catch (error) {
      reportFault(error);
      tell("Подсказки временно недоступны. Введите город или район вручную.");
    }
  }

  // the results of a submitted search appear here, so the suggestions have to go
  field.form?.addEventListener("submit", () => {
    endSearch();
    showStatus("");
  });
  field.addEventListener("input", (event) => {
    if (event === ownEvent) return;
    const ticket = endSearch();
    const text = field.value.trim();
    if (!text) return showStatus("Можно оставить пустым или ввести вручную.");
    if (kind === "city")
      for (const name of cityPrefixes(text)) offer(`${name} · выбрать без карты`, () => chooseCity(name));
    showStatus("Ищу место…");
    pause = setTimeout(search, pauseMs, text, ticket);
  });
}
