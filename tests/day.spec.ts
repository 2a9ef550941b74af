import type { Page } from "@playwright/test";
import { expect, expectFree, expectTalk, press, startCall, state, test } from "./callers";

/** Opens every section that the page leads to. */
async function lookAround(page: Page): Promise<void> {
  const goTo = (route: string) =>
    page.evaluate((name) => {
      location.hash = name;
    }, route);
  await goTo("more");
  await expect(page.locator("#main h1")).toHaveText("Ваш QUILBA");
  const buttons = await page.locator("[data-route]").evaluateAll((all) => all.map((one) => one.dataset.route ?? ""));
  const routes = new Set(buttons);
  expect(routes.size).toBeGreaterThan(15);
  for (const route of routes) {
    await goTo(route);
    await expect(page.locator(".bottom")).toHaveAttribute("data-screen", route);
    await expect(page.locator('#main [aria-busy="true"]')).toHaveCount(0);
    // what comes behind the screen may fail, too
    await page.waitForTimeout(300);
  }
}

test("a usual day writes no error into the console, where a real one would be overlooked", async ({ anna, boris }) => {
  test.slow();
  const errors: string[] = [];
  for (const page of [anna, boris])
    page.on("console", (message) => {
      const { url } = message.location();
      // a question about the connection may cross the other one's hanging up, and is refused then
      const isCrossed = url.endsWith("/api/calls/restart") && message.text().includes("409");
      if (message.type() === "error" && !isCrossed) errors.push(`${message.text()} ${url}`);
    });
  await Promise.all(
    [anna, boris].map(async (page, index) => {
      await page.reload();
      await lookAround(page);
      await page.locator('.bottom [data-route="chats"]').click();
      await page
        .locator(".inbox [data-chat]", { hasText: ["Борис", "Анна"][index] })
        .first()
        .click();
    }),
  );
  // the copy of the draft is on its way when the message goes out
  for (const pauseMs of [0, 590, 620, 700]) {
    await anna.locator("#messageInput").pressSequentially("Буду к семи");
    await anna.waitForTimeout(pauseMs);
    await anna.locator("#sendForm [type=submit]").click();
  }
  await expect(boris.locator("#messages article", { hasText: "Буду к семи" })).toHaveCount(4);
  await startCall(anna);
  await expect(state(boris)).toHaveText("Входящий звонок");
  await press(boris, "Ответить на входящий звонок");
  await expectTalk({ anna, boris });
  await press(anna, "Завершить");
  await expectFree(boris);
  expect(errors).toEqual([]);
});
