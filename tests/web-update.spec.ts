/*
 * Puts a newer build under a running service and watches how an open page, its service worker and
 * its caches get from one to the other. The usual path is: openInstalled brings up a page served
 * by its worker, buildNext rewrites the served folder, update() makes the browser look for it, and
 * waits() tells whether the new worker is installed but not yet in charge. From there a test
 * either presses the notice, leaves the page, or goes on using the old build. The order matters: a
 * build made before the page is installed would simply be its first one.
 */
import { join } from "node:path";
import { chromium, type Page } from "@playwright/test";
import { chromiumPath } from "../scripts/machine.mjs";
import { signIn } from "../service/testing";
import { faults } from "./faults";
import { openMapScript } from "./map-script";
import { buildNext, raised, type SourceChanges } from "./next-build";
import { test } from "./releases";
import { expect, openApp, type TestService, untilInstalled } from "./service";

/**
 * True while a new worker is installed but held back. It is false both before the update is found
 * and after the takeover, so a test has to see true first for a later false to mean anything. A
 * page without a registration gives false as well.
 */
const waits = (page: Page) =>
  page.evaluate(async () => Boolean((await navigator.serviceWorker.getRegistration())?.waiting));

/** The app of somebody who is signed in, once its worker serves it. */
async function openInstalled(page: Page, service: TestService): Promise<void> {
  await service.signIn(page.context(), "Аня");
  await openApp(page, service);
  await untilInstalled(page);
}

/**
 * Puts an import in front of a source and a call behind it. The call runs when the module loads
 * and has an effect, so the bundler can't drop the import as unused. The relative path fits both
 * users, as each lies one folder deep.
 */
const user = (text: string) => `import { lately } from "../kit/formats";\n${text}\ndocument.title = lately();\n`;
/** Both import it: it lies among the parts that an open page has already, which don't know it. */
const withSharedPart: SourceChanges = {
  "kit/formats.ts": (text) => `${text}\nexport const lately = () => document.title;\n`,
  "notes/quick-note.ts": user,
  "market/listing-form.ts": user,
};

test("a new release waits for a recording and for other windows, and takes over when it is asked", async ({
  service,
  site,
  context,
  page,
}) => {
  await openInstalled(page, service);
  await page.evaluate(() => {
    const list = document.createElement("div");
    list.className = "inbox";
    document.body.append(list);
  });

  await buildNext(join(site, "now"), raised);
  // Browsers look for a new worker in their own time; update() makes them do it now.
  await page.evaluate(async () => (await navigator.serviceWorker.getRegistration())?.update());
  const card = page.locator("[data-web-release-notice]");
  const button = card.getByRole("button", { name: "Обновить QUILBA" });
  await expect(card).toContainText("Доступно обновление");
  await expect.poll(() => waits(page)).toBe(true);

  // A bare element with data-recording is enough for the notice to refuse, so no microphone is
  // needed here.
  await page.evaluate(() => document.body.insertAdjacentHTML("beforeend", '<i data-recording="1"></i>'));
  await button.click();
  await expect(card).toContainText("завершите звонок");
  await page.evaluate(() => document.querySelector("[data-recording]")?.remove());

  const other = await context.newPage();
  await openApp(other, service);
  // The inner handle keeps the page's fetch as it is before the click, and the outer one is a
  // function in the page that compares window.fetch with it later. Handles are needed because a
  // function can't be passed out of the page and back by value. A true result after the refusal
  // shows that the page's fetch is the same one as before.
  const sendsAtOnce = await page.evaluateHandle(
    (send) => () => window.fetch === send,
    await page.evaluateHandle(() => fetch),
  );
  await button.click();
  await expect(card).toContainText("закройте их");
  expect(await sendsAtOnce.evaluate((check) => check())).toBe(true);
  // the first wish has been refused by then, and is over for the page, too
  await page.waitForTimeout(1500);
  expect(await waits(page)).toBe(true);
  await other.close();

  // The wait is set up before the click, since a load that came in between would otherwise be
  // missed.
  const reloaded = page.waitForEvent("load");
  await button.click();
  await reloaded;
  expect(await waits(page)).toBe(false);
});

test("a page that is open stays with its own build, though the next one bears the same release", async ({
  service,
  site,
  page,
}) => {
  const legend = "Ник и видимость телефона";
  const changed = "Ник и номер";
  const cacheNames = () => page.evaluate(() => caches.keys());
  const openProfile = async () => {
    await page.getByLabel("Меню приложения").click();
    await page.locator("#profileButton").click();
    return page.locator("#modal summary", { hasText: "Ник и" });
  };
  await openInstalled(page, service);
  const [first] = await cacheNames();

  // Without raised the release stays the same and one legend differs, so the new worker must be
  // noticed by its content alone.
  await buildNext(join(site, "now"), { "account/profile-form-markup.ts": (text) => text.replace(legend, changed) });
  await page.evaluate(async () => (await navigator.serviceWorker.getRegistration())?.update());
  await expect.poll(() => waits(page)).toBe(true);
  // The new build is already on the server and its worker is waiting, yet the old legend has to
  // appear: the open page is still fed from its own build.
  await expect(await openProfile()).toContainText(legend);

  // with its last window the old build is gone
  const address = page.url();
  // A waiting worker may take over once no page uses the old one. Going to about:blank lets go of
  // the only page, and the poll loads the address again and again because the takeover can take a
  // moment.
  await page.goto("about:blank");
  await expect
    .poll(async () => {
      await page.goto(address);
      return waits(page);
    })
    .toBe(false);
  await expect(await openProfile()).toContainText(changed);
  // One cache must be left, under another name than before. So the name depends on the build and
  // not on the release, which is equal in both.
  const [second, ...others] = await cacheNames();
  expect(others).toEqual([]);
  expect(second).not.toBe(first);
});

test("whoever goes on writing when the next release takes over opens what fits his page", async ({
  service,
  site,
  page,
}) => {
  await openInstalled(page, service);
  const [first] = await page.evaluate(() => caches.keys());
  await buildNext(join(site, "now"), { ...raised, ...withSharedPart });
  await page.evaluate(async () => (await navigator.serviceWorker.getRegistration())?.update());
  await expect.poll(() => waits(page)).toBe(true);
  await page.getByRole("button", { name: "Найти", exact: true }).click();
  // The typed text makes this page one that is being written in. The new worker takes over, but
  // the page isn't expected to load anew, and the steps below go on in the old document.
  await page.getByPlaceholder("Найти").fill("Боря");
  await page.locator("[data-web-release-notice] button").click();
  await expect.poll(() => waits(page)).toBe(false);
  await page.getByLabel("Меню приложения").click();
  await page.locator("#quickNoteButton").click();
  await expect(page.locator("#quickNoteForm")).toBeVisible();
  // The old cache has to outlive the takeover for as long as this page needs parts from it. After
  // the reload below a single cache is left.
  expect(await page.evaluate(() => caches.keys())).toContain(first);

  await page.reload();
  await expect.poll(() => page.evaluate(() => caches.keys())).toHaveLength(1);
  await page.getByLabel("Меню приложения").click();
  await page.locator("#quickNoteButton").click();
  await expect(page.locator("#quickNoteForm")).toBeVisible();
});

test.describe("without a worker", () => {
  // Playwright blocks the registration, so the page has no cached build to fall back on and asks
  // the server for its parts.
  test.use({ serviceWorkers: "block" });

  test("whoever is writing during an update is told to load the page anew, and finds the text there", async ({
    service,
    site,
    page,
  }) => {
    // Creates the second account straight in the service, so that there is somebody in the list to
    // write to.
    service.change((own) => signIn(own, "Боря"));
    await service.signIn(page.context(), "Аня");
    await openApp(page, service, "#people");
    await page.locator(".person", { hasText: "Боря" }).getByRole("button", { name: "Написать" }).click();
    const field = page.locator("#messageInput");
    await field.fill("Я уже почти");

    await buildNext(join(site, "now"), withSharedPart);
    const openStickers = () => page.getByRole("button", { name: "Эмодзи и стикеры" }).click();
    await openStickers();
    await expect(page.locator("#notice")).toHaveText("Эта страница устарела. Обновите её.");

    await page.reload();
    // The draft was never sent, so its return after the reload shows that the page had stored it.
    await expect(field).toHaveValue("Я уже почти");
    await openStickers();
    await expect(page.locator(".stickers")).toBeVisible();
  });
});

test("a saved page runs no foreign script, until the service has a map", async ({ service, page }) => {
  const maps = await openMapScript("key");
  // Both outcomes resolve to a word. A refused script is thus a value to compare, not an exception
  // that ends the test.
  const loadMap = () =>
    page.evaluate(async (src) => {
      const script = Object.assign(document.createElement("script"), { src });
      document.head.append(script);
      return new Promise((resolve) => {
        script.onload = () => resolve("loaded");
        script.onerror = () => resolve("refused");
      });
    }, `${maps.address}/v3/?apikey=key`);
  await openInstalled(page, service);
  await page.reload();
  expect(await loadMap()).toBe("refused");
  // splice(0) hands over the collected faults and empties the list, so the expected violation
  // doesn't stay behind among them. The poll is needed because the report may arrive after the
  // script's error event.
  await expect.poll(() => faults.splice(0)).toEqual([expect.stringContaining("violates its script-src")]);

  await service.stop();
  // The settings change while the service is stopped, and the new start brings them in. No new
  // build is made, yet a new worker must turn up: the map settings alone have to make it differ.
  Object.assign(service.settings, { MAP_KEY: "key", MAP_API: maps.address });
  await service.start();
  await page.evaluate(async () => (await navigator.serviceWorker.getRegistration())?.update());
  await expect.poll(() => waits(page)).toBe(true);
  const address = page.url();
  await page.goto("about:blank");
  await expect
    .poll(async () => {
      await page.goto(address);
      return waits(page);
    })
    .toBe(false);
  expect(await loadMap()).toBe("loaded");
  maps.close();
});

test("a page that Back revives is offered the next release too", async ({ service, site }) => {
  // Playwright switches the back-forward cache off by default, and that is a launch argument.
  // Hence a browser of its own, which the finally block closes even when a check fails.
  const browser = await chromium.launch({
    executablePath: chromiumPath(),
    ignoreDefaultArgs: ["--disable-back-forward-cache"],
  });
  try {
    const context = await browser.newContext();
    const page = await context.newPage();
    await openInstalled(page, service);
    // A property on window lives as long as its document. If Back loaded the page anew, it would
    // be undefined, so true proves that the old document was revived.
    await page.evaluate(() => Object.assign(window, { isRevived: true }));
    await page.goto(`${service.address}/terms.html`);
    // A revived page fires no new load event, so waiting for the default would hang; commit is
    // enough.
    await page.goBack({ waitUntil: "commit" });
    expect(await page.evaluate(() => Reflect.get(window, "isRevived"))).toBe(true);
    // not earlier: the browser loads a page anew when it has found a release while the page was left
    await buildNext(join(site, "now"), raised);
    await page.evaluate(async () => (await navigator.serviceWorker.getRegistration())?.update());
    await expect(page.locator("[data-web-release-notice]")).toContainText("Доступно обновление");
  } finally {
    await browser.close();
  }
});

test("a heavy file comes with its first use, then stays through the next release and without a network", async ({
  service,
  site,
  page,
}) => {
  const now = join(site, "now");
  const world = { "territory/heavy/world.json": '"the world"' };
  // The catch covers an answer that isn't JSON and turns it into null. A fetch that fails
  // altogether still rejects and fails the test.
  const read = () => page.evaluate(async () => (await fetch("/world.json")).json().catch(() => null));
  const cachesWithWorld = () =>
    page.evaluate(async () => {
      const names = await caches.keys();
      const found = await Promise.all(names.map(async (name) => (await caches.open(name)).keys()));
      // Promise.all keeps the order of the names, so the index leads from a name to the requests
      // of the same cache.
      return names.filter((_, index) => found[index]?.some(({ url }) => url.includes("/world.json")));
    });
  await buildNext(now, world);
  await openInstalled(page, service);
  // Installing must not fetch the heavy file. The first read below brings it, and it lands in a
  // cache that isn't tied to one build.
  expect(await cachesWithWorld()).toEqual([]);
  expect(await read()).toBe("the world");
  expect(await cachesWithWorld()).toEqual(["quilba-heavy"]);

  await buildNext(now, { ...world, ...raised });
  await page.evaluate(async () => (await navigator.serviceWorker.getRegistration())?.update());
  await expect.poll(() => waits(page)).toBe(true);
  const reloaded = page.waitForEvent("load");
  await page.locator("[data-web-release-notice] button").click();
  await reloaded;
  await service.stop();
  // The service is stopped and the page runs on the next release, so the answer can only come from
  // what the device kept.
  expect(await read()).toBe("the world");
});

test.describe("on an iPhone", () => {
  // Only the user agent string is replaced; the browser engine stays the same. The page must
  // decide by that string which way of updating it offers.
  test.use({ userAgent: "Mozilla/5.0 (iPhone; CPU iPhone OS 18_0 like Mac OS X) AppleWebKit/605.1.15" });

  test("the menu fetches the next release and opens it, though there is no package", async ({
    service,
    site,
    page,
  }) => {
    await openInstalled(page, service);
    // The test doesn't call update() here: finding the new build is the menu's own job.
    await buildNext(join(site, "now"), raised);
    await page.getByLabel("Меню приложения").click();
    await page.getByRole("button", { name: "Проверить обновление" }).click();
    const dialog = page.getByRole("dialog", { name: "Обновить приложение" });
    await dialog.getByRole("button", { name: "Обновить QUILBA" }).click();
    await expect(dialog).toContainText("Веб-версия обновлена.");
    await dialog.getByRole("link", { name: "Открыть обновлённый QUILBA" }).click();
    await expect(dialog).toHaveCount(0);
    expect(await waits(page)).toBe(false);
  });

  test("whoever only closes the dialog goes on in the next release, too", async ({ service, site, page }) => {
    await openInstalled(page, service);
    await buildNext(join(site, "now"), { ...raised, ...withSharedPart });
    await page.getByLabel("Меню приложения").click();
    await page.getByRole("button", { name: "Проверить обновление" }).click();
    const dialog = page.getByRole("dialog", { name: "Обновить приложение" });
    await dialog.getByRole("button", { name: "Обновить QUILBA" }).click();
    await expect(dialog).toContainText("Веб-версия обновлена.");
    await dialog.getByRole("button", { name: "Закрыть" }).click();
    // Waits until the menu is shut, so that the next click on its button opens it.
    await expect(page.locator("#quickNoteButton")).toBeHidden();
    await page.getByLabel("Меню приложения").click();
    await page.locator("#quickNoteButton").click();
    await expect(page.locator("#quickNoteForm")).toBeVisible();
  });
});
