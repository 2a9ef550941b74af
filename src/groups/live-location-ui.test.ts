/*
 * Checks the card, the times at which it changes and the form that starts a sharing, all against a
 * fixed `now`, so that ages and ends are exact to the millisecond. `sharing` builds a running
 * record that a test bends with overrides, and the `stop` mock is handed to the cards. Tests that
 * look something up through `document` append their element first, and the body is emptied after
 * each test.
 */
import { afterEach, expect, test, vi } from "vitest";
import { dateWithYear } from "../kit/formats";
import { ApiError, readFailed } from "../kit/request-json";
import type { ShownSharing } from "./live-location-records";
import { liveLocationCard, liveLocationChangesAt, liveLocationCreateForm } from "./live-location-ui";

const now = 1_766_064_480_000;
const minute = 60_000;
/**
 * Runs, is fresh and ends in five minutes unless told otherwise. `more` is spread last, so its
 * fields win.
 */
const sharing = (more: Partial<ShownSharing> = {}): ShownSharing => ({
  id: "s1",
  owner: "anna",
  scope: "chat",
  target: "boris",
  hours: 1,
  active: true,
  stopped: false,
  endsAt: now + 5 * minute,
  updated: now,
  lat: 55.7558,
  lng: 37.6176,
  accuracy: 10,
  ...more,
});
const over = { active: false, lat: null, lng: null };
const stop = vi.fn<(given: ShownSharing) => Promise<ShownSharing>>();
/**
 * Template line breaks end up in the text, so whitespace is collapsed before comparing. A missing
 * element gives undefined.
 */
const words = (element: Element | null) => element?.textContent?.replace(/\s+/g, " ").trim();

afterEach(() => document.body.replaceChildren());

test.each([
  ["a new point", {}, true, "Последняя полученная точка"],
  ["a point of half a minute ago", { updated: now - 30_001 }, true, "Точка давно не обновлялась."],
  ["a saved point", { updated: now - 30_001 }, false, "Нет связи. Ниже сохранённая точка, она не обновляется."],
  ["one that was stopped", { ...over, stopped: true }, true, "Передача завершена"],
  ["one whose stop is on its way", { ...over, stopped: true, pendingStop: true }, false, "ожидает подключения"],
  ["one that is over", { endsAt: now }, true, "Передача геопозиции завершена"],
  ["one whose message is over", { expires: now }, true, "Передача геопозиции завершена"],
] as const)("%s says what it is", (_, more, online, text) => {
  const card = liveLocationCard(sharing(more), { stop, canStop: true, online, now });
  expect(words(card)).toContain(text);
  // A row with none of these keys is still running, and then has both link and button, even
  // offline. The ended ones have neither.
  const isRunning = !("stopped" in more) && !("endsAt" in more) && !("expires" in more);
  expect([card.querySelector("a") !== null, card.querySelector("button") !== null]).toEqual([isRunning, isRunning]);
});

test("a running one tells when and until when, and opens on the map", () => {
  const card = liveLocationCard(sharing({ expires: now + minute }), { stop, now });
  expect(words(card)).toContain(`Обновлено: ${dateWithYear(now)} · До ${dateWithYear(now + minute)}`);
  // The link puts longitude before latitude, each with six decimals.
  expect(card.querySelector("a")?.href).toMatch(/\/maps\/\?pt=37\.617600,55\.755800&z=16$/);
  expect(card.querySelector("button")).toBeNull();
});

test("time changes a card when its point grows old and when it ends, and never after", () => {
  const steps: number[] = [];
  // Each result is fed back as the next `now`. At the end itself nothing later remains, so null
  // closes the loop.
  for (let at: number | null = now; at !== null; at = liveLocationChangesAt(sharing(), at)) steps.push(at - now);
  expect(steps).toEqual([0, 30_001, 5 * minute]);
  expect(liveLocationChangesAt(sharing({ stopped: true }), now)).toBeNull();
});

test("a stop that fails can be pressed again; one that holds ends the card", async () => {
  const card = liveLocationCard(sharing(), { stop, canStop: true, online: true, now });
  document.body.append(card);
  const press = () => document.querySelector("button")?.click();
  stop.mockRejectedValueOnce(new Error("Аккаунт изменился"));
  press();
  await vi.waitFor(() => expect(words(card.querySelector("[role=status]"))).toBe("Аккаунт изменился"));
  // The redrawn card uses the real clock, which may be past `endsAt`. `stopped: true` keeps it on
  // the wording for a stopped sharing.
  stop.mockImplementationOnce(async (given) => ({ ...given, ...over, stopped: true }));
  press();
  await vi.waitFor(() => expect(words(document.body)).toContain("Передача завершена"));
  expect(document.querySelector("a, button")).toBeNull();
});

test("the form starts once for a press, and says what went wrong", async () => {
  const start = vi.fn<(hours: number) => Promise<void>>().mockRejectedValue(new Error("Геолокация недоступна"));
  const form = liveLocationCreateForm({ start, close: () => undefined });
  document.body.append(form);
  (form.elements.namedItem("hours") as HTMLSelectElement).value = "8";
  form.requestSubmit();
  // Comes while the first attempt still has the button disabled, so `start` sees only one call.
  form.requestSubmit();
  await vi.waitFor(() => expect(words(form.querySelector("[role=status]"))).toBe("Геолокация недоступна"));
  expect(start.mock.calls).toEqual([[8]]);
  expect(form.querySelector<HTMLButtonElement>("[type=submit]")?.disabled).toBe(false);

  // without a network the service worker speaks of a draft, which this form doesn't have
  start.mockRejectedValue(new ApiError("Текст остаётся в черновике", 503));
  form.requestSubmit();
  await vi.waitFor(() => expect(words(form.querySelector("[role=status]"))).toBe(readFailed));
});
