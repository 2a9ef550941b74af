/*
 * Browser tests of what a signed-in person finds under "#more", "#places" and "#tariffs", and of
 * the public price page. Steps inside a test build on one another: a form is filled, saved and
 * reloaded, or a choice is changed and the same result read again. Locators are looked up anew at
 * each use, so they follow a page that redraws itself. The last test switches the network off and
 * on to see what survives.
 */
import { expect, openApp, test, untilInstalled } from "./service";

test("a clinic's licence is kept until its owner takes it back", async ({ page, context, service }) => {
  await service.signIn(context, "Анна");
  await openApp(page, service, "#more");
  await page.getByRole("button", { name: "Клиники" }).click();
  const box = page.getByLabel("У организации есть медицинская лицензия");
  const save = page.getByRole("button", { name: "Сохранить данные лицензии" });
  const number = page.getByLabel("ИНН");
  await expect(number).toBeHidden();
  await box.check();
  // The keys are the field labels, so the loop below can fill by them. The five-digit ИНН is there
  // to be refused, and the line break and tags must come back unchanged as plain text.
  const licence = {
    "Юридическое название": "ООО «Осмотр»",
    ИНН: "12345",
    "Номер лицензии": "Л041-00110-77/00000001",
    "Адрес места медицинской деятельности": "Казань, ул. Лесная, 12",
    "Работы и услуги по лицензии": "Терапия\n<b>Педиатрия</b>",
  };
  for (const [label, text] of Object.entries(licence)) await page.getByLabel(label).fill(text);
  await save.click();
  // the browser itself points at the field
  expect(await number.evaluate((field: HTMLInputElement) => field.validity.patternMismatch)).toBe(true);
  await number.fill("1600000012");
  await save.click();
  await expect(page.locator("#main .banner")).toHaveText("Данные сохранены. Проверка ещё не выполнена.");

  // The reload empties the page, so the values below have to come from what was kept.
  await page.reload();
  await expect(box).toBeChecked();
  await expect(page.getByLabel("Работы и услуги по лицензии")).toHaveValue("Терапия\n<b>Педиатрия</b>");
  // a half-written field that nobody sees doesn't hold up the form
  await number.fill("16");
  await box.uncheck();
  await save.click();
  await expect(page.locator("#main .banner")).toHaveText("Проверка реестра ещё не подключена.");
  await expect(box).not.toBeChecked();
});

test("places are searched on the map of the own town", async ({ page, context, service }) => {
  await service.signIn(context, "Анна");
  await openApp(page, service, "#places");
  // Both helpers are functions because the link's address changes with the category and the town;
  // a value read once would go stale.
  const search = () => page.getByRole("link", { name: "Открыть Яндекс Карты" }).getAttribute("href");
  const text = async () => new URL((await search()) ?? "").searchParams.get("text");
  expect(await text()).toBe("Кафе Казань");
  await page.getByRole("button", { name: "Рестораны" }).click();
  await page.getByLabel("Город и район").fill("Уфа & окрестности");
  // An unencoded "&" would end the parameter early and leave "Рестораны Уфа ". This comparison
  // doesn't retry, so the link has to be up to date as soon as the field is filled.
  expect(await text()).toBe("Рестораны Уфа & окрестности");
  // a search has nothing to save, so nobody asks
  await page.getByRole("button", { name: "Чаты" }).click();
  await expect(page.locator(".chat-filters, .inbox-head").first()).toBeVisible();
});

test("whoever looks for the prices of a salon comes from the tariffs to those of a term", async ({
  page,
  context,
  service,
}) => {
  await service.signIn(context, "Анна");
  await openApp(page, service, "#tariffs");
  const prices = page.getByRole("region", { name: "Прайс Beauty" });
  await expect(prices.getByRole("row", { name: /^PRO/ })).toContainText("18 360,00 ₽");
  await prices.getByRole("link", { name: "Состав тарифов и калькулятор" }).click();
  // The text filter also accepts sections that merely mention VIP, hence the last match.
  const vip = page.locator("#plan-cards > section", { hasText: "VIP" }).last();
  await expect(vip).toContainText("27 030,00 ₽");
  await vip.getByText("Состав тарифа").click();
  await page.getByLabel("Срок оплаты").selectOption("1 месяц");
  await expect(vip).toContainText("Этот срок пока не оценён.");
  // The list was opened before the term changed and must still be open afterwards.
  await expect(vip.getByText("Расширенные лимиты — планируются")).toBeVisible();
});

test("an advertiser comes from the prices to what his own placement costs", async ({ page, service }) => {
  await page.goto(`${service.address}/prices.html`);
  await page.getByRole("link", { name: "Сколько стоит реклама" }).click();
  const result = page.locator("#result");
  await expect(result).toHaveText("Итого: 1 400 ₽ · 14 суток по 100 ₽ за 24 часа");
  // One second over the limit of 60.
  await page.getByLabel("Длина видео").fill("61");
  await expect(result).toHaveText("Видео должно быть не длиннее 60 секунд");
  await page.getByLabel("Что показать").selectOption("Текст");
  await expect(page.getByLabel("Длина видео")).toBeHidden();
  await page.getByLabel("Сколько суток").fill("20");
  // Enter in the field must not lose the calculation: 20 × 60 = 1 200.
  await page.getByLabel("Сколько суток").press("Enter");
  await expect(result).toHaveText("Итого: 1 200 ₽ · 20 суток по 60 ₽ за 24 часа");
});

test("whoever reads stays at his place when the connection comes back, and what hadn't loaded comes", async ({
  page,
  context,
  service,
}) => {
  await service.signIn(context, "Анна");
  await openApp(page, service, "#tariffs");
  await untilInstalled(page);
  const top = () => page.evaluate(() => document.querySelector("#main")?.scrollTop);
  const backOnline = () =>
    page.evaluate(() => new Promise<void>((resolve) => addEventListener("quilba-online", () => resolve())));
  await expect(page.getByRole("heading", { name: "Каталог услуг QUILBA" })).toBeVisible();
  await page.locator("#main").evaluate((main) => main.scrollTo(0, 300));
  // A handle holds this very node, whereas a locator would also accept a heading drawn anew. That
  // is how the test notices a page that was rebuilt.
  const heading = await page.locator("#main h1").elementHandle();
  await context.setOffline(true);
  await expect(page.locator("html.quilba-offline")).toBeAttached();
  // Listening starts before the network returns, or the event could be missed. Awaiting it here
  // would block, since nothing is online yet.
  const isBack = backOnline();
  await context.setOffline(false);
  await isBack;
  expect(await top()).toBe(300);
  expect(await heading?.evaluate((one) => one.isConnected)).toBe(true);

  await context.setOffline(true);
  await page.evaluate(() => {
    location.hash = "privacy";
  });
  await expect(page.getByRole("heading", { name: "Не удалось загрузить" })).toBeVisible();
  await context.setOffline(false);
  // Nothing is pressed here: the page that failed to load has to come by itself, and is given half
  // a minute.
  await expect(page.getByRole("heading", { name: "Мои контакты" })).toBeVisible({ timeout: 30_000 });
});
