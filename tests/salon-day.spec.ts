import type { Browser, Page } from "@playwright/test";
import { expect, openApp, type TestService, test } from "./service";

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
  await page.waitForFunction(() => navigator.serviceWorker.controller?.state === "activated");
  await page.goto(`${service.address}/beauty-crm.html`);
  return { page, context };
}

const status = (page: Page) => page.locator("#status");
const section = (page: Page, name: string) => page.locator("#nav a", { hasText: name }).click();
const rows = (page: Page) => page.locator(".records tbody tr");
const agree = (page: Page, name: string) => page.locator(".question").getByRole("button", { name }).click();

/** Fills the form of this kind, and sends it. */
async function write(page: Page, kind: string, fields: Record<string, string>, answer = "Сохранено на сервере") {
  const form = page.locator(`form[data-kind="${kind}"], form#${kind}`).first();
  await expect(form).toBeAttached();
  const fold = page.locator("details", { has: form });
  if ((await fold.count()) > 0 && (await fold.getAttribute("open")) === null) await fold.locator("summary").click();
  for (const [name, value] of Object.entries(fields)) {
    const field = form.locator(`[name=${name}]`);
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
  await vera.goto(`${service.address}/beauty-crm.html`);
  await expect(vera.getByText("Создайте свой бизнес")).toBeVisible();

  // the administrator writes the visits of the day
  await boris.getByRole("link", { name: "CRM" }).click();
  await section(boris, "Клиенты");
  await write(boris, "client", { name: "Мария", phone: "+7 905 000-21-77" });
  await section(boris, "Журнал");
  await boris.locator("#branch").selectOption({ index: 1 });
  const day = new Date().toISOString().slice(0, 8);
  await write(boris, "appointment", {
    staff: "Вера",
    start: `${day}15T10:00`,
    end: `${day}15T11:00`,
    price: "1500.05",
  });
  const clash = { staff: "Вера", start: `${day}15T10:30`, end: `${day}15T11:30`, price: "1500.05" };
  await write(boris, "appointment", clash, "Мастер в это время занят. Выберите другое.");
  await write(boris, "appointment", {
    start: `${day}15T11:00`,
    end: `${day}15T12:00`,
    price: "2000",
    status: "Выполнен",
  });
  await expect(rows(boris)).toHaveText([/10:00.*Мария.*Вера.*Записан/, /11:00.*Мария.*Вера.*Выполнен/]);
  await boris.getByRole("button", { name: "Изменить" }).click();
  await write(boris, "appointment", { status: "Выполнен" });
  await expect(boris.locator(".figures")).toContainText("3 500,05 ₽");

  // what isn't his business he neither sees nor reaches
  await section(boris, "Зарплата");
  await expect(boris.getByText("Расчёт зарплаты доступен владельцу.")).toBeVisible();
  await section(boris, "Настройки");
  await expect(boris.locator("#create-branch, details:has-text('История изменений')")).toHaveCount(0);

  await anna.goto(`${service.address}/beauty-crm.html#salary`);
  await write(anna, "salary", { staff: "Вера", fixed: "30000", percent: "10" });
  // half a kopeck goes up
  await expect(rows(anna)).toContainText("30 350,01 ₽");
  await section(anna, "Настройки");
  await anna.getByText("История изменений").click();
  await expect(anna.getByText("Добавлено: клиент «Мария»")).toBeVisible();

  // who is dismissed reads no client any more, without a network neither
  await section(boris, "Клиенты");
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
  await expect(boris.locator("#content")).not.toBeEmpty();
});
