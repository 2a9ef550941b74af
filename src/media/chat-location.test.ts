/*
 * Checks the location view and the text it adds to a message. The device's answer is held back by
 * a fake geolocation, so each test decides whether a request succeeds, fails or comes too late.
 * The view is mounted into a fresh element, and its buttons are found by their words, so changed
 * wording breaks the lookups.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { geolocationFailure, mountChatLocation } from "./chat-location";
import { locationDraft } from "./map-point";

let root: HTMLElement;
/**
 * Holds the callbacks of the latest request. A second click replaces them, so an answer given
 * afterwards belongs to the second try.
 */
let answer: { give: PositionCallback; refuse: PositionErrorCallback };
const append = vi.fn<(text: string) => void>();
const geolocation = {
  getCurrentPosition: (give: PositionCallback, refuse?: PositionErrorCallback | null) => {
    answer = { give, refuse: refuse ?? (() => undefined) };
  },
};
/** The view hears of a position a moment after the device has given it. */
const settled = () => new Promise((done) => setTimeout(done));
const status = () => root.querySelector("[role=status]")?.textContent;
const button = (words: string) =>
  [...root.querySelectorAll("button")].find(({ textContent }) => textContent === words) as HTMLButtonElement;
const at = (latitude: number) => ({ coords: { latitude, longitude: 37.6176 } }) as GeolocationPosition;
const open = (reply: unknown = {}) => mountChatLocation(root, { api: async () => reply, append, geolocation });

beforeEach(() => {
  root = document.createElement("div");
  document.body.append(root);
  append.mockClear();
});
afterEach(() => root.remove());

// The link has the longitude first, unlike the usual order, with six decimals. The outermost
// values, 90 and -180, are still valid.
test.each([
  [{ lat: 55.7558, lng: 37.6176 }, "pt=37.617600,55.755800&z=16"],
  [{ lat: 90, lng: -180 }, "pt=-180.000000,90.000000&z=16"],
])("the place %o is a link", (point, query) => {
  expect(locationDraft(point)).toMatch(/^Местоположение: https:\/\//);
  expect(locationDraft(point).endsWith(query)).toBe(true);
});

// Just beyond either range, a missing longitude and a number that isn't one.
test.each([{ lat: 90.5, lng: 0 }, { lat: 0, lng: 180.1 }, { lat: 1 }, { lat: Number.NaN, lng: 0 }])(
  "%o is no place",
  (point) => expect(() => locationDraft(point)).toThrow("Выберите корректную точку на карте"),
);

test("the own place is found after a second try, and goes into the message when it is wanted", async () => {
  open();
  const add = button("Прикрепить выбранную точку");
  const here = button("Текущее местоположение");
  expect([add.disabled, button("Делиться местоположением на время").hidden]).toEqual([true, true]);
  here.click();
  expect(here.disabled).toBe(true);
  // A refusal must enable the button again, or there could be no second try.
  answer.refuse({ code: 3 } as GeolocationPositionError);
  await settled();
  expect([status(), here.disabled]).toEqual([geolocationFailure({ code: 3 }), false]);
  here.click();
  answer.give(at(55.7558));
  await settled();
  // Finding the place adds nothing by itself; the text is appended once, at this click.
  add.click();
  expect(append.mock.calls).toEqual([[locationDraft({ lat: 55.7558, lng: 37.6176 })]]);
});

test("a place that is found after the view has closed changes nothing", async () => {
  const close = open();
  button("Текущее местоположение").click();
  // Taken after the click, so it includes whatever the view shows while waiting.
  const before = root.innerHTML;
  close();
  answer.give(at(55));
  await settled();
  expect(root.innerHTML).toBe(before);
});

test("without a key the map says so, and can be tried again", async () => {
  open({ yandex_key: "" });
  const map = button("Выбрать на карте Яндекса");
  map.click();
  // The reply with the empty key arrives asynchronously, so the status has to be awaited.
  await vi.waitFor(() => expect(status()).toBe("Яндекс Карты пока не настроены"));
  expect(map.disabled).toBe(false);
});
