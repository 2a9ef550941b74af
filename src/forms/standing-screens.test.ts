import { expect, test } from "vitest";
import { createLifetime } from "../kit/lifetime";
import { testState } from "../shell/app-testing";
import { createStandingScreens } from "./standing-screens";

/** A section with the routes "feed" and "saved". `go` does what the router does. */
function openSection() {
  const state = testState("anna", { route: "" });
  const told: string[] = [];
  let account = "anna";
  let answer = async () => undefined;
  let scrolled = 0;
  let visit = createLifetime();
  const pages = createStandingScreens(
    { state, getOwner: () => account, notice: (text) => told.push(text) },
    {
      open(place: number | undefined, route: string) {
        const [life, owner] = [createLifetime(), account];
        let isDrawn = false;
        scrolled = place ?? 0;
        return {
          ...{ route, life, isCurrent: () => isDrawn && !life.ended && owner === account },
          async refresh() {
            await answer();
            isDrawn = true;
          },
        };
      },
      placeOf: () => scrolled,
    },
  );
  return {
    told,
    async go(route: string, isReturn = false) {
      visit.end();
      visit = createLifetime();
      state.route = route;
      await null;
      await (route && pages.screen(route)(visit, isReturn));
      return pages.current();
    },
    scroll: (place: number) => {
      scrolled = place;
    },
    scrolled: () => scrolled,
    signIn: (next: string) => {
      account = next;
    },
    fail: () => {
      answer = () => Promise.reject(new Error("Нет связи."));
    },
  };
}

test("a page stays as long as its reader stays, and he finds his place when he comes back", async () => {
  const { go, scroll, scrolled, signIn } = openSection();
  const first = await go("feed");
  scroll(500);
  expect(await go("feed")).toBe(first);
  await go("saved");
  expect([first?.life.ended, scrolled()]).toEqual([true, 0]);
  await go("feed", true);
  expect(scrolled()).toBe(500);
  // somebody who opens it by its tab begins at the top
  await go("");
  await go("feed");
  expect(scrolled()).toBe(0);
  scroll(300);
  await go("");
  signIn("boris");
  await go("feed", true);
  expect(scrolled()).toBe(0);
});

test("what stands there can still be read when the news don't come; without a page the router says so", async () => {
  const { go, fail, told } = openSection();
  await go("feed");
  fail();
  await go("feed");
  expect(told).toEqual(["Нет связи."]);
  await expect(go("saved")).rejects.toThrow("Нет связи.");
});
