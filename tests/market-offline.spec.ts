/*
 * Checks that a few particular listings are found behind ten thousand newer ones, first online,
 * then after a reload without a network, and that another account on the same device sees none of
 * the first one's own. The database is filled directly, and one walk through the screens serves
 * for both states of the network, so both have to show the same. The order matters: the app must
 * be installed and the search set to a radius before the network goes.
 */
import type { Page } from "@playwright/test";
import { addListing } from "../bench/_listings";
import { expect, openApp, type TestService, test, untilInstalled } from "./service";

const phone = { viewport: { width: 390, height: 844 }, isMobile: true, hasTouch: true };
const monthMs = 30 * 86_400_000;
const kazan = { city: "Казань", lat: 55.8, lng: 49.1 };
const job = { kind: "Работа", category: "Доставка" };

/** Ten thousand offers, and behind them what somebody looks for. */
function fillMarket(service: TestService, anna: string): void {
  service.change((all) => {
    const { run, atomic, now } = all;
    // Thirty days are 43,200 minutes, while the boats below go back 9,999 minutes, about a week.
    // Everything created with `old` is therefore behind all the boats, and a page of the newest
    // listings would not contain it.
    const old = { created: now() - monthMs };
    atomic(() => {
      run("delete from listings");
      // Both sellers exist only as rows, since nobody has to sign in as them.
      for (const [id, name] of Object.entries({ vera: "Вера", gleb: "Глеб" }))
        run("insert into accounts (id, profile, created) values (?, ?, 1)", id, JSON.stringify({ name }));
      for (let place = 0; place < 10_000; place += 1)
        addListing(all, "vera", { title: `Лодка ${place}`, created: now() - place * 60_000 });
      addListing(all, "gleb", { ...old, ...job, ...kazan, title: "Отвезти торт" });
      // Anna's point, set below, is less than two kilometres from the first job, while Sochi is
      // over a thousand away. A search by radius must find the one and leave out the other.
      addListing(all, "gleb", { ...old, ...job, title: "Отвезти ключи", city: "Сочи", lat: 43.6, lng: 39.7 });
      // The id is kept for the like, which is what brings the piano into Anna's favourites.
      const piano = addListing(all, "gleb", { ...old, title: "Старый рояль" });
      run("insert into listing_likes (listing, account, created) values (?, ?, ?)", piano, anna, now());
      addListing(all, "gleb", { ...old, title: "Кисти", audiences: '["makeup"]', feature_expires: now() + monthMs });
      // Each key serves as the status and as part of the title. `ended` is the exception: its
      // `status` is set back to active and its term lies in the past, so the state comes from the
      // date alone. This works because `more` is spread after `status`.
      const states = {
        active: {},
        closed: {},
        pending_ad: {},
        ended: { status: "active", published_until: now() - 1 },
      };
      for (const [status, more] of Object.entries(states))
        addListing(all, anna, { ...old, status, ...more, title: `Своё: ${status}` });
      run("update accounts set profile = json_set(profile, '$.lat', 55.79, '$.lng', 49.12) where id = ?", anna);
    });
  });
}

async function show(page: Page, route: string): Promise<void> {
  await page.evaluate((name) => {
    location.hash = name;
  }, route);
}

/** Everything that one finds in the market, screen by screen. */
async function lookAround(page: Page): Promise<void> {
  await show(page, "jobs");
  // The text of the whole list is compared, so the job in Sochi must be missing and not merely
  // come later.
  await expect(page.locator(".offers h3")).toHaveText(["Отвезти торт"]);

  await show(page, "market");
  const tab = (name: string) => page.locator(".section-bar").getByRole("button", { name });
  await tab("Избранное").click();
  await expect(page.locator(".offers .listing-title")).toHaveText(["Старый рояль"]);
  await tab("Мои").click();
  for (const [state, title] of [
    ["Активные", "active"],
    ["Заявки на рекламу", "pending_ad"],
    ["Снятые", "closed"],
    ["Истёк срок", "ended"],
  ]) {
    // The number in the button's name is checked along with the list, so the count for each state
    // must be right too.
    await page.getByRole("button", { name: `${state} · 1` }).click();
    await expect(page.locator(".offers .listing-title")).toHaveText([`Своё: ${title}`]);
  }

  await show(page, "beauty");
  await expect(page.locator(".featured-card")).toContainText("Кисти");
  await page.getByText("Заказать · товары поставщиков (1)").click();
  await expect(page.locator(".beauty-order .listing")).toContainText("Кисти");

  await show(page, "people");
  await page.locator(".person", { hasText: "Глеб" }).getByRole("button", { name: "Профиль" }).click();
  const profile = page.getByRole("dialog", { name: "Публичный профиль контакта" });
  // A seller's profile shows his offers wherever they are, including the job that the radius hides
  // from the search.
  for (const title of ["Старый рояль", "Отвезти ключи"]) await expect(profile).toContainText(title);
  await profile.getByRole("button", { name: "Закрыть" }).click();
}

test("among ten thousand offers one finds what is near, what one likes, one's own and a seller's; also without a network", async ({
  browser,
  service,
}) => {
  const context = await browser.newContext(phone);
  const anna = await service.signIn(context, "Анна");
  fillMarket(service, anna);
  const page = await context.newPage();
  await openApp(page, service, "#jobs");
  // The reload without a network has to get the page from the device, so the installation must be
  // finished before.
  await untilInstalled(page);
  // Sets the search to the point and radius alone. The walk below relies on this for its jobs, and
  // the setting must survive the reload.
  await page.locator("#searchForm .point-map > summary").click();
  await page.getByLabel("Как искать по территории").selectOption("Только по точке и радиусу");
  await page.getByRole("button", { name: "Найти", exact: true }).click();
  await lookAround(page);

  await context.setOffline(true);
  await page.reload();
  // The same walk as before, now answered without the service.
  await lookAround(page);
  // nobody has looked for this before
  await show(page, "deals");
  // A new search can't be answered by repeating an earlier result: the piano has to be found among
  // the listings kept on the device.
  await page.getByLabel("Что ищем").fill("рояль");
  await page.getByRole("button", { name: "Найти", exact: true }).click();
  await expect(page.locator(".offers h3")).toHaveText(["Старый рояль"]);

  await context.setOffline(false);
  // Signs somebody else in within the same context, while Anna's page is still open and keeps its
  // storage.
  await service.signIn(context, "Дина");
  // the device moves to her, and the page begins anew
  await expect(page.locator("#profileButton")).toHaveText("Дина", { timeout: 30_000 });
  await context.setOffline(true);
  // Dina opens the market without a network, so all that it shows comes from the device that was
  // Anna's.
  await openApp(page, service, "#market");
  for (const name of ["Избранное", "Мои"]) {
    await page.locator(".section-bar").getByRole("button", { name }).click();
    // Anna had one favourite and four listings of her own here, and none of them may be shown to
    // Dina.
    await expect(page.locator(".offers .listing-title")).toHaveCount(0);
  }
  await context.close();
});
