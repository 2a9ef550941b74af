import type { Page } from "@playwright/test";
import { openFaultyNetwork } from "./faulty-network";
import { test as base, expect, openApp } from "./service";

/** Whoever begins something that others see him by fills in his profile first; then he goes on with what he has begun. */

const test = base.extend<{ newcomer: Page }>({
  newcomer: async ({ browser, service }, use) => {
    const [anna, boris] = await Promise.all(
      ["Анна", "Борис"].map(async (name) => {
        const context = await browser.newContext({ viewport: { width: 390, height: 844 } });
        const account = await service.signIn(context, name);
        return { account, context, page: await context.newPage() };
      }),
    );
    if (!anna || !boris) throw new Error("nobody");
    await openApp(anna.page, service);
    const place = { country: "Россия", city: "Казань", district: "Советский", lat: null, lng: null, radius: "5" };
    const more = { topic: "Садоводство", description: "Рассада и полив", rules: "", format: "Чат", ...place };
    for (const [title, access] of [
      ["Сад и огород", "open"],
      ["Двор на Лесной", "closed"],
    ]) {
      const body = JSON.stringify({ requestId: access, title, access, ...more });
      await anna.page.evaluate((body) => fetch("/api/groups", { method: "POST", body }), body);
    }
    service.change(({ run }) => run("update accounts set profile = null where id = ?", boris.account));
    const network = await openFaultyNetwork(service);
    await openApp(boris.page, network);
    network.delayMs = 150;
    await boris.page.locator("#modal [data-close]").click();
    await expect(boris.page.locator("#modal")).toBeHidden();
    await use(boris.page);
    await network.close();
    for (const { context } of [anna, boris]) await context.close();
  },
});

async function fillProfile(page: Page): Promise<void> {
  const form = page.locator("#profileForm");
  await expect(form.locator("[name=nickname]")).toBeFocused({ timeout: 30_000 });
  await form.locator("[name=nickname]").fill("boris");
  await form.locator("[name=name]").fill("Борис");
  await form.locator(".territory-country").fill("Россия");
  await form.locator(".territory-city").fill("Пермь");
  await page.getByRole("button", { name: "Сохранить профиль" }).click();
}

const openCatalogue = (page: Page) => page.locator('.bottom [data-route="groups"]').click();
const community = (page: Page, title: string) => page.locator(".community", { hasText: title });
const inChat = (page: Page, title: string) =>
  expect(page.locator(".chat-head")).toContainText(title, { timeout: 30_000 });

test("whoever joins from the catalogue is in the conversation", async ({ newcomer: page }) => {
  await openCatalogue(page);
  await community(page, "Сад и огород").getByRole("button").last().click();
  await page.getByRole("button", { name: "Вступить", exact: true }).click();
  await fillProfile(page);
  await inChat(page, "Сад и огород");
});

test("whoever has filled it in in another window is asked for nothing", async ({ newcomer: page, service }) => {
  await openCatalogue(page);
  await community(page, "Сад и огород").getByRole("button").last().click();
  const other = await page.context().newPage();
  await openApp(other, service);
  // here the form has come by itself
  await other.locator("#profileForm [name=nickname]").focus();
  await fillProfile(other);
  await expect(other.locator("#notice")).toContainText("Профиль сохранён.");
  await page.getByRole("button", { name: "Вступить", exact: true }).click();
  await inChat(page, "Сад и огород");
  await expect(page.locator("#modal")).toBeHidden();
  await expect(page.locator("#profileButton")).toHaveText("Борис");
});

test("an application goes out with its words", async ({ newcomer: page, service }) => {
  await openCatalogue(page);
  await community(page, "Двор на Лесной").getByRole("button").last().click();
  await page.getByLabel("Расскажите о себе").fill("Живу на Лесной");
  await page.getByRole("button", { name: "Подать заявку" }).click();
  await fillProfile(page);
  await expect(page.locator("#notice")).toHaveText("Заявка отправлена создателю", { timeout: 30_000 });
  const notes = service.change(({ all }) => all("select note from members where status = 'pending' and note <> ''"));
  expect(notes).toEqual([{ note: "Живу на Лесной" }]);
});

test("whoever joins from the search is in the conversation", async ({ newcomer: page }) => {
  await page.getByRole("button", { name: "Поиск переписки" }).click();
  await page.locator("#chatSearch").fill("огород");
  await page.getByText("Сад и огород").first().click();
  await page.getByRole("button", { name: "Вступить", exact: true }).click();
  await fillProfile(page);
  await inChat(page, "Сад и огород");
});

for (const name of ["comment", "review"])
  test(`a ${name} on a listing waits in it`, async ({ newcomer: page }) => {
    await page.evaluate(() => {
      location.hash = "market";
    });
    await page.locator("[data-listing]").first().click();
    const form = page.locator(`#${name}Form`);
    const text = form.locator("textarea");
    const stars = form.getByLabel("4 ★");
    if (name === "review") await stars.check();
    await text.fill("Быстро ответили");
    await form.locator("[type=submit]").click();
    await fillProfile(page);
    await expect(text).toHaveValue("Быстро ответили", { timeout: 30_000 });
    if (name === "review") await expect(stars).toBeChecked();
    await form.locator("[type=submit]").click();
    await expect(page.locator("#modal .entry", { hasText: "Быстро ответили" })).toBeVisible();
  });

test("the hour at the master is asked about again, and booked", async ({ newcomer: page }) => {
  await page.goto(`${new URL(page.url()).origin}/beauty.html`);
  const offer = page.locator(".offer").first();
  await offer.getByRole("button", { name: "Свободное время" }).click();
  const hour = offer.locator(".times button").first();
  await hour.click();
  const question = page.locator(".question");
  const text = await question.locator("p").first().innerText();
  await question.getByRole("button", { name: "Записаться" }).click();
  await fillProfile(page);
  await expect(question.locator("p").first()).toHaveText(text, { timeout: 30_000 });
  await question.getByRole("button", { name: "Записаться" }).click();
  await expect(page.locator("#status")).toHaveText(/^Вы записаны/, { timeout: 30_000 });
  await expect(page.locator(".booking")).toHaveCount(1);
  // a reload asks no more
  await page.reload();
  await expect(page.locator(".booking")).toHaveCount(1);
  await expect(question).toHaveCount(0);
});
