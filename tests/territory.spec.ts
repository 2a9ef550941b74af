/*
 * Fills in places by suggestion, by map and by keyboard, against a place server opened for the
 * test that records the searches and tiles it was asked for. The service starts with that server's
 * settings, so the one has to be up before the other. Whatever way a place is chosen, it ends as a
 * city with lat and lng in a form, and the tests follow these values through drafts and forms, in
 * two cases as far as the database. The last test withholds the map library and checks that the
 * city can be typed meanwhile.
 */
import { test as base, expect, type Page } from "@playwright/test";
import { openPlaceServer } from "./place-server";
import { openApp, TestService } from "./service";

type Places = Awaited<ReturnType<typeof openPlaceServer>>;

const test = base.extend<{ places: Places; service: TestService }>({
  // biome-ignore lint/correctness/noEmptyPattern: the runner reads the names from the pattern
  places: async ({}, use) => {
    const places = await openPlaceServer();
    await use(places);
    places.close();
  },
  // Asking for places sets the order: the runner opens the place server first and closes it after
  // the service.
  service: async ({ places }, use) => {
    const service = await TestService.open(undefined, places.settings);
    await use(service);
    await service.close();
  },
});

async function openCommunityForm(page: Page, service: TestService): Promise<void> {
  await openApp(page, service, "#groups");
  await page.getByRole("button", { name: "Создать" }).click();
  await expect(page.getByRole("button", { name: "Создать сообщество" })).toBeEnabled();
}

const city = (page: Page) => page.getByLabel("Город", { exact: true });
/**
 * Reads the point as the form would submit it. An empty field comes out as 0 and a missing one as
 * NaN, so a lost point doesn't equal a real one.
 */
const pointOf = (page: Page) =>
  page.locator("#groupForm").evaluate((form) => {
    const { lat, lng } = Object.fromEntries(new FormData(form as HTMLFormElement));
    return [lat, lng].map(Number);
  });
const openMap = (page: Page) => page.locator("#groupForm").getByText("Выбрать на карте").click();

test("what the map shows is what the draft brings back, and what founds the community", async ({
  page,
  context,
  places,
  service,
}) => {
  test.slow();
  const library: string[] = [];
  // The listener is set before the app opens, so a library loaded too early is counted as well.
  page.on("request", (request) => void (request.url().includes("leaflet") && library.push(request.url())));
  await service.signIn(context, "Анна");
  await openCommunityForm(page, service);
  await city(page).fill("Каз");
  await page.getByRole("button", { name: "Казань · Татарстан · Россия" }).click();
  expect(places.asked).toEqual(["Каз"]);
  // Choosing a city by its suggestion must cost neither the map library nor a single tile; both
  // are fetched once the map is opened.
  expect([library.length, places.tiles]).toEqual([0, 0]);

  await openMap(page);
  await page.getByRole("button", { name: "Использовать выбранное место" }).click();
  await expect(page.locator("#groupForm .map-area path")).toHaveCount(2);
  await page.locator("#groupForm .map-area").click({ position: { x: 60, y: 250 } });
  const point = await pointOf(page);
  // the point is south-west of the city's centre
  expect(point[0]).toBeGreaterThan(55.6);
  // The upper bounds are the centre itself, 55.7824 and 49.1242, so a click that left the point
  // where it was fails here. The lower ones catch a point that landed far away.
  expect(point[0]).toBeLessThan(55.7824);
  expect(point[1]).toBeGreaterThan(48.9);
  expect(point[1]).toBeLessThan(49.1242);
  // The reload below would race with the saving of the draft without this wait.
  await expect(page.locator("[data-draft-status]")).toHaveText("Черновик группы сохранён на устройстве");

  await page.reload();
  await openCommunityForm(page, service);
  await expect(city(page)).toHaveValue("Казань");
  // Compared without any tolerance: the draft must bring back the same digits, not a point nearby.
  expect(await pointOf(page)).toEqual(point);
  await openMap(page);
  await expect(page.locator("#groupForm .map-area path")).toHaveCount(2);

  await page.getByLabel("Название").fill("Прогулки");
  await page.getByLabel("Тема / направление").fill("Город");
  await page.getByLabel("Описание").fill("По воскресеньям");
  await page.getByRole("button", { name: "Создать сообщество" }).click();
  // The row appears some time after the click, hence the poll. It is compared with the point read
  // before the reload, so a rounding on the way through draft, form or database would show.
  await expect
    .poll(() => service.change(({ one }) => one("select lat, lng, city, country from chats where title = 'Прогулки'")))
    .toEqual({ lat: point[0], lng: point[1], city: "Казань", country: "Россия" });
});

test("a place is taken at the first press, though the point of the profile goes", async ({
  page,
  context,
  service,
}) => {
  test.slow();
  await page.setViewportSize({ width: 390, height: 844 });
  const account = await service.signIn(context, "Анна");
  // Puts a point into the profile before the app opens, so that the post form starts with 55.8 and
  // there is something to give way to the new city.
  service.change(({ run }) =>
    run("update accounts set profile = json_set(profile, '$.lat', 55.8, '$.lng', 49.1) where id = ?", account),
  );
  await openApp(page, service, "#stories");
  await page.getByRole("button", { name: "Опубликовать" }).click();
  const form = page.locator("#postForm");
  await expect(form.locator('[name="lat"]')).toHaveValue("55.8");
  await city(page).fill("Весё");
  // One click has to be enough, although the old point is given up around the same time.
  // Afterwards lat must be 47.09 and no longer 55.8.
  await form.getByRole("button", { name: "Весёлый" }).click();
  await expect(city(page)).toHaveValue(/^Весёлый/);
  await expect(form.locator('[name="lat"]')).toHaveValue("47.09");
});

test("a territory of the profile is found and saved with keys alone", async ({ page, context, service }) => {
  test.slow();
  await service.signIn(context, "Анна");
  await openApp(page, service);
  // The event is sent straight to the button, without Playwright's wait for it to be visible and
  // free to click.
  await page.locator("#profileButton").dispatchEvent("click");
  const row = page.locator(".territory-row").first();
  // the profile contains Russia, where another Berlin exists
  await row.getByLabel("Страна").fill("");
  await row.getByLabel("Город", { exact: true }).focus();
  await page.keyboard.press("Control+A");
  await page.keyboard.type("Берл");
  await expect(row.getByRole("button", { name: "Берлин · Deutschland" })).toBeVisible();
  // skips the suggestion without a map and the city with the same name
  for (let step = 0; step < 3; step += 1) await page.keyboard.press("Tab");
  await page.keyboard.press("Enter");
  // The pressed suggestion goes away, so focus has to return to the field; otherwise somebody
  // without a mouse would lose his place in the form.
  await expect(row.getByLabel("Город", { exact: true })).toBeFocused();
  await expect(row.getByLabel("Страна")).toHaveValue("Германия");
  await page.getByLabel("Уникальный ник").fill("anna");
  await page.locator("#profileForm [type=submit]").press("Enter");
  const saved = () =>
    service.change(({ one }) => one<{ profile: string }>("select profile from accounts where name = 'Анна'"));
  // Until the profile is saved the match fails and is tried again; a missing row counts as an
  // empty profile. Fields not named here are ignored.
  await expect
    .poll(() => JSON.parse(saved()?.profile ?? "{}"))
    .toMatchObject({
      country: "Германия",
      city: "Берлин",
      lat: 52.5109,
      lng: 13.3989,
    });
});

test("a map that doesn't come says so, holds up nothing, and comes when it is opened again", async ({
  browser,
  service,
}) => {
  // Requests that a service worker makes can pass by the routes of the test, so workers are
  // blocked to let leaflet.js be caught.
  const context = await browser.newContext({ serviceWorkers: "block" });
  const page = await context.newPage();
  await service.signIn(context, "Анна");
  let typed = () => {};
  // Hands the promise's resolver to typed. The request for the library hangs until the city is
  // filled in and is aborted after that, so the typing surely happens while the map is still
  // awaited.
  const isTyping = new Promise<void>((done) => (typed = done));
  await context.route("**/leaflet.js", (route) => isTyping.then(() => route.abort()));
  await openCommunityForm(page, service);
  await openMap(page);
  await city(page).fill("Тверь");
  typed();
  const failure = page
    .locator("#groupForm")
    .getByText("Карта временно недоступна. Введите город вручную или выберите подсказку.");
  await expect(failure).toBeVisible();
  // said in the pause
  await expect(failure).toHaveAttribute("aria-live", "polite");
  await context.unroute("**/leaflet.js");
  // The first press closes the area that failed, the second opens it and starts a new attempt, now
  // with the route removed.
  await openMap(page);
  await openMap(page);
  await expect(page.getByRole("link", { name: "OpenStreetMap" })).toBeVisible();
  await expect(failure).toBeHidden();
  await context.close();
});
