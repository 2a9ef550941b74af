/*
 * Runs the beauty showcase from `openBeautyShowcase` down to the DOM, with a mocked `api` in place
 * of the service. `open` stores the replies for the two listing paths, mounts the showcase in
 * `main` and waits for the first reading. A test then presses buttons, moves the clock or changes
 * `replies`, and reads the page. The helpers share `main`, `replies` and `life`, so `open` has to
 * come before `press`, `find` and `strip` can tell anything.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { testApp, testState } from "../app/app-testing";
import { createLifetime, type Lifetime } from "../kit/lifetime";
import type { Listing } from "../model/listing";
import { openBeautyShowcase } from "./beauty-showcase";
import { shownListings } from "./shown-listings";

const now = new Date(2026, 2, 1).getTime();

const listing = (id: string, more: Partial<Listing> = {}) => ({
  id,
  title: `Товар ${id}`,
  price: 1200.5,
  author: "Липа",
  city: "Казань",
  owner: "lipa",
  photos: [],
  product_group: "consumables",
  promotion_text: "",
  ...more,
});
/**
 * With 0 minutes the time ends exactly at `now`, which is no longer in the future, so such a
 * listing never enters the strip.
 */
const featured = (id: string, minutes: number) => listing(id, { feature_expires: now + minutes * 60_000 });

let main: HTMLElement;
let replies: Record<string, unknown>;
let life: Lifetime;
const notice = vi.fn();
/**
 * Answers by the full path, query included. A stored `Error` is thrown, a stored promise is waited
 * for, and a path without a reply gives `undefined`.
 */
const api = vi.fn(async (path: string) => {
  const reply = replies[path];
  if (reply instanceof Error) throw reply;
  return reply;
});

beforeEach(() => {
  // Timeouts stay real; the turning of the strip and the expiry of its cards follow the faked
  // interval and date.
  vi.useFakeTimers({ now, toFake: ["setInterval", "clearInterval", "Date"] });
  main = document.createElement("main");
  main.innerHTML = "<section></section>";
  document.body.replaceChildren(main);
  life = createLifetime();
  notice.mockClear();
  api.mockClear();
});
afterEach(() => {
  // Comes before the real timers return, because ending `life` clears an interval that the fake
  // clock made.
  life.end();
  main.replaceChildren();
  vi.useRealTimers();
});

async function open(items: unknown, top: unknown): Promise<() => Promise<void>> {
  replies = { "listings?audience=beauty": items, "listings/beauty-featured": top };
  const app = testApp({ state: testState("anna", { route: "beauty" }), main, api, notice });
  const refresh = openBeautyShowcase(app, main.firstElementChild as HTMLElement, life);
  await refresh();
  return refresh;
}

const find = (selector: string) => main.querySelector<HTMLElement>(selector);
/**
 * Looks through the whole document, since a dialog needn't stand inside `main`. A missing button
 * is passed over in silence, and the expectation after it fails instead.
 */
const press = (text: string) =>
  [...document.querySelectorAll("button")].find((button) => button.textContent === text)?.click();
const strip = () => [find(".featured-card b")?.textContent, find(".photo-steps span")?.textContent];

test("the paid strip turns, by itself and by hand, and who has had his time leaves it", async () => {
  await open([], [featured("a", 60), featured("b", 60), featured("c", 1), featured("late", 0)]);
  expect(strip()).toEqual(["Товар a", "1 / 3 · смена каждые 10 секунд"]);
  expect(find(".featured-card .price")?.textContent).toBe("1\u00A0200,5 ₽");
  const back = find("[data-step='-1']");
  // One step back from the first of three wraps to the third. The redraw must keep the very button
  // that has the focus, or a keyboard user would lose his place.
  back?.focus();
  back?.click();
  expect(strip()).toEqual(["Товар c", "3 / 3 · смена каждые 10 секунд"]);
  expect(document.activeElement).toBe(back);
  vi.advanceTimersByTime(10_000);
  expect(strip()[0]).toBe("Товар a");
  // 70 seconds have passed by now, and `c` had only 60, so two cards are left. The next hour ends
  // the time of `a` and `b` as well.
  vi.advanceTimersByTime(60_000);
  expect(strip()[1]).toContain("/ 2 ·");
  vi.advanceTimersByTime(3_600_000);
  expect([find(".featured")?.textContent, find(".photo-steps")]).toEqual([
    expect.stringContaining("Платных предложений пока нет."),
    null,
  ]);
  life.end();
  expect(vi.getTimerCount()).toBe(0);
});

test("goods by their groups, offers of any of them; the choice stays when there is something newer", async () => {
  const goods = [
    listing("rent", { product_group: "rental", promotion_text: "<b>Третий час даром</b>" }),
    listing("mask", { product_group: "preparations" }),
  ];
  const refresh = await open(goods, []);
  find("summary")?.click();
  const shown = () => [...main.querySelectorAll<HTMLElement>("[data-goods]")].map(({ dataset }) => dataset.goods);
  // `rental` has no button of its own, yet `rent` shows among all goods and, having a promotion
  // text, among the promotions.
  expect([find("summary")?.textContent, shown()]).toEqual(["Заказать · товары поставщиков (2)", ["rent", "mask"]]);
  press("Акции");
  expect([shown(), find("[aria-pressed=true]")?.textContent]).toEqual([["rent"], "Акции"]);
  // The tags come out as text: what a seller typed must not become markup.
  expect(find("[data-goods] > p")?.textContent).toBe("Акция: <b>Третий час даром</b>");
  replies["listings?audience=beauty"] = [listing("new", { promotion_text: "−10 %" }), ...goods];
  await refresh();
  expect([find("summary")?.textContent, shown()]).toEqual(["Заказать · товары поставщиков (3)", ["new", "rent"]]);
  press("Оборудование");
  expect([shown(), find(".beauty-order > .lead")?.hidden]).toEqual([[], false]);
  // The chosen group narrows only what is drawn. No card is left on the screen here, but the
  // shared list still holds all three.
  expect(
    shownListings("anna")
      ?.listings()
      .map(({ id }) => id),
  ).toEqual(["new", "rent", "mask"]);
});

test("who has something for this audience learns what the strip costs", async () => {
  await open([], []);
  // Has to match the query that the button builds, with its parameters in the same order.
  const own = "listings?audience=beauty&owner=anna";
  replies[own] = [];
  press("В ленту · 500 ₽ / 3 дня");
  await vi.waitFor(() =>
    expect(notice).toHaveBeenCalledWith("Сначала опубликуйте объявление и выберите бьюти-аудиторию"),
  );
  replies[own] = [listing("mine", { owner: "anna" })];
  press("В ленту · 500 ₽ / 3 дня");
  await vi.waitFor(() => expect(document.querySelector("option")?.value).toBe("mine"));

  const answer = () => document.querySelector("dialog [role=status]")?.textContent;
  replies["listings/beauty-featured-quote"] = new Error("Объявление снято с публикации.");
  press("Проверить размещение");
  await vi.waitFor(() => expect(answer()).toBe("Объявление снято с публикации."));
  replies["listings/beauty-featured-quote"] = { ok: true };
  // This press has an effect only if the failed request has enabled the button again.
  press("Проверить размещение");
  await vi.waitFor(() => expect(answer()).toContain("Стоимость: 500 ₽ за 3 дня. Оплата этой услуги ещё не подключена"));
  expect(api).toHaveBeenLastCalledWith("listings/beauty-featured-quote", { id: "mine" });
  press("Закрыть");
  await vi.waitFor(() => expect(document.querySelector("dialog")).toBeNull());
});

test("whoever comes back finds the offers where they were, before the service answers", async () => {
  await open([listing("c")], [{ ...featured("a", 60), photos: ["gone"] }]);
  // a photo that can't be loaded shows a sign in its place, not the browser's torn picture
  await expect.poll(() => find("img")?.style.content).toContain("svg");
  life.end();
  life = createLifetime();
  main.innerHTML = "<section></section>";
  // Not awaited, because the first reply never comes: whatever is on the page now was kept from
  // the visit before. The 2 counts `c` and `a`, as the paid listing is one of the goods, too.
  void open(new Promise(() => undefined), []);
  expect([find(".featured-card b")?.textContent, find("summary")?.textContent]).toEqual([
    "Товар a",
    "Заказать · товары поставщиков (2)",
  ]);
  expect(shownListings("anna")?.listings()).toHaveLength(2);
});
