/*
 * Plays the work of a salon with a browser context for each person, so that owner, administrator,
 * master and clients are signed in side by side. The first journey builds everything through the
 * pages, from the founding to a dismissal; the second writes its starting state straight into the
 * store and goes on to rival bookings, stock, a certificate and pay. Amounts run through several
 * sections, so a changed price, percentage or quantity shifts the sums expected further down. A
 * shared helper fills forms and waits for the status line before the next step.
 */
import type { Browser, Page } from "@playwright/test";
import { expect, openApp, type TestService, test, untilInstalled } from "./service";

/** A day of a salon, through the eyes of everybody in it. */

const phone = { viewport: { width: 390, height: 844 }, isMobile: true, hasTouch: true };
const desk = { viewport: { width: 1280, height: 800 } };

/** Somebody who can be called by a nickname, in the CRM and cabinet of the salon. */
async function arrive(browser: Browser, service: TestService, name: string, nickname: string, screen: object) {
  const context = await browser.newContext({ ...screen, timezoneId: "Europe/Moscow" });
  const account = await service.signIn(context, name);
  service.change(({ run }) => run("update accounts set nickname = ? where id = ?", nickname, account));
  const page = await context.newPage();
  await openApp(page, service);
  await untilInstalled(page);
  await page.goto(`${service.address}/beauty-crm.html`);
  return { page, context, account };
}

const dayMs = 86_400_000;
/**
 * The date is that of UTC, while the pages run on Moscow time, three hours ahead. Between midnight
 * and three in Moscow dayAfter(1) is therefore the current day there, but its 10:00 is still to
 * come, and dayAfter(-1) is past in any case.
 */
const dayAfter = (days: number) => new Date(Date.now() + days * dayMs).toISOString().slice(0, 10);

const status = (page: Page) => page.locator("#status");
async function section(page: Page, name: string): Promise<void> {
  await page.locator("#nav a", { hasText: name }).click();
  // the page draws it a moment after the press
  await expect(page.locator("#nav [aria-current]")).toContainText(name);
}
const rows = (page: Page) => page.locator(".records tbody tr");
const agree = (page: Page, name: string) => page.locator(".question").getByRole("button", { name }).click();

/** Fills the form of this kind, and sends it. */
async function write(page: Page, kind: string, fields: Record<string, string>, answer = "Сохранено на сервере") {
  const form = page.locator(`form[data-kind="${kind}"], form#${kind}`).first();
  // Attached is enough, as the form may lie in a closed fold. This wait has to come first: count()
  // below doesn't wait, and on a page not yet drawn it would find no fold to open.
  await expect(form).toBeAttached();
  const fold = page.locator("details", { has: form });
  // A press on the summary of an open fold would close it; the attribute is null while the fold is
  // closed.
  if ((await fold.count()) > 0 && (await fold.getAttribute("open")) === null) await fold.locator("summary").click();
  for (const [name, value] of Object.entries(fields)) {
    const field = form.locator(`[name=${name}]`);
    // selectOption takes a value or a label, so callers can write "Вера" without knowing her id.
    if (await field.evaluate((element) => element instanceof HTMLSelectElement)) await field.selectOption(value);
    else await field.fill(value);
  }
  await form.locator("button").first().click();
  await expect(status(page)).toHaveText(answer);
}

test("a salon is founded, its people come, and the administrator who is dismissed reads no client any more", async ({
  browser,
  service,
}) => {
  test.slow();
  const { page: anna } = await arrive(browser, service, "Анна", "anna", desk);
  const { page: boris, context: ofBoris } = await arrive(browser, service, "Борис", "boris", phone);
  const { page: vera } = await arrive(browser, service, "Вера", "vera", phone);

  // the owner founds it, and calls her people
  await anna.getByLabel("Название").fill("Студия «Верба»");
  await anna.getByRole("button", { name: "Создать организацию" }).click();
  await section(anna, "Настройки");
  await write(anna, "create-branch", { title: "На Баумана", address: "Казань, ул. Баумана, 38" }, "Объект добавлен");
  await write(anna, "catalog", { title: "Стрижка", price: "1500.05", duration: "60" });
  await anna.getByRole("link", { name: "Сотрудники, приглашения и роли" }).click();
  await anna.getByRole("button", { name: "Студия «Верба»" }).click();
  await write(anna, "invite", { nickname: "@boris", role: "manager" }, "Сохранено");
  await write(anna, "invite", { nickname: "vera", role: "master" }, "Сохранено");
  for (const page of [boris, vera]) {
    await page.getByRole("link", { name: "Мои организации и приглашения" }).click();
    await page.getByRole("button", { name: "Принять" }).click();
    await page.getByRole("button", { name: "Студия «Верба»" }).click();
    await expect(page.getByText("Казань, ул. Баумана, 38")).toBeVisible();
  }
  await expect(vera.getByRole("link", { name: "CRM" })).toHaveCount(0);
  // A missing link alone wouldn't keep her out, so she opens the address itself, and is offered a
  // business of her own instead of this salon.
  await vera.goto(`${service.address}/beauty-crm.html`);
  await expect(vera.getByText("Создайте свой бизнес")).toBeVisible();

  // the administrator writes down the visits of yesterday
  await boris.getByRole("link", { name: "CRM" }).click();
  await section(boris, "Клиенты");
  await write(boris, "client", { name: "Мария", phone: "+7 905 000-21-77" });
  await section(boris, "Журнал");
  await boris.locator("#branch").selectOption({ index: 1 });
  const day = dayAfter(-1);
  // the only service says what it costs, and how long it takes
  await write(boris, "appointment", { staff: "Вера", start: `${day}T10:00` });
  // The first visit starts at 10:00 and takes the 60 minutes of the service, so 10:30 falls into
  // it. The next one starts at 11:00 sharp and is accepted: an end and a start may touch.
  const clash = { staff: "Вера", start: `${day}T10:30`, end: `${day}T11:30`, price: "1500.05" };
  await write(boris, "appointment", clash, "Мастер в это время занят. Выберите другое.");
  await write(boris, "appointment", {
    start: `${day}T11:00`,
    end: `${day}T12:00`,
    price: "2000",
    status: "Выполнен",
  });
  await expect(rows(boris)).toHaveText([/10:00.*Мария.*Вера.*Записан/, /11:00.*Мария.*Вера.*Выполнен/]);
  await boris.getByRole("button", { name: "Изменить" }).click();
  await write(boris, "appointment", { status: "Выполнен" });
  // Both visits are done by now: 1 500,05 from the service and 2 000 entered by hand.
  await expect(boris.locator(".figures")).toContainText("3 500,05 ₽");

  // what isn't his business he neither sees nor reaches
  await section(boris, "Зарплата");
  await expect(boris.getByText("Расчёт зарплаты доступен владельцу.")).toBeVisible();
  await section(boris, "Настройки");
  await expect(boris.locator("#create-branch, details:has-text('История изменений')")).toHaveCount(0);

  await anna.goto(`${service.address}/beauty-crm.html#salary`);
  await anna.locator("#month").fill(day.slice(0, 7));
  // Ten percent of the 3 500,05 ₽ is 350,005 ₽, which becomes 350,01 and with the fixed 30 000
  // gives 30 350,01 ₽.
  await write(anna, "salary", { staff: "Вера", fixed: "30000", percent: "10" });
  // half a kopeck goes up
  await expect(rows(anna)).toContainText("30 350,01 ₽");
  await section(anna, "Настройки");
  await anna.getByText("История изменений").click();
  await expect(anna.getByText("Добавлено: клиент «Мария»")).toBeVisible();

  // who is dismissed reads no client any more, without a network neither
  await section(boris, "Клиенты");
  // He must have seen the client on this device first, or her absence after the dismissal would
  // prove nothing.
  await expect(rows(boris)).toContainText("Мария");
  await anna.getByRole("link", { name: "Сотрудники, приглашения и роли" }).click();
  await anna.getByRole("button", { name: "Студия «Верба»" }).click();
  await anna.locator(".lines > p", { hasText: "Борис" }).getByRole("button", { name: "Отозвать доступ" }).click();
  await agree(anna, "Отозвать доступ");
  await expect(anna.getByText("Доступ отозван")).toBeVisible();
  // the device reads the list of organisations by itself
  await boris.evaluate(() => fetch("/api/beauty-business/list"));
  await ofBoris.setOffline(true);
  await boris.reload();
  await expect(boris.getByText("Мария")).toHaveCount(0);
  // A blank page would show no client either, so something has to be drawn.
  await expect(boris.locator("#content")).not.toBeEmpty();
});

test("two clients and the administrator reach for one hour, and all sums of the day agree", async ({
  browser,
  service,
}) => {
  test.slow();
  const { page: boris, account: borisId } = await arrive(browser, service, "Борис", "boris", desk);
  const { page: vera, account: veraId } = await arrive(browser, service, "Вера", "vera", phone);
  const clients = [
    await arrive(browser, service, "Галина", "galina", phone),
    await arrive(browser, service, "Дина", "dina", phone),
  ].map(({ page }) => page) as [Page, Page];
  const { page: anna, account: annaId } = await arrive(browser, service, "Анна", "anna", desk);
  service.change(({ run }) => {
    run("insert into beauty_orgs (id, title, owner, created) values ('salon', 'Студия «Ива»', ?, 1)", annaId);
    run("insert into beauty_branches (id, org, title, address) values ('baumana', 'salon', 'На Баумана', 'Казань')");
    run("insert into beauty_members values ('salon', ?, 'manager', 'accepted')", borisId);
    run("insert into beauty_members values ('salon', ?, 'master', 'accepted')", veraId);
    run(
      `insert into beauty_services (id, owner, org, branch, title, duration, price, created)
       values ('colour', ?, 'salon', 'baumana', 'Окрашивание в один тон', 60, 5400, 1)`,
      veraId,
    );
    // Pay in these payloads is in kopecks, so 3_000_000 is 30 000 ₽, while the 5400 of the service
    // above is in whole roubles and shows as 5 400,00 ₽.
    for (const [id, kind, payload] of [
      ["maria", "client", { name: "Мария", phone: "", note: "", marketingConsent: false }],
      ["cut", "catalog", { title: "Стрижка", type: "service", price: 150_000, duration: 60, category: "" }],
      ["pay", "salary", { staff: veraId, fixed: 3_000_000, percent: 10 }],
    ] as const)
      run(
        "insert into crm_records (id, org, kind, version, payload) values (?, 'salon', ?, 1, ?)",
        id,
        kind,
        JSON.stringify(payload),
      );
    // Quantities are in thousandths of a gram, and the cost is in kopecks per gram: 100000 is 100
    // g in stock, 60500 is 60,5 g for one visit, 250 is 2,50 ₽. After one completed visit 39,5 g
    // must be left.
    run("insert into stock_items values ('dye', 'salon', 'Краска', 'г', 'consumable', 0)");
    run("insert into stock_balances values ('dye', 'baumana', 100000)");
    run("insert into stock_recipes values ('salon', 'online', 'colour', 'dye', 60500, 250)");
  });

  // the master opens two hours
  const day = dayAfter(1);
  await vera.goto(`${service.address}/beauty.html`);
  await vera.locator("#manage").click();
  for (const clock of ["10:00", "12:00"]) {
    await vera.locator("#slot [name=start]").fill(`${day}T${clock}`);
    await vera.getByRole("button", { name: "Открыть время" }).click();
    await expect(vera.locator("#ownSlots")).toContainText(clock);
  }

  // three people want the first of them
  const offer = (page: Page) => page.locator(".offer", { hasText: "Студия «Ива»" });
  const hour = (page: Page, clock: string) => offer(page).locator(".times button", { hasText: clock });
  for (const client of clients) {
    await client.goto(`${service.address}/beauty.html`);
    await client.locator("#beautySearch [name=q]").fill("Студия «Ива»");
    await client.getByRole("button", { name: "Найти" }).click();
    await offer(client).getByRole("button", { name: "Свободное время" }).click();
    await hour(client, "10:00").click();
  }
  await boris.goto(`${service.address}/beauty-crm.html?branch=baumana`);
  await boris.locator("#month").fill(day.slice(0, 7));
  const form = boris.locator("form[data-kind=appointment]");
  await form.locator("[name=staff]").selectOption("Вера");
  // 10:30 to 11:30 overlaps the open hour from 10:00 to 11:00 without sharing its start, so
  // comparing the starts alone wouldn't reveal the conflict.
  await form.locator("[name=start]").fill(`${day}T10:30`);
  await form.locator("[name=end]").fill(`${day}T11:30`);
  await form.locator("[name=price]").fill("1500");
  // The three presses start while this array is built; Promise.all just waits for them.
  const presses = [...clients.map((client) => agree(client, "Записаться")), form.locator("[type=submit]").click()];
  await Promise.all(presses);
  // Each pattern is the success of the person at the same place: the two clients, then Boris. The
  // text is read once a final answer has appeared, and a busy master counts as false, so exactly
  // one true must remain, whoever wins.
  const answers = [/^Вы записаны/, /^Вы записаны/, /^Сохранено/].map(async (won, index) => {
    const line = status([...clients, boris][index] as Page);
    await expect(line).toHaveText(/^Вы записаны|^Сохранено|^Мастер в это время занят/);
    return won.test(await line.innerText());
  });
  expect((await Promise.all(answers)).filter(Boolean)).toHaveLength(1);

  // one of them takes the other hour, and the salon ends that visit once it has begun
  const [galina] = clients;
  await galina.locator("#catalog").click();
  await offer(galina).getByRole("button", { name: "Свободное время" }).click();
  // Gone whoever won, since a visit of Boris's from 10:30 takes half of this hour too.
  await expect(hour(galina, "10:00")).toHaveCount(0);
  await expect(offer(galina).locator(".times").getByRole("heading")).toHaveCount(1);
  await hour(galina, "12:00").click();
  await agree(galina, "Записаться");
  await expect(status(galina)).toHaveText(/^Вы записаны/);
  await boris.reload();
  await boris.locator("#month").fill(day.slice(0, 7));
  // Found by its clock, which stays 12:00 when the visit moves by whole days. The locator is
  // looked up anew at each use, so it also serves after the reloads.
  const visit = rows(boris).filter({ hasText: "12:00" });
  await expect(visit).toHaveText(/Галина.*Окрашивание в один тон.*Вера.*5\s400,00.*Онлайн/);
  const complete = async () => {
    await visit.getByRole("button", { name: "Завершить" }).click();
    await agree(boris, "Завершить");
  };
  // An array of one text allows no second button: a visit that hasn't begun can't be completed.
  await expect(visit.getByRole("button")).toHaveText(["Отменить"]);
  // Two days back turn tomorrow into yesterday. Start and end move alike, so the visit keeps its
  // length, and the month is worked out anew because yesterday may lie in an earlier one.
  service.change(({ run }) =>
    run(`update beauty_visits set start = start - @ms, "end" = "end" - @ms`, { ms: 2 * dayMs }),
  );
  const month = dayAfter(-1).slice(0, 7);
  await boris.reload();
  await boris.locator("#month").fill(month);
  await complete();
  await expect(visit).toContainText("Выполнен");
  // Whoever got the first hour adds nothing, as that visit isn't completed.
  await expect(boris.locator(".figures")).toContainText("5 400,00 ₽");

  await section(boris, "Товары");
  await expect(boris.locator("#content")).toContainText("39,5 г");
  // 60.5 g for 2.50 ₽ each
  await expect(boris.locator("#content")).toContainText("151,25 ₽");
  // the next one pays with a certificate
  await section(boris, "Клиенты");
  await write(
    boris,
    "create-wallet",
    { kind: "certificate", title: "Новогодний", initial: "1500.3", expires: "2099-12-31" },
    "Выпуск сохранён",
  );
  // 1 500,30 less 1 500,05 leaves 0,25 ₽, which rounding to roubles would lose.
  await write(boris, "wallet-move", { quantity: "1500.05", reason: "Стрижка" }, "Операция сохранена");
  await expect(boris.locator("#content")).toContainText("Сертификат · Новогодний0,25 ₽");
  await anna.goto(`${service.address}/beauty-crm.html#salary`);
  await anna.locator("#month").fill(month);
  // The fixed 30 000 and ten percent of 5 400, which is 540.
  await expect(rows(anna)).toContainText("30 540,00 ₽");
  await section(anna, "Продажи");
  // A single pattern demands a single row, so the certificate must not appear as a sale.
  await expect(rows(anna)).toHaveText(/Окрашивание в один тон.*1.*5\s400,00/);
});
