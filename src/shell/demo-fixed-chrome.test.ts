/*
 * Runs the header tile on fake timers and reads the offer from its title and link, first while the
 * user's age changes, then while the tile has the focus. Each test gets a new tile and new timers,
 * so the rotation starts again at the first offer.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { testApp, testState } from "../app/app-testing";
import { fill, html } from "../kit/html";
import { openSection } from "./demo-fixed-chrome";

beforeEach(() => {
  vi.useFakeTimers();
  // the mouse lies where an earlier test has left it, and isn't to keep the tile from changing
  fill(
    document.body,
    html`<a class="demo-ad-window" href="/app#market" style="pointer-events:none"><small></small><b></b></a
      ><button>Дальше</button>`,
  );
});
afterEach(() => vi.useRealTimers());

const tile = () => document.querySelector("a") as HTMLAnchorElement;

/** What the tile has offered after so many turns. */
async function turn(times: number): Promise<string[]> {
  const seen: string[] = [];
  for (let index = 0; index < times; index++) {
    // Noted before the clock moves: the list starts with the offer already on the tile, which ends
    // one past the last one listed.
    seen.push(tile().title.replace("Реклама · демо: ", ""));
    await vi.advanceTimersByTimeAsync(12_000);
  }
  return seen;
}

test("an offer that is for adults is shown to them alone, and to nobody who turns out to be younger", async () => {
  let age = 17;
  openSection(testApp({ state: testState("anna"), api: async () => ({ age }) }));
  const forAll = ["Rozo-vozide", "Virbala", "Tovenza", "Услуги", "Бронирование"];
  expect(await turn(10)).toEqual([...forAll, ...forAll]);
  const changed = () => window.dispatchEvent(new Event("quilba-account-context-changed"));
  age = 18;
  changed();
  expect(await turn(3)).toEqual(["Rozo-vozide", "Virbala", "Знакомства"]);
  // Five turns lead from Tovenza round to the adult offer again.
  await turn(5);
  expect(tile().hash).toBe("#dating");
  age = 17;
  changed();
  // Lets the age answer arrive without a turn, so only that answer can move the tile on.
  await vi.advanceTimersByTimeAsync(0);
  expect(tile().hash).toBe("#beauty");
});

test("the offer stays while somebody is on it, and a press opens what it says", async () => {
  const pressed: Record<string, string>[] = [];
  openSection(testApp({ press: async (data) => void pressed.push(data) }));
  await turn(1);
  tile().focus();
  await turn(3);
  tile().click();
  expect(pressed).toEqual([{ route: "vb" }]);
  document.querySelector("button")?.focus();
  // After Virbala comes the adult offer, skipped while no adult age is known, so Tovenza follows.
  await turn(1);
  expect(tile().hash).toBe("#beauty");
});
