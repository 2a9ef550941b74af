/*
 * Searches for people by territory, with three accounts written straight into the database and the
 * browser's position fixed to a point in Kazan. The single test goes through the ways of searching
 * one after another. Each step builds on what the form has kept from the step before, so the steps
 * can't be reordered.
 */
import type { Page } from "@playwright/test";
import { expect, openApp, type TestService, test } from "./service";

const phone = { viewport: { width: 390, height: 844 }, isMobile: true, hasTouch: true };
const kazan = { latitude: 55.79, longitude: 49.12 };

/** Masters in a town, in the next one, and far away. */
function addMasters(service: TestService): void {
  const masters = [
    ["Вера", "Казань", 55.8, 49.1],
    ["Глеб", "Зеленодольск", 55.85, 48.52],
    ["Дина", "Сочи", 43.59, 39.72],
  ] as const;
  service.change(({ run }) => {
    for (const [name, city, lat, lng] of masters) {
      const place = { country: "Россия", city, lat, lng, radius: 5 };
      const territories = JSON.stringify([{ ...place, districts: [], active: true }]);
      // The spread puts the place into the profile itself, beside its copy in `territories`. Both
      // lists are JSON text inside a profile that is turned into JSON once more.
      const profile = { ...place, name, district: "", role: "Мастер", roles: '["Мастер"]', territories };
      run("insert into accounts (id, profile, created) values (?, ?, 1)", name, JSON.stringify(profile));
    }
  });
}

/**
 * Other people in the list don't count. An array given to `toHaveText` checks the order, too.
 */
const found = (page: Page) => page.locator(".person h3", { hasText: /^(Вера|Глеб|Дина)$/ });
const search = (page: Page) => page.getByRole("button", { name: "Найти", exact: true }).click();
/**
 * Toggles the panel, so it is called only while that is closed: at the start, and after a search
 * or a reload.
 */
const panel = (page: Page) => page.locator("#searchForm .point-map > summary").click();
const missing = "Выберите точку на карте или нажмите «Определить мою локацию»";

test("whoever has no point learns that it is missing, sets one and finds who is near: by circle, by name, by both", async ({
  browser,
  service,
}) => {
  addMasters(service);
  const context = await browser.newContext({ ...phone, geolocation: kazan, permissions: ["geolocation"] });
  await service.signIn(context, "Анна");
  const page = await context.newPage();
  await openApp(page, service, "#people");
  await expect(found(page)).toHaveText(["Вера", "Глеб", "Дина"]);

  await panel(page);
  const way = page.getByLabel("Как искать по территории");
  await way.selectOption("Только по точке и радиусу");
  await search(page);
  await expect(page.locator("#notice")).toContainText(missing);
  // The chosen way outlives the reload, and so does the complaint about the missing point.
  await page.reload();
  await expect(page.locator("main [role=alert]")).toContainText(missing);

  await panel(page);
  await page.getByRole("button", { name: "Определить мою локацию" }).click();
  await expect(page.locator('#searchForm [name="lat"]')).toHaveValue(/^55/);
  await search(page);
  await expect(found(page)).toHaveText(["Вера"]);
  await panel(page);
  // Глеб is about 38 km from the point: outside the preset radius, inside this one.
  await page.getByLabel("Радиус поиска, км").fill("50");
  await search(page);
  await expect(found(page)).toHaveText(["Вера", "Глеб"]);
  // The search still goes by the circle alone, so the town mustn't change the result.
  await page.getByLabel("Город поиска").fill("зеленодольск");
  await search(page);
  await expect(found(page)).toHaveText(["Вера", "Глеб"]);
  await panel(page);
  // Now both conditions apply: Вера is in the circle but in another town.
  await way.selectOption("Страна / город / район и радиус вместе");
  await search(page);
  await expect(found(page)).toHaveText(["Глеб"]);

  // another screen in another window leaves this one's search alone
  const other = await context.newPage();
  await openApp(other, service, "#couriers");
  await other.getByLabel("Город поиска").fill("Сочи");
  await search(other);
  await other.close();
  await page.reload();
  await expect(found(page)).toHaveText(["Глеб"]);
  await page.getByLabel("Город поиска").fill("Сочи");
  await panel(page);
  // By name alone, the circle around Kazan mustn't keep Сочи out.
  await way.selectOption("По стране, городу или району");
  await search(page);
  await expect(found(page)).toHaveText(["Дина"]);
  await page.getByRole("button", { name: "Весь мир · сбросить территорию" }).click();
  await expect(found(page)).toHaveText(["Вера", "Глеб", "Дина"]);
  await context.close();
});
