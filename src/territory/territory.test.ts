/*
 * Binds forms in the document with bindTerritory and drives them as a user would, by typing,
 * pressing buttons and submitting. A stub in place of fetch answers from `places` and records
 * geocoder addresses in `asked`; both are reset before each test. The geocoder's answers are
 * remembered by the suggestions module across tests, so a test that counts requests needs a text
 * that no earlier test got an answer for.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { hasEditedForm } from "../kit/edited-forms";
import { elementOf, html, type Markup } from "../kit/html";
import { keepPosition, nearbyPoint, setupNearbyLocation } from "./nearby-location";
import { bindTerritory, mapUrl } from "./territory";

/** The geocoder's answers by text; it fails for any other text. */
let places: Record<string, () => Promise<object[]>> = {};
/**
 * Geocoder requests in the order they were sent. An answer taken from memory adds none.
 */
let asked: URL[] = [];

beforeEach(() => {
  asked = [];
  places = {};
  vi.stubGlobal("fetch", async (address: string) => {
    // Tells the code where the geocoder is. It returns before the recording below, so `asked`
    // counts geocoder requests alone.
    if (address === "/api/integrations")
      return Response.json({ geocoder: "https://places.example", map_tiles: "/{z}" });
    const url = new URL(address);
    asked.push(url);
    // The query lists names from the smallest place up to the country, so the typed text is its
    // first part: "Каз, Россия" looks up "Каз".
    const [text = ""] = (url.searchParams.get("q") ?? "").split(", ");
    const found = places[text];
    // Rejects as fetch does when the network fails, which is a different path from an answer with
    // an error status.
    if (!found) throw new TypeError("Failed to fetch");
    // Awaiting the entry lets a test hold an answer back until it chooses to release it.
    return Response.json({ features: await found() });
  });
});
afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
  // This also disconnects the fields, so a search still waiting in its pause stops before it sends
  // a request into the next test.
  document.body.replaceChildren();
});

/**
 * The coordinates are longitude first, as the geocoder sends them, while the forms are checked as
 * "lat", "lng".
 */
const place = (name: string, country: string, countrycode: string, lng: number, lat: number) => ({
  properties: { name, country, countrycode },
  geometry: { coordinates: [lng, lat] },
});

const names = html`<label>Страна<input name="country"></label><label>Город<input name="city"></label><label>Район<input name="district"></label>`;

/**
 * The form must be in the document, because suggestions for a disconnected field are dropped. The
 * box is the fieldset if there is one, otherwise the form itself.
 */
function open(markup: Markup) {
  const form = elementOf(markup) as HTMLFormElement;
  document.body.append(form);
  const box = form.querySelector("fieldset") ?? form;
  bindTerritory(box);
  // Looked up anew on each call, since binding or choosing a place can add fields. The cast hides
  // null, so `values` throws for a field that doesn't exist yet.
  const field = (name: string) => form.querySelector(`[name="${name}"]`) as HTMLInputElement;
  return {
    form,
    box,
    field,
    values: (...fields: string[]) => fields.map((name) => field(name).value),
    // Setting a value from code fires no event, so the input event is sent by hand.
    type(name: string, text: string) {
      field(name).value = text;
      field(name).dispatchEvent(new Event("input", { bubbles: true }));
    },
    // Geocoder suggestions appear after a pause and a request, so this polls until a button
    // contains the label. The button is then looked up again, in case the list was rebuilt
    // meanwhile.
    async press(label: string) {
      const button = () => [...form.querySelectorAll("button")].find(({ textContent }) => textContent?.includes(label));
      await expect.poll(button).toBeTruthy();
      button()?.click();
    },
  };
}

const story = (more?: Markup) => html`<form id="postForm"><fieldset>${names}${more}</fieldset></form>`;
/**
 * Here the form itself is the box. It brings its own radius of 12, and data-geo-mode sets the way
 * of searching it starts with.
 */
const search = (mode: string) =>
  html`<form id="searchForm" data-geo-mode="${mode}"><input name="country"><input name="city"><input name="district"><select name="area"><option value=""></option><option value="current"></option><option value="0"></option></select><input name="radius" type="number" value="12"></form>`;

test("a chosen place fills the form, in the words of its fields, and a draft hears of all of it", async () => {
  places.Бер = async () => [place("Берлин", "Deutschland", "DE", 13.4, 52.5)];
  const { form, type, press, values } = open(story());
  const heard: string[][] = [];
  type("city", "Бер");
  // Added after the typing, so it hears just what the choice sends. The last event must come when
  // the country, city and point are already filled in, or a draft would save half of them.
  form.addEventListener("input", () => heard.push(values("country", "city", "lat", "lng")));
  await press("Берлин · Deutschland");
  // The country comes from the code DE in the field's own wording, not from the geocoder's
  // "Deutschland".
  expect(heard.at(-1)).toEqual(["Германия", "Берлин", "52.5", "13.4"]);
  expect(form.querySelectorAll(".suggestions button")).toHaveLength(0);
  expect(asked).toHaveLength(1);
  // The empty country is left out of the query, so no stray comma follows the typed text.
  expect(String(asked[0]?.searchParams)).toBe(
    String(new URLSearchParams({ q: "Бер", limit: "7", lang: "default", layer: "city" })),
  );
});

test("a community stays without a point until somebody wants one", async () => {
  places.Каз = async () => [place("Казань", "Россия", "RU", 49.1, 55.8)];
  const { form, type, press, values } = open(
    html`<form id="groupForm"><fieldset>${names}<input type="hidden" name="lat"><input type="hidden" name="lng"></fieldset></form>`,
  );
  // The hidden point fields stay empty after the choice; the panel names the place and a button
  // takes it over.
  type("city", "Каз");
  await press("Казань · Россия");
  expect(values("city", "lat", "lng")).toEqual(["Казань", "", ""]);
  expect(form.textContent).toContain("На карте: Казань · Россия.");
  await press("Использовать выбранное место");
  expect(values("lat", "lng")).toEqual(["55.8", "49.1"]);
});

// Минск replaces a country that contradicts it. "belarus" already means the same country and stays
// as typed, while «Весь мир» and an empty field limit nothing and stay, too.
test.each([
  ["Россия", "Беларусь"],
  ["Польша", "Беларусь"],
  ["belarus", "belarus"],
  ["Весь мир", "Весь мир"],
  ["", ""],
])("Минск by its name alone, with the country «%s», gives «%s» and no point", async (country, expected) => {
  // The form starts with a point, which would belong to the wrong place once the city is chosen by
  // name.
  const { form, field, type, press, values } = open(
    story(html`<input name="lat" value="55"><input name="lng" value="37">`),
  );
  field("country").value = country;
  type("city", "Мин");
  await press("Минск · выбрать без карты");
  expect(values("country", "city", "lat", "lng")).toEqual([expected, "Минск", "", ""]);
  expect(form.textContent).toContain("Точка не выбрана. Ограничение по радиусу выключено.");
  // Longer than the pause of 700 ms before a search, so a search that the choice had failed to
  // cancel would show up in `asked`.
  await new Promise((done) => setTimeout(done, 800));
  expect(asked).toEqual([]);
});

test("only the answer to the last text counts, and a silent geocoder keeps nobody from writing", async () => {
  // Does nothing until the geocoder is asked for "Ка"; then it becomes the function that releases
  // that answer.
  let answer = (_: object[]): void => undefined;
  places.Ка = () => new Promise((resolve) => (answer = resolve));
  places.Каза = async () => [place("Казань", "Россия", "RU", 49.1, 55.8)];
  const { form, type } = open(story());
  const suggestions = () => [...form.querySelectorAll(".suggestions button")].map(({ textContent }) => textContent);
  type("city", "К");
  // Follows "К" within the pause, so "К" is never sent.
  type("city", "Ка");
  await expect.poll(() => asked.length).toBe(1);
  type("city", "Каза");
  // The known city is offered at once, and the geocoder's place is added below it.
  const both = ["Казань · выбрать без карты", "Казань · Россия"];
  await expect.poll(suggestions).toEqual(both);
  // The stub ignores the abort signal, so the outdated answer is released all the same and must
  // not change the list.
  answer([place("Калуга", "Россия", "RU", 36, 54)]);
  await new Promise((done) => setTimeout(done, 50));
  expect(suggestions()).toEqual(both);

  type("city", "Тверь");
  const failure = "Подсказки временно недоступны. Введите город или район вручную.";
  await expect.poll(() => form.textContent).toContain(failure);
  // an answer is remembered, a failure isn't
  places.Тверь = async () => [];
  type("city", "Тверь");
  await expect.poll(() => form.textContent).toContain("Не найдено. Можно сохранить название вручную.");
  type("city", "Каза");
  await expect.poll(suggestions).toEqual(both);
  // "Каза" was typed twice but asked for once, as its answer was remembered. "Тверь" was asked for
  // again after its failure.
  expect(asked.map(({ searchParams }) => searchParams.get("q"))).toEqual(["Ка", "Каза", "Тверь", "Тверь"]);
});

/** Somebody has typed this, and waits for suggestions until `answer` is called. */
async function waitForPlaces(typed: string) {
  let answer = (_: object[]): void => undefined;
  places[typed] = () => new Promise((resolve) => (answer = resolve));
  const { form, field, type } = open(story());
  field("city").focus();
  type("city", typed);
  // The stub records the address and calls the entry in one go, so `answer` is ready as soon as
  // the request is counted.
  await expect.poll(() => asked.length).toBe(1);
  return { form, field, answer: (found: object[]) => answer(found) };
}

test("suggestions that come late move nothing for whoever has gone on to another field", async () => {
  const { form, field, answer } = await waitForPlaces("Дуб");
  field("district").focus();
  // Measured while the list is still waiting, to be compared once the answer is in. Buttons added
  // above this field would push it down.
  const before = field("district").getBoundingClientRect().top;
  answer([place("Дубна", "Россия", "RU", 37.2, 56.7)]);
  await expect.poll(() => form.textContent).toContain("Можно оставить своё название.");
  expect(field("district").getBoundingClientRect().top).toBe(before);
});

test("they come for whoever has gone on to the list itself", async () => {
  const { form, answer } = await waitForPlaces("Тби");
  // The known city is there before the geocoder answers, which gives the focus a button to stand
  // on.
  form.querySelector<HTMLElement>(".suggestions button")?.focus();
  answer([place("Тбилиси", "Грузия", "GE", 44.8, 41.7)]);
  await expect.poll(() => form.querySelectorAll(".suggestions button").length).toBe(2);
  // The new button is appended and the list isn't rebuilt, so the focused one survives.
  expect(document.activeElement?.textContent).toBe("Тбилиси · выбрать без карты");
});

test("in a search the point goes with the way of searching", async () => {
  places.Соч = async () => [place("Сочи", "Россия", "RU", 39.7, 43.6)];
  const { box, field, type, press, values } = open(search("territory"));
  expect(field("radius").disabled).toBe(true);
  field("area").value = "0";
  type("city", "Соч");
  await press("Сочи · Россия");
  // A point is of no use while searching by names, so choosing a place switches to "radius",
  // enables that field and clears the chosen area.
  expect(values("geo_mode", "area", "lat")).toEqual(["radius", "", "43.6"]);
  expect(field("radius").disabled).toBe(false);

  // a chosen territory stays selected while the map moves there
  field("area").value = "0";
  // The same kind of point, but from the event: it fills the coordinates and leaves the area
  // alone.
  box.dispatchEvent(new CustomEvent("territory-point", { detail: { lat: 55.8, lng: 49.1 } }));
  expect(values("area", "lat", "lng")).toEqual(["0", "55.8", "49.1"]);

  // otherwise the search would use the old point
  type("city", "Моск");
  await press("Москва · выбрать без карты");
  // A city chosen by name has no point, so the search falls back to "territory" and the old
  // coordinates are emptied.
  expect(values("geo_mode", "area", "lat")).toEqual(["territory", "", ""]);
  expect(field("radius").disabled).toBe(true);
});

test("where no radius is searched the map shows the chosen territory, too; what is found takes the place of suggestions", async () => {
  const { form, box, type, values } = open(
    html`<form id="searchForm">${names}<select name="area"><option value=""></option><option value="0"></option></select></form>`,
  );
  // This form has neither a radius nor a way of searching, and the event must still set the point.
  box.dispatchEvent(new CustomEvent("territory-point", { detail: { lat: 55.8, lng: 49.1 } }));
  expect(values("lat", "lng")).toEqual(["55.8", "49.1"]);
  expect(form.querySelector(".point-map [role=status]")?.textContent).toContain("Рабочая точка выбрана");

  form.onsubmit = (event) => event.preventDefault();
  type("city", "Мин");
  // requestSubmit fires the submit event, which form.submit() would not. It comes within the
  // pause, so both the offered city and the waiting search have to go.
  form.requestSubmit();
  expect(form.querySelectorAll(".suggestions button")).toHaveLength(0);
  await new Promise((done) => setTimeout(done, 800));
  expect(asked).toEqual([]);
});

test("together with a circle, the names go on counting", async () => {
  places.Соч = async () => [place("Сочи", "Россия", "RU", 39.7, 43.6)];
  const { type, press, values } = open(search("combined"));
  type("city", "Соч");
  await press("Сочи · Россия");
  // "combined" already uses the point, so the mode stays and the radius keeps its 12.
  expect(values("geo_mode", "radius")).toEqual(["combined", "12"]);
});

test("a late position of the phone replaces no newer choice", async () => {
  const answers: PositionCallback[] = [];
  // A timeout of zero runs after the pending promise callbacks, so the effects of a position are
  // visible afterwards.
  const settled = () => new Promise((done) => setTimeout(done));
  // Keeps each callback without calling it, so the test decides when the phone answers.
  vi.spyOn(navigator.geolocation, "getCurrentPosition").mockImplementation((found) => void answers.push(found));
  const position = { coords: { latitude: 1, longitude: 2 } } as GeolocationPosition;
  const { field, press, values, type } = open(search("radius"));
  await press("Определить мою локацию");
  type("city", "Каз");
  await press("Казань · выбрать без карты");
  // Answers the first request after a city has been chosen, so it is outdated and must add no
  // point fields.
  answers[0]?.(position);
  await settled();
  expect(field("lat")).toBeNull();
  await press("Определить мою локацию");
  answers[1]?.(position);
  await settled();
  // Nothing newer was chosen this time, so the position fills the point and the area becomes
  // "current".
  expect(values("lat", "lng", "area")).toEqual(["1", "2", "current"]);
});

test("whether the app may know where one is is chosen beside the form, and holds at once", async () => {
  const located = vi.spyOn(navigator.geolocation, "getCurrentPosition").mockImplementation(() => undefined);
  setupNearbyLocation(() => "anna");
  const { form } = open(story());
  const heard = vi.fn();
  form.addEventListener("input", heard);
  const choice = form.querySelector('[aria-label="Локация для предложений рядом"]') as HTMLSelectElement;
  const choose = (mode: string) => {
    choice.value = mode;
    // A browser sends both events for a select, and both bubble. The form would take them for an
    // edit if they got through.
    for (const event of ["input", "change"]) choice.dispatchEvent(new Event(event, { bubbles: true }));
  };
  expect([choice.value, located.mock.calls.length]).toEqual(["off", 0]);
  choose("once");
  // The mocked request gives no answer, so the position is handed over directly.
  keepPosition({ coords: { latitude: 1, longitude: 2, accuracy: 3 }, timestamp: Date.now() } as GeolocationPosition);
  expect([located.mock.calls.length, nearbyPoint()]).toEqual([1, { lat: 1, lng: 2 }]);
  expect(hasEditedForm(document)).toBe(false);
  choose("off");
  // Switching off must forget the position at once, not at the next request.
  expect(nearbyPoint()).toBeNull();
  expect(heard).not.toHaveBeenCalled();
});

test("a form without a radius has one for the circle alone, and nothing is bound twice", () => {
  const { form, box } = open(story());
  // `open` has bound this box already; the second call must leave it with one panel.
  bindTerritory(box);
  expect(form.querySelectorAll(".point-map")).toHaveLength(1);
  // FormData takes named fields, so the added radius and the other controls of the panel must have
  // no name here.
  expect([...new FormData(form).keys()]).toEqual(["country", "city", "district"]);
});

// With a point, the box reaches the third argument to each side: 37 ± 1 and 55 ± 1 give
// 36,54,38,56. The box puts longitude first, the marker latitude first.
test.each([
  [mapUrl(), { bbox: "-80,-60,80,85", layer: "mapnik" }],
  [mapUrl(37, 55, 1), { bbox: "36,54,38,56", layer: "mapnik", marker: "55,37" }],
])("%s", (address, query) => {
  expect(Object.fromEntries(new URL(address).searchParams)).toEqual(query);
});
