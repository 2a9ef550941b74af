/*
 * Walks through the app's overviews and checks that what they offer can be reached. The first test
 * presses each tile and goes back, gathers the links of both overviews in one set, and fetches
 * them at the end. The second lets the service worker install, cuts the network, and opens games,
 * cartoons and the plan by links and by address. Workers are blocked for the first and needed by
 * the second, so only the first stands in a group with that setting.
 */
import { expect, openApp, test, untilInstalled } from "./service";

/** The ways into the app's places, and back out of them. */

test.use({ viewport: { width: 390, height: 844 }, hasTouch: true });

test.describe(() => {
  // the worker would have the file that is missing here
  test.use({ serviceWorkers: "block" });

  test("every link and tile of the overviews, the menu and the foot of the page leads somewhere, and Back returns", async ({
    page,
    context,
    service,
  }) => {
    const anna = await service.signIn(context, "Анна");
    service.change(({ run }) => run("update accounts set birth = '1990-05-01' where id = ?", anna));
    const title = page.locator("#main h1");
    const links = new Set<string>();
    for (const [overview, heading] of [
      ["more", "Ваш QUILBA"],
      ["features", "Возможности Квилба"],
    ] as const) {
      await openApp(page, service, `#${overview}`);
      await expect(title).toHaveText(heading);
      // The tiles and links are read below by calls that don't wait, so whatever was drawn later
      // would be left out without a word. Seeing this tile first shows that the list is there.
      if (overview === "more") await expect(page.locator('#main [data-route="dating"]')).toBeVisible();
      const found = await page
        .locator("a[href^='/']")
        .evaluateAll((all) => all.map((link) => link.getAttribute("href")));
      for (const link of found) links.add(link ?? "");
      for (const tile of await page.locator("#main .tile[data-route]").all()) {
        const route = await tile.getAttribute("data-route");
        // One tile is pressed while its script can't be loaded. The error screen must appear, and
        // its button must bring the section once the script can be had again.
        const isMissing = overview === "more" && route === "people";
        if (isMissing) await page.route("**/people.js", (request) => request.abort());
        await tile.click();
        if (isMissing) {
          await expect(title).toHaveText("Не удалось загрузить");
          await page.unroute("**/people.js");
          await page.getByRole("button", { name: "Обновить страницу" }).click();
        }
        // Either heading means that the tile led nowhere: the overview still stands there, or the
        // section failed to load.
        await expect(title, route ?? "").not.toHaveText(new RegExp(`^(${heading}|Не удалось загрузить)$`));
        await page.goBack();
        await expect(title).toHaveText(heading);
      }
    }
    // With an empty or shortened set the loop below would pass and have checked little or nothing.
    // A link found on both overviews counts once.
    expect(links.size).toBeGreaterThan(15);
    for (const link of links) {
      const { pathname, hash } = new URL(link, service.address);
      const [isThere, text] = await page.evaluate(async (address) => {
        const reply = await fetch(address);
        return [reply.ok, await reply.text()] as const;
      }, link);
      expect(isThere, link).toBe(true);
      // For a link like "/page.html#part" the text of the page must contain id="part". In the app
      // a hash names a route, not an element, so there the reply alone is checked.
      if (hash && pathname !== "/app") expect(text, link).toContain(`id="${hash.slice(1)}"`);
    }
  });
});

test("games, cartoons and the fortune box open without a network, though nobody has been there before", async ({
  page,
  context,
  service,
}) => {
  await service.signIn(context, "Анна");
  await openApp(page, service);
  await untilInstalled(page);
  // whose device it is, and his chats, are kept with the first visit after the installation
  await page.reload();
  await page.getByRole("button", { name: "Разделы" }).click();
  await context.setOffline(true);
  const title = page.locator("h1");
  const back = page.getByRole("button", { name: "Назад", exact: true });

  await page.getByRole("link", { name: "KVI Kids" }).click();
  const games = page.locator("[data-game]");
  await expect(title).toHaveText("KVI Kids · игры");
  const names = await games.locator("b").allTextContents();
  expect(names).toHaveLength(12);
  for (const [index, name] of names.entries()) {
    await games.nth(index).click();
    await expect(page.getByRole("heading", { name })).toBeVisible();
    // what the phone's own Back does
    await page.evaluate(() => window.quilbaBack?.());
    // The optional call above does nothing when the page has no such function, so it is this
    // heading that proves the step back.
    await expect(title).toHaveText("KVI Kids · игры");
  }

  await games.filter({ hasText: "Мультфильмы" }).click();
  await page.getByRole("link", { name: "Открыть библиотеку мультфильмов" }).click();
  await expect(title).toHaveText("Мультфильмы");
  await page.getByRole("button", { name: "Смотреть" }).first().click();
  await expect(page.getByRole("button", { name: "Пауза" })).toHaveCount(1);
  await back.click();
  await expect(title).toHaveText("KVI Kids · игры");
  await back.click();
  await expect(title).toHaveText("Чаты");

  // The network is still off, so these pages open from what the device has. Back leads to the
  // place above, not to the page seen before: the cartoons are opened after "Ваш QUILBA", yet
  // return to the games.
  for (const [address, heading, next] of [
    ["/interactive.html?tab=magic", "Zuru zer · магическая шкатулка", "Ваш QUILBA"],
    ["/cartoons.html", "Мультфильмы", "KVI Kids · игры"],
  ] as const) {
    await page.goto(service.address + address);
    await expect(title).toHaveText(heading);
    await back.click();
    await expect(title).toHaveText(next);
  }
  await page.goto(`${service.address}/launch-plan.html`);
  await expect(title).toHaveText("План запуска");
  await back.click();
  await expect(title).toHaveText("Возможности Квилба");
});
