/*
 * Checks the long list of contacts in a real layout: which rows are drawn, where they stand and
 * what has the focus. The numbers depend on rows of 80 px in a scroller of 600 px, so a change to
 * either height changes the expected counts and positions.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { html } from "../kit/html";
import { createLifetime, type Lifetime } from "../kit/lifetime";
import { mountCallContactList } from "./call-contact-list";
import type { CallContact } from "./call-contacts";

const person = (number: number): CallContact => ({
  id: `p${number}`,
  name: `Человек ${number}`,
  allow_calls: true,
  contact: false,
  frequency: 0,
  simPhone: null,
  simPhones: [],
});
const people = Array.from({ length: 100 }, (_, index) => person(index));

let life: Lifetime;
let scroller: HTMLElement;

function mount() {
  const root = document.createElement("div");
  scroller.append(root);
  return mountCallContactList({
    root,
    scroller,
    life,
    row: (contact) =>
      html`<div data-call-contact-id="${contact.id}" style="height:80px"><button>${contact.name}</button></div>`,
  });
}

const rows = () => [...scroller.querySelectorAll<HTMLElement>("[data-call-contact-id]")];
const topOf = (id: string) =>
  (scroller.querySelector(`[data-call-contact-id="${id}"]`)?.getBoundingClientRect().top ?? Number.NaN) -
  scroller.getBoundingClientRect().top;
/**
 * Two frames are waited for, so that work which a scroll puts off to the next frame is finished
 * before the test looks.
 */
const nextFrames = () => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)));

beforeEach(() => {
  life = createLifetime();
  scroller = document.createElement("div");
  // The browser's own scroll anchoring is off, so a kept place is the work of the list itself.
  scroller.style.cssText = "height:600px;overflow:auto;overflow-anchor:none";
  document.body.append(scroller);
});
afterEach(() => {
  life.end();
  scroller.remove();
});

test("of a long list only what is near the view is in the page", async () => {
  const list = mount();
  list.set(people);
  expect(rows()).toHaveLength(18);
  // 100 rows of 80 px make 8000 px, although only 18 rows exist.
  expect(scroller.scrollHeight).toBeGreaterThanOrEqual(8000);
  scroller.scrollTop = 4000;
  await nextFrames();
  // 4000 / 80 = 50 rows are scrolled past; position 45 shows that some rows above the view stay
  // drawn.
  expect(rows()[0]?.ariaPosInSet).toBe("45");
});

test("news above keep the reader's place and the keyboard's; a search begins at the top", async () => {
  const list = mount();
  list.set(people);
  scroller.scrollTop = 4000;
  await nextFrames();
  const before = topOf("p52");
  const button = scroller.querySelector<HTMLElement>('[data-call-contact-id="p52"] button');
  button?.focus({ preventScroll: true });
  list.set([person(200), person(201), ...people]);
  // Two new people above add 160 px, yet the row must not move, and its button must be the same
  // element or the focus would be lost.
  expect(topOf("p52")).toBeCloseTo(before);
  expect(document.activeElement).toBe(button);
  list.set(people, { search: "человек" });
  expect(rows()[0]?.ariaPosInSet).toBe("1");
  // The jump to the top removes the row that had the focus, so the list itself takes it over.
  expect(document.activeElement).toBe(scroller.querySelector('[role="list"]'));
  list.set(people, { search: "нет такого" });
  expect(scroller.textContent).toContain("Контактов: 100 · найдено: 0 · Контактов не найдено.");
});

test("a list that something high pushed out of view draws no row while somebody types", () => {
  const list = mount();
  list.set(people);
  // 900 px is more than the view's 600, so the list starts below the visible part.
  const high = document.createElement("div");
  high.style.height = "900px";
  scroller.prepend(high);
  list.set(people, { search: "человек" });
  expect(rows()).toHaveLength(0);
  high.remove();
  list.set(people, { search: "человек 1" });
  expect(rows()[0]?.textContent).toBe("Человек 1");
});
