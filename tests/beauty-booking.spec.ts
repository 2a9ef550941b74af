/*
 * Plays masters and clients on phone-sized pages: a service is offered, an hour opened, a visit
 * booked, cancelled and reviewed. `openBooking` gives each person a separate browser context, so
 * several can act at once on one service, directly or through a network that loses answers. The
 * tests press what a person would press and then read the database where the page can't show
 * whether something was stored twice. Some states, such as a visit already completed, are written
 * straight into the tables, because the pages alone would not reach them within a test.
 */
import type { Browser, Page } from "@playwright/test";
import { openFaultyNetwork } from "./faulty-network";
import { expect, openApp, type TestService, test, untilInstalled } from "./service";

const phone = { viewport: { width: 390, height: 844 }, isMobile: true, hasTouch: true };

/**
 * `line` is the address the page uses: the service itself unless a faulty network is passed. The
 * account is returned for tests that write rows for this person.
 */
async function openBooking(browser: Browser, service: TestService, name: string, line = service.address) {
  // A fixed time zone keeps the hours independent of the machine: 10:00 entered by the master is
  // read back as 10:00.
  const context = await browser.newContext({ ...phone, timezoneId: "Europe/Moscow" });
  const account = await service.signIn(context, name);
  const page = await context.newPage();
  await openApp(page, { address: line });
  await untilInstalled(page);
  await page.goto(`${line}/beauty.html`);
  // The first offer shows that the catalogue has been drawn, so tests may press at once.
  await expect(page.locator(".offer").first()).toBeVisible();
  return { page, context, account };
}

const booked = "Вы записаны. Визит появился в разделе «Мои записи».";
const status = (page: Page) => page.locator("#status");
/**
 * Looks inside the question only, since a button of the same name may stand on the page behind it.
 */
const agree = (page: Page, name: string) => page.locator(".question").getByRole("button", { name }).click();
const tab = (page: Page, name: string) => page.locator(".sections").getByText(name).click();
const offer = (page: Page, title: string) => page.locator(".offer", { hasText: title });
const hours = (page: Page, title: string) => offer(page, title).locator(".times button");

/**
 * Hours aren't in the catalogue until they are asked for; the wait lets callers press or count
 * them straight away.
 */
async function askForHours(page: Page, title: string) {
  await offer(page, title).getByRole("button", { name: "Свободное время" }).click();
  await expect(hours(page, title).first()).toBeVisible();
}

/** A day from now on, as a field for times holds it. */
const inDays = (days: number, clock: string) =>
  `${new Date(Date.now() + days * 86_400_000).toISOString().slice(0, 10)}T${clock}`;

test("on a line that loses answers a master opens one hour, and one visit is booked, cancelled and booked again", async ({
  browser,
  service,
}) => {
  // Triples the time allowed, as each call of the master's page is delayed by 1.5 seconds and
  // several are repeated.
  test.slow();
  const network = await openFaultyNetwork(service);
  const { page: vera } = await openBooking(browser, service, "Вера", network.address);
  network.delayMs = 1500;

  /** The answer gets lost, and the second press is the same again. */
  async function twice(path: string, press: () => Promise<void>) {
    network.next(`POST /api/beauty/${path}`, "broken answer");
    await press();
    // The second press has to wait for the error. Before it, the page may still be busy with the
    // first.
    await expect(status(vera)).toHaveClass("error", { timeout: 20_000 });
    await press();
  }

  await tab(vera, "Мои услуги и время");
  // The tag in the title must come back as plain characters in the list below, not as markup.
  await vera.locator("#service [name=title]").fill("Маникюр <b>");
  await vera.locator("#service [name=duration]").fill("90");
  await vera.locator("#service [name=price]").fill("1800");
  await twice("services", () => vera.getByRole("button", { name: "Добавить услугу" }).click());
  await expect(status(vera)).toHaveText("Услуга добавлена", { timeout: 20_000 });
  // A list of one expected text also demands exactly one option, so the repeated press has added
  // no second service.
  await expect(vera.locator("#slot option")).toHaveText(["Маникюр <b> · 90 мин · 1 800 ₽"], { timeout: 20_000 });
  await vera.locator("#slot [name=start]").fill(inDays(2, "10:00"));
  await twice("slots", () => vera.getByRole("button", { name: "Открыть время" }).click());
  await expect(vera.locator("#ownSlots p")).toHaveText(/10:00:00 · Открыто/, { timeout: 20_000 });

  network.delayMs = 0;
  const { page: anna } = await openBooking(browser, service, "Анна", network.address);
  const book = async () => {
    // No `first()` here: Playwright refuses to click when several buttons match, so this also
    // requires that a single hour is on offer.
    await hours(anna, "Маникюр").click();
    await agree(anna, "Записаться");
  };
  await askForHours(anna, "Маникюр");
  // The visit is booked but the answer is lost. Anna presses nothing again: the page has to find
  // out for itself and report success.
  network.next("POST /api/beauty/book", "broken answer");
  await book();
  // the page has looked, before she takes a second hour
  await expect(status(anna)).toHaveText(booked, { timeout: 20_000 });
  await expect(anna.locator(".booking")).toContainText("Мастер: Вера · Клиент: Анна");
  network.next("POST /api/beauty/visit-action", "broken answer");
  await anna.getByRole("button", { name: "Отменить" }).click();
  await agree(anna, "Отменить запись");
  await expect(anna.getByText("Предстоящих записей нет")).toBeVisible();
  await expect(anna.locator(".booking")).toContainText("Отменена");
  await tab(anna, "Каталог");
  // Cancelling has to free the hour, or there would be nothing to book here. The cancelled visit
  // stays in the list, hence two.
  await askForHours(anna, "Маникюр");
  await book();
  await expect(status(anna)).toHaveText(booked);
  await expect(anna.locator(".booking")).toHaveCount(2);
  // Going to another tab and back makes the master's page show the hour as it stands now.
  await tab(vera, "Каталог");
  await tab(vera, "Мои услуги и время");
  await expect(vera.locator("#ownSlots p")).toHaveText(/10:00:00 · Занято · Есть подтверждённая запись/);
  const count = (table: string) =>
    service.change(({ one }) => one(`select count(*) as n from ${table} where id not like 'sample-%'`));
  // One service and one hour despite the doubled presses, and two visits: the cancelled one and
  // its successor. Sample rows are left out by their ids.
  expect([count("beauty_services"), count("beauty_slots"), count("beauty_visits")]).toEqual([
    { n: 1 },
    { n: 1 },
    { n: 2 },
  ]);
  await network.close();
});

test("two clients reach for one hour: the other one is told, and sees what is still free", async ({
  browser,
  service,
}) => {
  const people = await Promise.all(["Анна", "Борис"].map((name) => openBooking(browser, service, name)));
  const [anna, boris] = people.map(({ page }) => page) as [Page, Page];
  const title = "Стрижка и укладка";
  // Both open the question about the same hour before either agrees, so Boris confirms a choice
  // that was free when he made it.
  for (const page of [anna, boris]) {
    await askForHours(page, title);
    await hours(page, title).first().click();
  }
  // Counted before Anna agrees, with the contested hour still among them. If 5 were shown, Boris
  // must be left with 4 after his refusal.
  const free = await hours(boris, title).count();
  await agree(anna, "Записаться");
  await expect(status(anna)).toHaveText(/^Вы записаны/);
  await agree(boris, "Записаться");
  await expect(status(boris)).toHaveText("Мастер в это время занят. Выберите другое.");
  await expect(hours(boris, title)).toHaveCount(free - 1);

  // the conversation about it opens, though the master takes no new ones
  service.change(({ run }) =>
    run("update accounts set profile = json_set(profile, '$.allow_messages', 0) where id = 'sample-guzel'"),
  );
  await anna.getByRole("button", { name: "Переписка по записи" }).click();
  await expect(anna.locator("#main")).toContainText("Гузель Ахметова");
  await expect(anna).toHaveURL(/\/app/);
});

test("a review that is being written stays when the network returns and when one looks elsewhere; visits are read offline", async ({
  browser,
  service,
}) => {
  const { page, context, account } = await openBooking(browser, service, "Анна");
  const past = Date.now() - 86_400_000;
  // Puts in a visit that ended yesterday, an hour long and completed, so that the page offers to
  // review it. It borrows the slot, service and master of an existing hour.
  service.change(({ run }) =>
    run(
      `insert into beauty_visits (id, slot, service, client, master, org, start, "end", price, status)
       select 'v1', id, service, ?, owner, 'sample-salon', ?, ?, 2200, 'completed' from beauty_slots limit 1`,
      account,
      past,
      past + 3_600_000,
    ),
  );
  await tab(page, "Мои записи");
  await page.getByRole("button", { name: "Оставить отзыв" }).click();
  await page.locator("#reviewForm textarea").fill("Держится третью неделю");
  await context.setOffline(true);
  await page.getByRole("button", { name: "Сохранить" }).click();
  await expect(status(page)).toHaveClass("error");
  // The failed review is left for another tab and returned to while offline, so its text must be
  // kept outside the form that was removed.
  await tab(page, "Каталог");
  await expect(page.locator(".offer").first()).toBeVisible();
  await tab(page, "Мои записи");
  await context.setOffline(false);
  // Raises the page's own event for a returning network by hand, so the redraw it may cause
  // happens at a known moment, with the text still unsaved.
  await page.evaluate(() => window.dispatchEvent(new Event("quilba-online")));
  await expect(page.locator("#reviewForm textarea")).toHaveValue("Держится третью неделю");
  await page.locator("#reviewForm [name=photo]").setInputFiles("service/samples/lake.jpg");
  await page.getByRole("button", { name: "Сохранить" }).click();
  await expect(status(page)).toHaveText("Сохранено");
  await expect(page.locator("#reviewForm")).toHaveCount(0);
  // The stars were not touched, so the 5 is what the form starts with.
  await expect(page.locator(".booking")).toContainText("Оценка: 5/5 · Держится третью неделю");
  await expect(page.getByAltText("Фото к отзыву")).toBeVisible();
  // another device changes the stars while this one changes the words
  await page.getByRole("button", { name: "Изменить отзыв" }).click();
  // Changes the row behind an open form that still shows 5. Saving only the words must end in 4/5,
  // so the form may not write back stars that nobody altered here.
  service.change(({ run }) => run("update beauty_reviews set rating = 4 where visit = 'v1'"));
  await page.locator("#reviewForm textarea").fill("Держится четвёртую неделю");
  await page.getByRole("button", { name: "Сохранить" }).click();
  await expect(page.locator(".booking")).toContainText("Оценка: 4/5 · Держится четвёртую неделю");
  await expect(page.getByAltText("Фото к отзыву")).toBeVisible();

  // With the network gone, the reloaded page can show the latest words only from what the device
  // has kept.
  await context.setOffline(true);
  await page.reload();
  await expect(page.locator(".booking")).toContainText("Держится четвёртую неделю");
});

test("a photo that was taken back after a try without an answer isn't shown to the master", async ({
  browser,
  service,
}) => {
  const network = await openFaultyNetwork(service);
  const { page, account } = await openBooking(browser, service, "Анна", network.address);
  // Two completed visits, one for each kind of fault. Their ids are built from the slot's id,
  // which the queries below use to find them.
  service.change(({ run }) =>
    run(
      `insert into beauty_visits (id, slot, service, client, master, start, "end", price, status)
       select 'visit-of-' || id, id, service, ?, owner, 1000, 2000, 2200, 'completed' from beauty_slots limit 2`,
      account,
    ),
  );
  await tab(page, "Мои записи");
  const photo = page.locator("#reviewForm [name=photo]");
  // An empty list clears the file field, so `save([])` is the same review with the photo taken
  // back.
  const save = (picture: string[]) =>
    photo.setInputFiles(picture).then(() => page.getByRole("button", { name: "Сохранить" }).click());
  /** Another photo may have arrived with the first try or not. */
  async function takeBackAfter(fault: "outage" | "broken answer") {
    await page.locator("#reviewForm textarea").fill("Держится третью неделю");
    // After an outage the server has seen nothing; after a broken answer it has stored the photo,
    // though the page sees an error both times.
    network.next("POST /api/beauty/review", fault);
    await save(["service/samples/lake.jpg"]);
    await expect(status(page)).toHaveClass("error");
    await save([]);
    await expect(status(page)).toHaveText("Сохранено");
  }
  for (const fault of ["outage", "broken answer"] as const) {
    // The first visit shows a different button once it is reviewed, so `first()` reaches the
    // second visit on the next round.
    await page.getByRole("button", { name: "Оставить отзыв" }).first().click();
    await takeBackAfter(fault);
  }
  const photos = () =>
    service.change(({ all }) => all("select photo from beauty_reviews where visit like 'visit-of-%'"));
  expect(photos()).toEqual([{ photo: null }, { photo: null }]);

  // an earlier one stays as long as none has taken its place
  const change = page.getByRole("button", { name: "Изменить отзыв" }).first();
  const shown = page.locator(".booking").first().getByAltText("Фото к отзыву");
  await change.click();
  await save(["service/samples/lake.jpg"]);
  await expect(shown).toBeVisible();
  await change.click();
  // The replacement didn't arrive, so taking it back must leave the earlier photo alone.
  await takeBackAfter("outage");
  await expect(shown).toBeVisible();
  await change.click();
  // This time the replacement did arrive and pushed out the earlier photo. Taking it back leaves
  // none, since the earlier one is no longer there to return to.
  await takeBackAfter("broken answer");
  await expect(shown).toHaveCount(0);
  expect(photos()).toEqual([{ photo: null }, { photo: null }]);
  await network.close();
});

test("on a phone what was found takes the place of the conditions, and says where nothing was found", async ({
  browser,
  service,
}) => {
  const { page } = await openBooking(browser, service, "Анна");
  await page.getByLabel("Условия поиска").click();
  const town = page.locator("#beautySearch [name=city]");
  await town.fill("Пермь");
  await page.getByRole("button", { name: "Найти" }).click();
  await expect(page.locator("#results")).toContainText("Место поиска: Россия, Пермь.");
  // The field is hidden because the conditions have folded away, which leaves the small screen to
  // the message about the place searched.
  await expect(town).toBeHidden();
});

test("a tab that is pressed before the page works opens as soon as it does", async ({ context, page, service }) => {
  await service.signIn(context, "Вера");
  const network = await openFaultyNetwork(service);
  network.delayMs = 500;
  // Returns as soon as the page begins to arrive, so with 500 ms on each request the press below
  // comes before the scripts can answer it.
  await page.goto(`${network.address}/beauty.html`, { waitUntil: "commit" });
  await page.locator(".sections").getByText("Мои записи").click();
  // `count` doesn't wait, so this proves that no tab was marked at the time of the press. The next
  // check does wait, and finds the pressed tab opened.
  expect(await page.locator("[aria-current]").count()).toBe(0);
  await expect(page.locator("[aria-current]")).toHaveText("Мои записи");
  await expect(page.getByText("Предстоящих записей нет")).toBeVisible();
  // the press has left no step: a reload or Back doesn't meet it again
  await expect(page).toHaveURL(/beauty\.html$/);
  await network.close();
});
