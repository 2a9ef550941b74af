/*
 * Checks which placement is on air in the advertising line, which slot a new day gets, and what
 * the mounted line shows as time passes. The policy functions take plain rows and a time, so their
 * tests build rows with `paid` and spoil one field at a time. The mounted line runs on fake timers
 * that begin at `start`: advancing them moves it from slot to slot, and the count of waiting
 * timers shows whether it still runs.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { App } from "../app/app";
import { createLifetime } from "../kit/lifetime";
import { availableHotlineSlot, hotlinePlacementAt, hotlinePolicy } from "./hotline-policy";
import { type HotlineOptions, mountHotline, openHotline } from "./hotline-ui";

const day = hotlinePolicy.durationMs;
/**
 * A multiple of five minutes, the length of a round of 30 slots with ten seconds each. Slot 0
 * therefore goes on air exactly at `start`, and slot 1 ten seconds later.
 */
const start = 300_000 * 5_000_000;
const paid = (slot: number, more: object = {}) => ({
  listingId: `l${slot}`,
  slot,
  startsAt: start,
  endsAt: start + day,
  status: "active",
  paymentStatus: "paid",
  ...more,
});

// 15 000 ms into the round is the second ten seconds, slot 1. 319 999 − 300 000 = 19 999 is the
// last millisecond of that slot one round later. Two claims to one slot leave it empty: neither is
// preferred.
test.each<[string, unknown, number, string | undefined]>([
  ["its ten seconds", [paid(0), paid(1)], start + 15_000, "l1"],
  ["five minutes later again", [paid(1)], start + 319_999, "l1"],
  ["two in one slot", [paid(1), paid(1, { listingId: "other" })], start + 15_000, undefined],
  ["not a whole day", [paid(1, { endsAt: start + day - 1 })], start + 15_000, undefined],
  ["not paid", [paid(1, { paymentStatus: "reserved" })], start + 15_000, undefined],
  ["its end", [paid(0)], start + day, undefined],
  ["no listing", [null, paid(1, { listingId: "" })], start + 15_000, undefined],
  ["no time", [paid(1)], Number.NaN, undefined],
])("on air: %s", (_, placements, now, listing) => {
  expect(hotlinePlacementAt(placements, now)?.listingId).toBe(listing);
});

test("a day gets the first slot that nobody has in any part of it", () => {
  const reserved = { paymentStatus: "reserved", status: "reserved" };
  const rows = [paid(0), paid(1, reserved), paid(2, { startsAt: start - day, endsAt: start }), paid(3.5), paid(-1)];
  // Slot 1 is held by a mere reservation. The row in slot 2 ends exactly at `start`, and the end
  // is no longer part of its day, so 2 is free.
  expect(availableHotlineSlot(rows, start)).toBe(2);
  expect(availableHotlineSlot(rows, start + day)).toBe(0);
  const all = Array.from({ length: 30 }, (_, slot) => paid(slot));
  // The day asked for shares a single millisecond with the others, and that is enough to find all
  // 30 slots taken.
  expect(availableHotlineSlot(all, start + day - 1)).toBeNull();
  expect(() => availableHotlineSlot([], -1)).toThrow("Проверьте начало размещения");
  expect(() => availableHotlineSlot([], Number.MAX_SAFE_INTEGER)).toThrow("Проверьте срок размещения");
});

let root: HTMLElement;
beforeEach(() => {
  vi.useFakeTimers({ now: start });
  document.body.innerHTML = "<main><div></div></main>";
  root = document.querySelector("div") as HTMLElement;
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
});

const title = () => root.querySelector("b")?.textContent;
const offered = "Разместиться в горящей строке";

function mount(options: Partial<HotlineOptions> = {}) {
  const banner = mountHotline({ root, ...options });
  const [main, pause] = [...root.querySelectorAll("button")] as [HTMLButtonElement, HTMLButtonElement];
  return { banner, main, pause };
}

test("the line follows the clock, and offers its place when nothing is on air", () => {
  const [open, offer] = [vi.fn(), vi.fn()];
  const placements = [
    paid(0, { title: "Кресло", city: "Казань" }),
    paid(2, { advertisingLabel: "Реклама. ООО «Стул»" }),
  ];
  const { banner, main, pause } = mount({ placements, open, offer });
  expect(main.textContent).toBe("КреслоКазань · Реклама");
  main.click();
  expect(open).toHaveBeenCalledWith("l0");
  // Slot 1 has no placement, so the offer stands there for its ten seconds.
  vi.advanceTimersByTime(10_000);
  expect([title(), main.textContent]).toEqual([
    offered,
    expect.stringContaining("80 ₽ за 24 часа · оплата пока недоступна"),
  ]);
  main.click();
  expect(offer).toHaveBeenCalledOnce();
  vi.advanceTimersByTime(10_000);
  expect(main.textContent).toBe("Открыть объявлениеРеклама. ООО «Стул»");

  pause.click();
  expect([title(), pause.textContent, pause.ariaLabel]).toEqual([offered, "▶", "Возобновить смену объявлений"]);
  expect(vi.getTimerCount()).toBe(0);
  // No fake time has passed during the pause, so the line comes back in slot 2.
  pause.click();
  expect([title(), pause.textContent]).toEqual(["Открыть объявление", "Ⅱ"]);

  const hidden = vi.spyOn(document, "hidden", "get").mockReturnValue(true);
  document.dispatchEvent(new Event("visibilitychange"));
  expect([title(), vi.getTimerCount()]).toEqual([offered, 0]);
  hidden.mockReturnValue(false);
  document.dispatchEvent(new Event("visibilitychange"));
  expect(title()).toBe("Открыть объявление");

  banner.update("nothing");
  expect([title(), pause.hidden, vi.getTimerCount()]).toEqual([offered, true, 0]);
});

test("it ends with the screen that it stands on", async () => {
  mount({ placements: [paid(0)] });
  expect(vi.getTimerCount()).toBe(1);
  root.remove();
  // One microtask is all that the line gets to notice its removal; no fake time passes.
  await Promise.resolve();
  expect(vi.getTimerCount()).toBe(0);
});

test("a line that came without a network asks again once there is one, and keeps what it has when that fails", async () => {
  const api = vi.fn().mockRejectedValue(new Error("offline"));
  const life = createLifetime();
  await openHotline({ api } as unknown as App, root, life);
  expect(title()).toBe(offered);
  api.mockResolvedValueOnce([paid(0, { title: "Кресло" })]);
  for (const _ of ["back", "gone again"]) {
    window.dispatchEvent(new Event("quilba-online"));
    // Lets the promises settle without moving the clock, so slot 0 stays on air. Only the first
    // round gets an answer; the second is refused, and the title must survive it.
    await vi.advanceTimersByTimeAsync(0);
    expect(title()).toBe("Кресло");
  }
  life.end();
});
