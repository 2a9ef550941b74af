/*
 * Checks which offers pass the filter, and how the mounted card takes turns and reloads. Time is
 * simulated: `now` is the clock, `turn` holds the callback given to the timer, and `after` moves
 * the clock and runs that callback once. The steps inside a test build on each other, because the
 * position and the time of the last reload carry over from one call to the next.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { chatPromotionRows, mountChatPromotions } from "./chat-promotions";

/**
 * Valid by default, so each row in a test fails or passes only because of what `more` changes.
 */
const row = (id: string, more: object = {}) => ({ id, source: "market", status: "active", title: id, ...more });
const ids = (rows: unknown, now = 1000) => chatPromotionRows(rows, now).map(({ id }) => id);

test("only what can be offered now is shown, each once, the newest first", () => {
  const rows = [
    null,
    row("old", { created: 1 }),
    row("new", { created: 2 }),
    row("old", { created: 3 }),
    row("undated"),
    row("blank", { title: " " }),
    row("closed", { status: "closed" }),
    row("foreign", { source: "notes" }),
    row("ended", { expires: 1000 }),
    row("ending", { expires: 1001 }),
    row("old", { source: "beauty" }),
  ];
  // The second market "old" is a repeat and is dropped even though it is newer, while the beauty
  // one has another source and counts separately. Rows without a date count as 0 and keep their
  // given order. At 1000 an offer that expires at 1000 is over, and one at 1001 isn't.
  expect(ids(rows)).toEqual(["new", "old", "undated", "ending", "old"]);
  expect(chatPromotionRows([row("long", { title: "я".repeat(161) })])[0]?.title).toHaveLength(160);
  expect(ids("nothing")).toEqual([]);
});

let element: HTMLElement;
let now: number;
let page: { hidden: boolean };
let turn: (() => void) | null;

beforeEach(() => {
  document.body.innerHTML = "<section></section>";
  element = document.body.firstElementChild as HTMLElement;
  [now, page, turn] = [0, { hidden: false }, null];
});

/**
 * `repeat` and `cancel` stand after the spread, so options can replace the clock but not the
 * simulated timer.
 */
const mount = (options: object) =>
  mountChatPromotions({
    element,
    document: page as Document,
    clock: () => now,
    ...options,
    repeat(run) {
      turn = run;
      return 1;
    },
    cancel() {
      turn = null;
    },
  });

/** The card after so many milliseconds. */
function after(ms: number): string | undefined {
  // However large `ms` is, the callback runs once: 600 000 ms are one turn, not 120.
  now += ms;
  turn?.();
  return element.querySelector("b")?.textContent ?? undefined;
}

test("offers take turns while somebody sees them; one that ends leaves, and the first comes again", () => {
  const open = vi.fn();
  const card = mount({ rows: [row("a"), row("b"), row("c", { expires: 12_000 })], open });
  const button = element.querySelector("button");
  // At 15 000 the third offer has ended at 12 000, so the list restarts at "a" and the same turn
  // moves on to "b".
  expect([after(5000), after(5000), after(5000)]).toEqual(["b", "c", "b"]);
  page.hidden = true;
  expect(after(5000)).toBe("b");
  page.hidden = false;
  expect(after(5000)).toBe("a");
  expect(element.querySelector("button")).toBe(button);
  button?.click();
  expect(open).toHaveBeenCalledWith("market", "a");

  card.update([row("only")]);
  expect([after(5000), after(5000)]).toEqual(["only", "only"]);
  card.update([]);
  expect([element.hidden, element.textContent]).toEqual([true, ""]);
  element.remove();
  after(5000);
  // The turn after the removal finds the element disconnected and cancels the timer.
  expect(turn).toBeNull();
});

test("once a minute there are fresh ones, and the one that is read stays", async () => {
  const answers: ((rows: unknown) => void)[] = [];
  const load = vi.fn(() => new Promise((resolve) => answers.push(resolve)));
  mount({ rows: [row("a", { created: 1 })], load });
  expect([after(59_999), load.mock.calls.length]).toEqual(["a", 0]);
  after(1);
  // A second minute passes while the first request is unanswered, and no other one is started.
  after(60_000);
  expect(load).toHaveBeenCalledTimes(1);
  answers[0]?.([row("a", { created: 1 }), row("b", { created: 2 })]);
  // A timer runs after the pending promise steps, so the new rows are in place by then.
  await new Promise((done) => setTimeout(done));
  expect(element.textContent).toContain("a");
  // "a" is now second behind the newer "b", so the next turn wraps round to "b".
  expect([after(5000), after(5000)]).toEqual(["b", "a"]);

  // a conversation covers the list on a phone
  document.body.style.display = "none";
  after(600_000);
  document.body.style.display = "";
  expect(load).toHaveBeenCalledTimes(1);
  load.mockRejectedValueOnce(new Error("Нет связи"));
  // The reload fails in this turn, but the rows at hand go on rotating.
  expect(after(5000)).toBe("b");
  expect(load).toHaveBeenCalledTimes(2);
});
