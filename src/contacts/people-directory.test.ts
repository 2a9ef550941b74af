/*
 * Runs the directory screens in a real page against a scripted API and checks what is asked and
 * what is drawn. Each test starts with empty local storage, a fresh `main` and a fresh lifetime.
 * `open` builds new state and hands back the draw function of one route; requests are noted in
 * `asked` and answered by `answer`, which a test may replace at any moment. The tests on scrolling
 * measure positions, so they need an environment with real layout.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Api, ApiCallOptions } from "../app/app";
import { testApp, testState } from "../app/app-testing";
import { createLifetime, type Lifetime } from "../kit/lifetime";
import { openSection } from "./people-directory";

const person = (number: number) => ({ id: `p${number}`, name: `Человек ${number}`, city: "Казань" });
/**
 * The ids run from p0 to p999; a test below drops p999, the very last one.
 */
const many = Array.from({ length: 1000 }, (_, index) => person(index));

let asked: string[];
let answer: (path: string, options?: ApiCallOptions) => Promise<unknown>;
let main: HTMLElement;
let life: Lifetime;

/**
 * Each call makes new state for the same user, so a second call stands for a new start: only
 * `main`, the lifetime and what lies in local storage carry over.
 */
function open(route: "people" | "couriers" | "beauty" = "people") {
  const state = testState("anna", { route });
  const api: Api = (path, _body, _owner, options) => {
    asked.push(decodeURIComponent(path));
    // `answer` is looked up at each request, so replacing it also affects screens that are already
    // open.
    return answer(path, options);
  };
  return { state, draw: openSection(testApp({ state, main, api })).screens[route] };
}

const cards = () => [...main.querySelectorAll<HTMLElement>(".person")];
const names = () => cards().map((card) => card.querySelector("h3")?.textContent);
/**
 * The point is about halfway down the 600px high `main`; the result is empty while no card has
 * been drawn there.
 */
const middle = () => document.elementFromPoint(40, 300)?.closest<HTMLElement>(".person");
const field = (name: string) => main.querySelector(`[name="${name}"]`) as HTMLInputElement;
const search = () => main.querySelector("form")?.requestSubmit();

beforeEach(() => {
  localStorage.clear();
  asked = [];
  answer = async () => many;
  life = createLifetime();
  main = document.createElement("main");
  // With a fixed height and its own overflow, `main` itself scrolls, so `scrollTop` and
  // `scrollHeight` mean the list.
  main.style.cssText = "height:600px;overflow:auto";
  document.body.replaceChildren(main);
});
afterEach(() => life.end());

test.each([
  ["people", "people", "people?q=Олег&role=Мастер"],
  ["couriers", "people?role=Курьер", "people?q=Олег&courier=Авто&role=Курьер"],
  ["beauty", "people?role=Мастер", "people?q=Олег&role=Мастер"],
] as const)("%s: the search is sent, and is there again after a new start", async (route, first, second) => {
  // The first draw sends only what the route always adds, such as role=Курьер. The search sends
  // the second path, and the new start must send that same path again, which makes three requests.
  await open(route).draw(life);
  field("q").value = " Олег ";
  if (route === "people") field("role").value = "Мастер";
  if (route === "couriers") field("courier").value = "Авто";
  search();
  await open(route).draw(life);
  expect(asked).toEqual([first, second, second]);
  expect(field("q").value).toBe("Олег");
});

test("a search that can't be answered locks nobody out: its form is there, and a new one takes its place", async () => {
  // A radius without a point on the map can't become a request, so an alert is shown and nothing
  // is asked.
  localStorage.setItem("quilba-live-search-anna", JSON.stringify({ people: { geo_mode: "radius", radius: "5" } }));
  await open().draw(life);
  expect(main.querySelector("[role=alert]")?.textContent).toContain("Выберите точку на карте");
  expect(asked).toEqual([]);
  main.querySelector<HTMLElement>("#worldSearch")?.click();
  await vi.waitFor(() => expect(names()).toContain("Человек 1"));
  expect([asked, main.querySelector("[role=alert]")]).toEqual([["people"], null]);

  // From here on the server fails: the second request goes out, and the people already drawn must
  // stay.
  answer = async () => Promise.reject(new Error("Нет связи."));
  search();
  await vi.waitFor(() => expect(asked).toHaveLength(2));
  expect(names()).toContain("Человек 1");
});

test("on a slow line the device's copy stands there until the server's answer takes its place", async () => {
  let arrive = (_: unknown) => {};
  // The first request is answered from the copy and says so through `onCopy`; the one marked
  // `serverFirst` stays open until `arrive` is called.
  answer = async (_path, options) => {
    if (options?.serverFirst) return new Promise((resolve) => (arrive = resolve));
    options?.onCopy?.();
    return [person(1)];
  };
  await open().draw(life);
  expect(names()).toEqual(["Человек 1"]);
  arrive([person(2)]);
  await vi.waitFor(() => expect(names()).toEqual(["Человек 2"]));
  expect(asked).toEqual(["people", "people"]);
});

test("only the newest search draws", async () => {
  await open().draw(life);
  const replies: ((people: unknown) => void)[] = [];
  // Set after the first draw, so `replies` holds just the two searches, in the order they were
  // sent.
  answer = () => new Promise((resolve) => replies.push(resolve));
  search();
  search();
  replies[1]?.([person(2)]);
  await vi.waitFor(() => expect(names()).toEqual(["Человек 2"]));
  replies[0]?.([person(1)]);
  // A timer fires after the pending promise callbacks, so the late answer has had its chance to
  // draw before the names are checked.
  await new Promise((done) => setTimeout(done));
  expect(names()).toEqual(["Человек 2"]);
});

test("a search counts while the screen is just being drawn anew", async () => {
  const { draw } = open();
  await draw(life);
  life.end();
  life = createLifetime();
  const replies: ((people: unknown) => void)[] = [];
  answer = () => new Promise((resolve) => replies.push(resolve));
  // Not awaited: this request is `replies[0]`, and the search sent meanwhile is `replies[1]`.
  // `main` wasn't emptied, so there is a form to fill in at once.
  const drawing = draw(life);
  field("q").value = "Олег";
  search();
  replies[1]?.([person(2)]);
  await vi.waitFor(() => expect(names()).toEqual(["Человек 2"]));
  // The older answer arrives last, with 1000 people, and must not push out the one person found.
  replies[0]?.(many);
  await drawing;
  expect(names()).toEqual(["Человек 2"]);
});

test("of a long list only what is near the view is in the page, and news keep the place", async () => {
  const { draw } = open();
  await draw(life);
  expect(cards().length).toBeLessThan(100);
  const whole = main.scrollHeight;
  main.scrollTop = whole / 2;
  // After a jump the middle may be blank until the cards for that place are drawn.
  await vi.waitFor(() => expect(middle()).toBeTruthy());
  await vi.waitFor(() => expect(cards().length).toBeLessThan(150));
  const shown = middle();
  const place = main.scrollTop;

  // The person who goes is far below the view, so the list changes while nothing visible does.
  answer = async () => many.filter(({ id }) => id !== "p999");
  await draw(life);
  // `toBe` compares the elements themselves: the card must stay the same node, not be drawn again
  // with equal text.
  expect(middle()).toBe(shown);
  expect(main.scrollTop).toBe(place);
});

test("whoever comes back to the list finds his place, whatever the line does", async () => {
  const { state, draw } = open();
  await draw(life);
  main.scrollTop = 20_000;
  await vi.waitFor(() => expect(middle()).toBeTruthy());
  // The text is kept instead of the element, because the page is emptied before the return.
  const seen = middle()?.textContent;
  state.route = "chats";
  life.end();
  await null;
  main.replaceChildren();
  state.route = "people";
  life = createLifetime();
  // This answer never comes, so the list and the place must be restored without it; awaiting the
  // draw would hang the test.
  answer = () => new Promise(() => {});
  void draw(life, true);
  await vi.waitFor(() => expect(middle()?.textContent).toBe(seen));
});

test("a card tells roles, territories and the courier's radius; the own one leads to the profile", async () => {
  const courier = { role: "Курьер", courier: "Вело", radius: 12, distance: 2.5, district: "Советский" };
  // The second territory names no districts, which is to be read as the whole city.
  const territories = [{ city: "Казань", districts: ["Вахитовский", "Советский"] }, { city: "Иннополис" }];
  answer = async () => [
    { ...person(1), ...courier, territories },
    { id: "anna", name: "<b>Анна</b>" },
    { name: "никто" },
  ];
  await open().draw(life);
  const [one, own] = cards();
  expect(one?.querySelector(".tag")?.textContent).toBe("Курьер Вело");
  expect(one?.textContent).toContain("Казань: Вахитовский, Советский / Иннополис: весь город");
  expect(one?.textContent).toContain("Казань · Советский · 2,5 км");
  expect(one?.textContent).toContain("Заявленный радиус работы: 12 км");
  expect([...(own?.querySelectorAll("button") ?? [])].map((button) => button.textContent)).toEqual(["Мой профиль"]);
  // The tags are found in the text as typed, so the name was escaped and not parsed as markup.
  expect(own?.querySelector("h3")?.textContent).toBe("<b>Анна</b>");
});
