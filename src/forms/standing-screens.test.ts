/*
 * Plays the router and the pages around createStandingScreens, to check which page stands, where
 * it is scrolled and how a failed refresh is told. `openSection` builds fake pages whose place is
 * the scroll position of `main`, and `go` ends one visit and draws the next.
 */
import { expect, test } from "vitest";
import { testState } from "../app/app-testing";
import { createLifetime } from "../kit/lifetime";
import { createStandingScreens } from "./standing-screens";

/** A section with the routes "feed" and "saved". `go` does what the router does. */
function openSection() {
  const state = testState("anna", { route: "" });
  const told: string[] = [];
  const refreshed: string[] = [];
  let account = "anna";
  let answer = async () => undefined;
  const main = document.createElement("main");
  // A plain value keeps any number assigned to it, though the empty element has nothing to scroll.
  Object.defineProperty(main, "scrollTop", { value: 0, writable: true });
  let visit = createLifetime();
  const pages = createStandingScreens(
    { state, main, getOwner: () => account, notice: (text) => told.push(text) },
    {
      open(place: number | undefined, route: string) {
        const [life, owner] = [createLifetime(), account];
        let isDrawn = false;
        if (place) main.scrollTop = place;
        return {
          route,
          life,
          // A page counts as current only after a refresh has succeeded, so a failure before that
          // is thrown on instead of becoming a notice.
          isCurrent: () => isDrawn && !life.ended && owner === account,
          async refresh() {
            refreshed.push(route);
            await answer();
            isDrawn = true;
          },
        };
      },
      placeOf: () => main.scrollTop,
    },
  );
  return {
    main,
    told,
    refreshed,
    async go(route: string, isReturn = false) {
      visit.end();
      visit = createLifetime();
      state.route = route;
      // Ending the visit queued a microtask that compares the route. It has to find the new name,
      // and to end the old page before the next screen is drawn.
      await null;
      await (route && pages.screen(route)(visit, isReturn));
      return pages.current();
    },
    signIn: (next: string) => {
      account = next;
    },
    fail: () => {
      answer = () => Promise.reject(new Error("Нет связи."));
    },
  };
}

test("a page stays as long as its reader stays, and he finds his place when he comes back", async () => {
  const { go, main, signIn } = openSection();
  const first = await go("feed");
  main.scrollTop = 500;
  expect(await go("feed")).toBe(first);
  // the browser has gone there by itself
  await go("saved", true);
  // Nothing was kept for "saved", so even a return begins at 0, while 500 is kept for "feed".
  expect([first?.life.ended, main.scrollTop]).toEqual([true, 0]);
  await go("feed", true);
  expect(main.scrollTop).toBe(500);
  // somebody who opens it by its tab begins at the top
  await go("");
  await go("feed");
  expect(main.scrollTop).toBe(0);
  main.scrollTop = 300;
  await go("");
  // Places are kept by account and route: the 300 belongs to anna, and boris finds none.
  signIn("boris");
  await go("feed", true);
  expect(main.scrollTop).toBe(0);
});

test("when the connection is back, the page that stands there is brought up to date, at its place", async () => {
  const { go, main, told, refreshed, fail } = openSection();
  const page = await go("feed");
  await go("saved");
  await go("feed");
  // Leaving ended the first "feed" page, so the third entry comes from a new one. The splice also
  // empties the log for the check below.
  expect(refreshed.splice(0)).toEqual(["feed", "saved", "feed"]);
  main.scrollTop = 500;
  fail();
  window.dispatchEvent(new Event("quilba-online"));
  await null;
  // Only the standing page refreshes, and its failure here brings no notice.
  expect([refreshed, main.scrollTop, page?.life.ended, told]).toEqual([["feed"], 500, true, []]);
});

test("what stands there can still be read when the news don't come; without a page the router says so", async () => {
  const { go, fail, told } = openSection();
  await go("feed");
  fail();
  await go("feed");
  expect(told).toEqual(["Нет связи."]);
  await expect(go("saved")).rejects.toThrow("Нет связи.");
});
