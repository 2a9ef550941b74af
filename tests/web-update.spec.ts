import { join } from "node:path";
import type { Page } from "@playwright/test";
import { buildSite } from "../scripts/build.mjs";
import { nextRelease, test } from "./releases";
import { expect, openApp } from "./service";

const waits = (page: Page) =>
  page.evaluate(async () => Boolean((await navigator.serviceWorker.getRegistration())?.waiting));

test("a new release waits for a recording and for other windows, and takes over when it is asked", async ({
  service,
  site,
  context,
  page,
}) => {
  await service.signIn(context, "Аня");
  await openApp(page, service);
  await page.waitForFunction(() => navigator.serviceWorker.controller);
  await page.evaluate(() => {
    const list = document.createElement("div");
    list.className = "inbox";
    document.body.append(list);
  });

  await buildSite(join(site, "now"), { release: nextRelease });
  await page.evaluate(async () => (await navigator.serviceWorker.getRegistration())?.update());
  const card = page.locator("[data-web-release-notice]");
  const button = card.getByRole("button", { name: "Обновить QUILBA" });
  await expect(card).toContainText("Доступно обновление");
  await expect.poll(() => waits(page)).toBe(true);

  await page.evaluate(() => document.body.insertAdjacentHTML("beforeend", '<i data-recording="1"></i>'));
  await button.click();
  await expect(card).toContainText("завершите звонок");
  await page.evaluate(() => document.querySelector("[data-recording]")?.remove());

  const other = await context.newPage();
  await openApp(other, service);
  await button.click();
  await expect(card).toContainText("закройте их");
  expect(await waits(page)).toBe(true);
  await other.close();

  const reloaded = page.waitForEvent("load");
  await button.click();
  await reloaded;
  expect(await waits(page)).toBe(false);
});
