/*
 * Drives the public side of the beauty pages in a real browser against a running service: a master
 * fills in her card, a client finds it and books. Accounts come from signing in, while services
 * and free hours are written straight into the database, since no test is about creating them.
 * Wherever two devices or two people take part, each has its own page, and what one saves is then
 * looked for on the other. The order of steps matters: a network fault is set before the request
 * that it is to hit, and a page is opened before the change that it must not undo.
 */
import { chromium, type Page } from "@playwright/test";
import { chromiumPath } from "../scripts/machine.mjs";
import { browserArgs } from "../scripts/test-browser.mjs";
import { openFaultyNetwork } from "./faulty-network";
import { expect, test, untilInstalled } from "./service";

test("a client who finds no free hour looks at the master, and books the same service elsewhere", async ({
  page,
  browser,
  context,
  service,
}) => {
  // Each master signs in within a context of her own, because a context holds one set of cookies.
  // The context of the fixture stays free for the client.
  const [salon, other] = [await browser.newContext(), await browser.newContext()];
  const [vera, guzel] = [await service.signIn(salon, "Вера"), await service.signIn(other, "Гузель")];
  const card = await salon.newPage();
  await card.goto(`${service.address}/beauty.html`);
  await card.getByRole("link", { name: "Фото и контакты моей карточки" }).click();
  await card.getByLabel("Телефон для клиентов").fill("8 927 000-11-22");
  await card.getByLabel("Фото специалиста").setInputFiles("service/samples/lake.jpg");
  await card.getByRole("button", { name: "Сохранить" }).click();
  await expect(card.getByText("Карточка сохранена")).toBeVisible();
  await expect(card.getByAltText("Фото специалиста")).toBeVisible();
  // The number comes back in one form: the leading 8 has become +7, and spaces and dashes are
  // gone.
  await expect(card.getByLabel("Телефон для клиентов")).toHaveValue("+79270001122");

  // A day ahead in milliseconds, so that the hour still lies in the future when the client looks.
  const start = Date.now() + 86_400_000;
  service.change(({ run }) => {
    for (const [id, owner, title] of [
      ["full", vera, "Наращивание ресниц"],
      ["free", guzel, "Ресницы, лёгкий объём"],
    ])
      run(
        "insert into beauty_services (id, owner, title, duration, price, created) values (?, ?, ?, 60, 1500, 1)",
        id,
        owner,
        title,
      );
    // Only the service "free" gets an hour, 3,600,000 ms long like its duration of 60 minutes.
    // "full" has none, which is why its offer leads to the waiting list.
    run(
      `insert into beauty_slots (id, owner, service, start, "end") values ('hour', ?, 'free', ?, ?)`,
      guzel,
      start,
      start + 3_600_000,
    );
  });
  await service.signIn(context, "Анна");
  await page.goto(`${service.address}/beauty.html`);
  const offer = (title: string) => page.locator(".offer", { hasText: title });
  await expect(offer("Наращивание ресниц").getByAltText("Фото специалиста")).toBeVisible();
  await offer("Наращивание ресниц").getByRole("link", { name: "Статусы" }).click();
  await expect(page.getByRole("heading", { name: "Вера" })).toBeVisible();
  await expect(page.getByText("Наращивание ресниц · 1 500 ₽")).toBeVisible();
  await page.goBack();
  await offer("Наращивание ресниц").getByRole("link", { name: "Лист ожидания" }).click();
  await expect(page.getByText("Лист ожидания ещё не подключён")).toBeVisible();
  await offer("Ресницы, лёгкий объём").getByRole("button", { name: "Свободное время" }).click();
  await page.locator("[data-book]").click();
  await page.getByRole("button", { name: "Записаться" }).click();
  await expect(page.locator(".booking")).toContainText("Ресницы, лёгкий объём");
});

test("a master changes her card on two devices, and each change holds", async ({ page, context, service }) => {
  await service.signIn(context, "Вера");
  const other = await context.newPage();
  // Both forms are loaded before anything is saved. The second one therefore still shows a card
  // without a phone when it sends the mail address, and would wipe the phone if it sent all its
  // fields as they stand.
  for (const device of [page, other]) await device.goto(`${service.address}/beauty-public-profile.html`);
  const changes = [
    [page, "Телефон для клиентов", "+79270001122"],
    [other, "Почта для клиентов", "vera@example.ru"],
    // after the save the form shows what the server has, and goes on from that
    [page, "Адрес, где вы принимаете", "Казань, Баумана, 38"],
  ] as const;
  for (const [device, field, text] of changes) {
    await device.getByLabel(field).fill(text);
    await device.getByRole("button", { name: "Сохранить" }).click();
    await expect(device.getByText("Карточка сохранена")).toBeVisible();
  }
  for (const [, field, text] of changes) await expect(page.getByLabel(field)).toHaveValue(text);
});

test("a phone number that is taken out after a lost answer stays out, whatever the page reads meanwhile", async ({
  page,
  context,
  service,
}) => {
  // The pages are opened at the address of this network, not of the service, or no fault would
  // reach them.
  const network = await openFaultyNetwork(service);
  await service.signIn(context, "Вера");
  const other = await context.newPage();
  for (const device of [page, other]) await device.goto(`${network.address}/beauty-public-profile.html`);
  const save = (device: Page) => device.getByRole("button", { name: "Сохранить" }).click();
  const phone = page.getByLabel("Телефон для клиентов");
  await phone.fill("+79270001122");
  network.next("POST /api/beauty/card", "broken answer");
  await save(page);
  await expect(page.locator("#status")).toHaveClass("error");
  // The field is empty again, just as it was when the page was loaded. A comparison with that
  // first state would find nothing to send, although the number may have been stored by now.
  await phone.fill("");
  await phone.blur();

  await other.getByLabel("Фото специалиста").setInputFiles("service/samples/lake.jpg");
  await save(other);
  await expect(other.getByText("Карточка сохранена")).toBeVisible();
  // Makes the page read the card again without a reload. The photo from the other device proves
  // that the reading is over, and only then does the empty phone field mean anything.
  await page.evaluate(() => window.dispatchEvent(new Event("quilba-online")));
  await expect(page.getByAltText("Фото специалиста")).toBeVisible();
  await expect(phone).toHaveValue("");
  await save(page);
  await expect(page.getByText("Карточка сохранена")).toBeVisible();
  await other.reload();
  await expect(other.getByAltText("Фото специалиста")).toBeVisible();
  await expect(other.getByLabel("Телефон для клиентов")).toHaveValue("");
  await network.close();
});

test("whoever has looked at one of the masters that he has found comes back to all of them", async ({ service }) => {
  // Playwright switches the back/forward cache off by default, and this can only be changed at
  // launch. So the test starts a browser of its own and has to close it itself.
  const browser = await chromium.launch({
    executablePath: chromiumPath(),
    args: browserArgs,
    ignoreDefaultArgs: ["--disable-back-forward-cache"],
  });
  try {
    const context = await browser.newContext();
    await service.signIn(context, "Анна");
    const page = await context.newPage();
    await page.goto(`${service.address}/beauty.html`);
    // the browser forgets a page that it keeps for Back when a new worker takes over
    await untilInstalled(page);
    await page.locator("#beautySearch [name=q]").fill("укладка");
    await page.getByRole("button", { name: "Найти" }).click();
    await expect(page.locator(".offer")).toHaveCount(1);
    await page.locator(".offer").getByRole("link", { name: "Статусы" }).click();
    await expect(page.getByRole("heading", { name: "Услуги и прайс" })).toBeVisible();
    // The click doesn't wait for the navigation that it starts; the two checks below poll until
    // the list is back.
    await page.getByRole("link", { name: "Назад" }).click({ noWaitAfter: true });
    await expect(page.locator("#beautySearch [name=q]")).toHaveValue("укладка");
    await expect(page.locator(".offer")).toHaveCount(1);
  } finally {
    await browser.close();
  }
});
