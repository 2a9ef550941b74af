/*
 * Tests the market as people on a phone use it: searching, favourites, work nearby, links to a
 * listing and publishing. One fixture is a seller who puts listings up through the service, the
 * other a buyer whose page runs over a network that can be slowed or cut. The service's data is
 * changed directly where a test needs an ended session or a closed listing. Several tests hold a
 * line back and then look at what the page shows by itself, so the delays and the timeouts belong
 * together.
 */
import type { Page } from "@playwright/test";
import { type FaultyNetwork, openFaultyNetwork } from "./faulty-network";
import { test as base, expect, openApp, type TestService, untilInstalled } from "./service";

const phone = { viewport: { width: 390, height: 844 }, isMobile: true, hasTouch: true };

interface Seller {
  /** Puts something up, and answers its id. */
  offer(title: string, more?: object): Promise<string>;
}

/**
 * Building the buyer takes the seller first, so the old listings are gone before the two standard
 * ones are added.
 */
const test = base.extend<{ network: FaultyNetwork; boris: Seller; anna: Page }>({
  network: async ({ service }, use) => {
    const network = await openFaultyNetwork(service);
    await use(network);
    await network.close();
  },
  /** Sells. */
  boris: async ({ browser, service }, use) => {
    const context = await browser.newContext();
    await service.signIn(context, "Борис");
    // nothing but what he puts up
    service.change(({ run }) => run("delete from listings"));
    // The seller's page stays on the service's own address, so his offers aren't touched by delays
    // or cuts on the buyer's network.
    const page = await context.newPage();
    await page.goto(`${service.address}/home.html`);
    await use({ offer: (title, more) => offer(page, title, more) });
    await context.close();
  },
  /** Looks for something, over a line of her own. */
  anna: async ({ browser, service, network, boris }, use) => {
    // The order counts, since the feed shows the newest first: the tree stands before the bicycle
    // in the tests.
    await boris.offer("Велосипед", { price: "9000" });
    await boris.offer("Ёлка с игрушками", { price: "700", city: "Тверь" });
    const context = await browser.newContext(phone);
    await service.signIn(context, "Анна");
    const page = await context.newPage();
    await openApp(page, network);
    // Later tests open an address while offline, so the app has to be on the device before the
    // test begins.
    await untilInstalled(page);
    await use(page);
    await context.close();
  },
});

/**
 * Puts a listing up by a request from the page, with harmless defaults. What is given in the last
 * argument is spread in at the end and so wins, for example a price of 9000 over the 1.
 */
async function offer(page: Page, title: string, more = {}): Promise<string> {
  const form = {
    kind: "Продаю",
    category: "Товары",
    seller_type: "personal",
    item_condition: "used",
    rental_period: "unspecified",
    audiences: [],
    publication_days: "30",
    title,
    body: "В хорошие руки",
    price: "1",
    city: "Казань",
    photos: [],
    allow_messages: true,
    allow_calls: true,
    ...more,
  };
  const reply = await page.evaluate(async (body) => {
    const headers = { "content-type": "application/json" };
    return (await fetch("/api/listings", { method: "POST", headers, body })).json();
  }, JSON.stringify(form));
  // A refusal fails here, where its reply can be seen, and not later through an undefined id.
  expect(reply).toMatchObject({ id: expect.any(String) });
  return reply.id;
}

const titles = (page: Page) => page.locator(".listing-title");
const tab = (page: Page, name: string) => page.locator(".section-bar").getByRole("button", { name }).tap();

test("what is offered is found on the device; a favourite is one at once, and after a reload on a slow line", async ({
  anna,
  boris,
  network,
}) => {
  await anna.getByRole("button", { name: "Разделы" }).tap();
  await anna.getByRole("button", { name: "Rozo-vozide" }).tap();
  await expect(titles(anna)).toHaveText(["Ёлка с игрушками", "Велосипед"]);
  await expect(anna.locator(".bottom [data-route=chats]")).toBeHidden();

  // Lower case, a plain е for the ё and a space at the end must still find «Ёлка».
  await anna.getByLabel("Поиск объявлений").fill("елка ");
  await anna.getByRole("button", { name: "Искать" }).tap();
  await expect(titles(anna)).toHaveText(["Ёлка с игрушками"]);
  await anna.getByRole("button", { name: "Сбросить" }).tap();
  await expect(titles(anna)).toHaveCount(2);
  const filters = anna.getByRole("dialog", { name: "Фильтры" });
  await anna.getByRole("button", { name: "Фильтры" }).tap();
  // The same goes for the city: of the two listings just the bicycle is in «Казань», and the
  // button says so before it is pressed. The line over the results then shows the city without the
  // space.
  await filters.getByLabel("Город").fill("казань ");
  await filters.getByRole("button", { name: "Показать 1 объявление" }).tap();
  await expect(titles(anna)).toHaveText(["Велосипед"]);
  await expect(anna.locator(".results-head p")).toHaveText("казань");

  // An answer now takes 1500 ms and the next check waits 1000 ms at most, so the favourite must
  // appear before the service can have answered.
  network.delayMs = 1500;
  await anna.getByRole("button", { name: "В избранное" }).tap();
  await tab(anna, "Избранное");
  await expect(titles(anna)).toHaveText(["Велосипед"], { timeout: 1000 });
  await expect.poll(() => network.calls.filter((call) => call === "POST /api/listing-like").length).toBe(1);
  // the device has an old copy, and shows it first
  await boris.offer("Санки");
  // Longer than the delay, so that the requests sent before have time to be answered before the
  // reload breaks off whatever is under way.
  await anna.waitForTimeout(1600);
  await anna.reload();
  await expect(anna.locator(".market h1")).toHaveText("Избранное");
  await expect(titles(anna)).toHaveText(["Велосипед"]);
  await anna.getByRole("button", { name: "Сбросить" }).tap();
  await tab(anna, "Лента");
  // The new listing comes from the service, while the old copy on the device doesn't have it. Its
  // place at the top shows that the copy was replaced.
  await expect(titles(anna)).toHaveText(["Санки", "Ёлка с игрушками", "Велосипед"]);

  // Back stays where the bar of the app was
  await anna.getByRole("button", { name: "Назад" }).tap();
  await expect(anna.locator(".bottom [data-route=chats]")).toBeVisible();
});

// The points are some 0.1 km, 3 km and hundreds of kilometres from the place of the search. The
// nearer of the two found was put up first, so an order by age would turn them round.
test("work is found near a point, the nearest first", async ({ anna, boris }) => {
  const job = { kind: "Работа", category: "Доставка" };
  await boris.offer("Пешком по центру", { ...job, lat: 55.8, lng: 49.1 });
  await boris.offer("На другом берегу", { ...job, lat: 55.83, lng: 49.1 });
  await boris.offer("В другом городе", { ...job, lat: 56.8, lng: 35.9 });
  await anna.evaluate(() => {
    // The saved search is kept under the account's id, and the test learns that id from the end of
    // another key in the same storage.
    const [owner] = Object.keys(localStorage).flatMap((key) => key.match(/(?<=^quilba-screen-).+/) ?? []);
    const jobs = { geo_mode: "radius", radius: "10", lat: "55.801", lng: "49.1" };
    localStorage.setItem(`quilba-live-search-${owner}`, JSON.stringify({ jobs }));
  });
  await anna.getByRole("button", { name: "Разделы" }).tap();
  await anna.getByRole("button", { name: "Работа рядом" }).tap();
  await expect(anna.locator(".listing-row h3")).toHaveText(["Пешком по центру", "На другом берегу"]);
  await expect(anna.locator(".count")).toHaveText("2 объявления · сначала ближайшие · до 500 последних");
  await anna.getByRole("button", { name: "Акции и предложения" }).tap();
  // This screen isn't bound to the radius: it shows the three jobs and the two listings of the
  // fixture.
  await expect(anna.locator(".listing-row")).toHaveCount(5);
});

/**
 * Goes through the page that confirms a contact, for a new account and for a known one alike. It
 * ends with the press on the last button, so the caller has to wait for what comes next.
 */
async function confirmContact(page: Page, service: TestService, contact: string): Promise<void> {
  // nobody is as quick as a test: the page then offers another way than the one that it stood on
  await expect(page.locator("#start [type=submit]")).toBeEnabled();
  await page.getByLabel("Куда получить подтверждение").selectOption("email");
  await page.getByLabel("Почта или телефон").fill(contact);
  // Asking for all boxes doesn't wait for them to appear, which is one more reason why the form
  // must be ready first.
  for (const box of await page.locator("#start").getByRole("checkbox").all()) await box.check();
  await page.getByRole("button", { name: "Получить код" }).tap();
  // The code is read from the service, so its sending has to be over before it is looked up.
  await expect(page.getByText("Подтверждение действует ещё")).toBeVisible();
  await page.getByLabel("Код из сообщения").fill(service.codeFor(contact));
  await page.getByRole("button", { name: "Подтвердить" }).tap();
}

// The listing named in the link has to survive the way through login, a new contact, two skipped
// steps and a profile form that is reloaded halfway.
test("who is sent a listing and has no account yet ends there", async ({ boris, browser, service }) => {
  const id = await boris.offer("Лодка");
  const context = await browser.newContext(phone);
  const page = await context.newPage();
  await page.goto(`${service.address}/?listing=${id}#market`);
  await page.waitForURL(/\/login/);
  await page.getByRole("link", { name: "Создать новый аккаунт" }).tap();
  await confirmContact(page, service, "vera@mail.example");
  await page.getByRole("button", { name: "Продолжить без резервной почты" }).tap();
  await page.getByRole("link", { name: "Продолжить без PIN" }).tap();

  const form = page.locator("#profileForm");
  await form.getByLabel("Уникальный ник").fill("@vera_k");
  // the phone has killed the page meanwhile
  await page.reload();
  await form.getByLabel("Уникальный ник").fill("@vera_k");
  await form.getByLabel("Имя / название").fill("Вера");
  await form.getByRole("button", { name: "Сохранить профиль" }).tap();
  await expect(page.locator("#modal")).toContainText("Лодка");
  // The id is gone from the address once the listing is open.
  expect(new URL(page.url()).search).toBe("");
  await context.close();
});

test("whose session has ended meanwhile ends at the listing, too, and keeps nothing of it", async ({
  anna,
  boris,
  network,
  service,
}) => {
  const id = await boris.offer("Лодка");
  // The contact is tied to the account first, so that confirming it leads back to the same person
  // and not to a new one. Deleting the sessions ends her login on the service, while her device
  // knows nothing of it.
  service.change(({ run }) => {
    run(
      "insert into logins (contact, account, confirmed) select 'anna@mail.example', id, 1 from accounts where name = 'Анна'",
    );
    run("delete from sessions where account = (select id from accounts where name = 'Анна')");
  });
  // the device answers first, as if she were still signed in
  network.delayMs = 1500;
  await anna.goto(`${network.address}/?listing=${id}#market`);
  await anna.waitForURL(/\/login/);
  network.heal();
  await confirmContact(anna, service, "anna@mail.example");
  await expect(anna.locator("#modal")).toContainText("Лодка");

  // the listing closes first
  await anna.goBack();
  await expect(anna.locator("#modal")).toBeHidden();
  await anna.goBack();
  await expect(anna.getByRole("heading", { name: "Вход в QUILBA" })).toBeVisible();
  // Both storages are turned into one text and searched for the id, so a trace under any key would
  // be found.
  expect(await anna.evaluate((sent) => JSON.stringify([sessionStorage, localStorage]).includes(sent), id)).toBe(false);
});

test("a sent listing waits for the line; one that is gone says so", async ({ anna, boris, network, service }) => {
  const id = await boris.offer("Лодка");
  // The link is opened without a line, so the app itself must come from the device. When the line
  // returns, the listing has to open with no further press.
  await anna.context().setOffline(true);
  await anna.goto(`${network.address}/?listing=${id}#market`);
  await expect(anna.locator("#notice")).toContainText("Нет связи");
  await anna.context().setOffline(false);
  await expect(anna.locator("#modal")).toContainText("Лодка");
  expect(new URL(anna.url()).search).toBe("");

  // This closes all listings, the sent one among them. The notice has to appear in place of the
  // dialog.
  service.change(({ run }) => run("update listings set status = 'closed'"));
  await anna.goto(`${network.address}/?listing=${id}#market`);
  await expect(anna.locator("#notice")).toHaveText("Объявление снято с публикации или недоступно");
  await expect(anna.locator("#modal")).toBeHidden();
});

// The listing is still waiting for the line while a note is being written. It may open after the
// note is saved, and then over the screen where the note appears.
test("a sent listing doesn't take the place of a form, and opens over the screen that this leads to", async ({
  anna,
  boris,
  network,
}) => {
  const id = await boris.offer("Лодка");
  await anna.context().setOffline(true);
  await anna.goto(`${network.address}/?listing=${id}#market`);
  await expect(anna.locator("#notice")).toContainText("Нет связи");
  await anna.getByLabel("Меню приложения").tap();
  await anna.locator("#quickNoteButton").tap();
  const note = anna.locator("#quickNoteForm textarea");
  await note.fill("Купить жилеты");
  // Forgets the earlier requests, so that the one awaited below is known to come after the line's
  // return.
  network.calls.length = 0;
  await anna.context().setOffline(false);
  await expect.poll(() => network.calls).toContain("GET /api/listings");
  // Gives the listing time to push the form aside, should it try to. The text that was typed must
  // still be there.
  await anna.waitForTimeout(500);
  await expect(note).toHaveValue("Купить жилеты");
  await anna.getByRole("button", { name: "Сохранить запись" }).tap();
  await expect(anna.locator("#modal")).toContainText("Лодка");
  await expect(anna.locator("#main")).toContainText("Купить жилеты");
  await expect(anna.getByRole("button", { name: "Написать в QUILBA" })).toBeVisible();
  await anna.getByLabel("Комментарий").fill("Вёсла есть?");
  await anna.getByRole("button", { name: "Опубликовать комментарий" }).tap();
  await expect(anna.locator(".listing-comments")).toContainText("Вёсла есть?");
});

test("whoever publishes a job sees it among the others, whatever he had looked for", async ({ anna, network }) => {
  await anna.goto(`${network.address}/app#jobs`);
  // This search finds nothing and would be left standing. After publishing, the field must be
  // empty and the new job in the list.
  await anna.getByLabel("Город поиска").fill("Тверь");
  await anna.getByRole("button", { name: "Найти", exact: true }).tap();
  await expect(anna.getByText("Пока ничего не найдено")).toBeVisible();
  network.delayMs = 1500;
  await anna.getByRole("button", { name: "Объявление", exact: true }).tap();
  const form = anna.locator("#listingForm");
  // what everybody needs is in view at once, and what isn't says what it is set to
  for (const part of ["Заголовок", "Цена / бюджет", "До 10 фотографий"])
    await expect(form.getByLabel(part)).toBeInViewport();
  await expect(form.locator("summary").first()).toHaveText("Продавец и состояниеПродаю своё / личное");
  // Sending the empty form has to name the missing field to a screen reader and put the cursor
  // there.
  await form.getByRole("button", { name: "Опубликовать" }).tap();
  await expect(form.getByLabel("Заголовок")).toHaveAccessibleDescription("Заполните поле «Заголовок».");
  await expect(form.getByLabel("Заголовок")).toBeFocused();
  await form.getByLabel("Заголовок").fill("Развезти яблоки");
  await form.getByLabel("Описание и условия").fill("Сорок ящиков");
  await form.getByLabel("Цена / бюджет").fill("12000");
  await form.getByLabel("Цена / бюджет").press("Enter");
  await form.getByRole("button", { name: "Опубликовать" }).tap();
  // The exact list proves that the job is there once, though Enter was pressed in the form before
  // the button.
  await expect(anna.locator(".listing-row h3")).toHaveText(["Развезти яблоки"]);
  await expect(anna.getByLabel("Город поиска")).toHaveValue("");
  network.delayMs = 0;
  // of all lists the chosen one is in sight
  for (const route of ["deals", "myposts"]) {
    await anna.goto(`${network.address}/app#${route}`);
    // A ratio of 1 asks for the whole button, not for an edge of it.
    await expect(anna.locator("#main .chat-filters .active")).toBeInViewport({ ratio: 1 });
  }
});
