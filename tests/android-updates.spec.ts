/*
 * Plays the update of the Android app against a simulated shell, which records each request to it
 * in window.phone.updates.asked. A test publishes a package into the service's data, opens the
 * app, accepts the offer in the dialog, and compares the recorded calls with the digest that
 * publishPackage returned. The package is published before the app opens, so that the offer is
 * there to be pressed. Tests for older shells change the kind of the shell in the open page,
 * before the first press.
 */
import type { Page } from "@playwright/test";
import { publishPackage } from "./android-package";
import { expect, test } from "./native-shell";
import { openChat } from "./recordings";
import { openApp } from "./service";

/** The Android app is updated: from each place that offers it, by every kind of shell. */

const card = (page: Page) => page.locator(".inbox > [data-native-update-banner]");
const dialog = (page: Page) => page.locator("[data-app-update-dialog]");

/** What the shell was asked to install: a path, and the digest that it has to check. */
const asked = (page: Page) => page.evaluate(() => window.phone.updates.asked);

/**
 * Each way starts from the chat list and leads to the dialog, or to a notice if there is nothing
 * to install. Other tests look ways up by name with ?., so a renamed key would skip the step there
 * instead of failing at it.
 */
const ways: Record<string, (page: Page) => Promise<void>> = {
  "the chat list": (page) => card(page).getByRole("button", { name: "Обновить QUILBA" }).click(),
  async "the menu"(page) {
    await page.getByLabel("Меню приложения").click();
    await page.getByRole("button", { name: "Проверить обновление" }).click();
  },
  async "the sections"(page) {
    await page.getByRole("button", { name: "Разделы" }).click();
    // The link's name carries the version, so this way works only with a release 3.1.
    await page.getByRole("link", { name: "Обновить Android до 3.1" }).click();
  },
  async "the page of updates"(page) {
    await page.getByLabel("Меню приложения").click();
    await page.getByRole("link", { name: "Обновление QUILBA" }).click();
    await page.getByRole("link", { name: "Проверить обновление" }).click();
  },
};

for (const [place, open] of Object.entries(ways))
  test(`a new release is fetched, checked and installed from ${place}`, async ({ service, context, page }) => {
    // The extra fields go into mobile-release.json alone. The package holds just the version and
    // its code, so the digest doesn't depend on them.
    const sha256 = publishPackage(service.data, "3.1", 342, { channel: "beta", backgroundCallsReady: false });
    await service.signIn(context, "Анна");
    await openApp(page, service);
    await expect(card(page)).toContainText("Доступно обновление QUILBA 3.1");

    await open(page);
    await expect(dialog(page)).toContainText("Установленная версия Android: 3.0");
    await expect(dialog(page)).toContainText("Тестовая версия QUILBA.");
    await dialog(page).getByRole("link", { name: "Скачать и проверить" }).click();
    await dialog(page).getByRole("link", { name: "Установить обновление" }).click();
    await expect(dialog(page)).toContainText("Продолжите в системном окне Android.");
    // Only the first two calls are compared: fetching and installing are separate requests, and
    // both must name the same path and digest.
    const [prepared, installed] = await asked(page);
    expect([prepared, installed]).toEqual([
      ["prepareAppUpdate", "/quilba-3.1.apk", sha256],
      ["installPreparedAppUpdate", "/quilba-3.1.apk", sha256],
    ]);

    // a press before the account is known only starts the app once more
    await openApp(page, service);
    await page.getByRole("button", { name: "Разделы" }).click();
    await expect(page.locator("[data-installed-version]")).toHaveText(
      "Установленная версия Android: 3.1. Версия актуальна.",
    );
    await page.getByRole("button", { name: "Чаты", exact: true }).click();
    // The list has to be on screen first, as a card that is merely not drawn yet would also count
    // as 0.
    await expect(page.locator(".inbox")).toBeVisible();
    await expect(card(page)).toHaveCount(0);
  });

test("a package that the next one has replaced gives way to it in the open dialog", async ({
  service,
  context,
  page,
}) => {
  publishPackage(service.data, "3.1", 342);
  await service.signIn(context, "Анна");
  await openApp(page, service);
  await ways["the chat list"]?.(page);
  // The release file now names 3.2, while the open dialog still offers 3.1. The first press on the
  // link only brings the new heading, and the second one fetches the package, so the digest to
  // expect is that of 3.2.
  const sha256 = publishPackage(service.data, "3.2", 343);
  const fetchPackage = dialog(page).getByRole("link", { name: "Скачать и проверить" });
  await fetchPackage.click();
  await expect(dialog(page).getByRole("heading")).toHaveText("Обновление Android 3.2");
  await fetchPackage.click();
  await dialog(page).getByRole("link", { name: "Установить обновление" }).click();
  await expect(dialog(page)).toContainText("Продолжите в системном окне Android.");
  expect(await asked(page)).toContainEqual(["installPreparedAppUpdate", "/quilba-3.2.apk", sha256]);
});

test.describe("on a tablet", () => {
  test.use({ viewport: { width: 1280, height: 800 } });

  test("an update waits for the end of a recording", async ({ service, context }) => {
    publishPackage(service.data, "3.1", 342);
    const page = await openChat(context, service);
    await page.getByRole("button", { name: "Записать голосовое сообщение" }).click();
    // Recording has to be under way before the update is asked for, or there would be nothing to
    // wait for.
    await expect(page.locator("#recordVoice")).toHaveAttribute("data-recording", "1");
    await ways["the menu"]?.(page);
    const fetchPackage = dialog(page).getByRole("link", { name: "Скачать и проверить" });
    await fetchPackage.click();
    await expect(dialog(page)).toContainText("Завершите звонок или запись перед обновлением приложения");
    // The refusal comes before the shell is asked for anything. The list is read after the message
    // has appeared, since an empty list any earlier would prove nothing.
    expect(await asked(page)).toEqual([]);
    await dialog(page).getByRole("button", { name: "Закрыть" }).click();
    await page.getByRole("button", { name: "Остановить запись" }).click();
    await expect(page.locator("[data-recording]")).toHaveCount(0);
    await ways["the menu"]?.(page);
    await fetchPackage.click();
    await expect(dialog(page).getByRole("link", { name: "Установить обновление" })).toBeVisible();
  });
});

/**
 * The kind is what the simulated shell is switched to, the name is the call that it then has to
 * receive, and hasDigest tells whether the digest is passed along with the path.
 */
const older = {
  "takes the path alone": { kind: "path", name: "openAppUpdate", hasDigest: false },
  "checks the digest": { kind: "digest", name: "installAppUpdate", hasDigest: true },
} as const;

for (const [habit, { kind, name, hasDigest }] of Object.entries(older))
  test(`a shell that ${habit} does the rest by itself, and the chat list tells how it goes`, async ({
    service,
    context,
    page,
  }) => {
    const sha256 = publishPackage(service.data, "3.1", 342);
    await service.signIn(context, "Анна");
    await openApp(page, service);
    // The kind is handed over as an argument because the function runs in the page, where the
    // test's variables don't exist.
    await page.evaluate((kind) => Object.assign(window.phone.updates, { kind, answer: "refuse" }), kind);
    const update = async () => {
      await card(page).getByRole("button", { name: "Обновить QUILBA" }).click();
      await dialog(page).getByRole("link", { name: "Обновить приложение" }).click();
      await expect(dialog(page)).toHaveCount(0);
    };
    await update();
    // A refused installation leaves the card in place, and its button has to work again for the
    // second round.
    await expect(card(page)).toContainText("Установка отменена. Обновление ещё не установлено.");
    await page.evaluate(() => Object.assign(window.phone.updates, { answer: "install" }));
    await update();
    await expect(card(page)).toHaveCount(0);
    const call = [name, "/quilba-3.1.apk", ...(hasDigest ? [sha256] : [])];
    // The whole list is compared: the refused call, the same call once more, and the
    // acknowledgement with the version code 342. For the shell that takes the path alone, each
    // call is openAppUpdate with /quilba-3.1.apk and nothing else.
    expect(await asked(page)).toEqual([call, call, ["acknowledgeAppUpdate", 342]]);
  });

test("the first shell leads to the phone's browser", async ({ service, context, page }) => {
  publishPackage(service.data, "3.1", 342);
  await service.signIn(context, "Анна");
  await openApp(page, service);
  await page.evaluate(() => Object.assign(window.phone.updates, { kind: "first" }));
  const outside: string[] = [];
  // the shell hands another host to the browser, and stays where it is
  await context.route(/^https:/, (route) => {
    outside.push(route.request().url());
    // An answer of 204 brings no document, so the browser keeps the current page and the dialog
    // can still be read.
    return route.fulfill({ status: 204 });
  });
  await card(page).getByRole("button", { name: "Обновить QUILBA" }).click();
  await dialog(page).getByRole("link", { name: "Обновить приложение" }).click();
  await expect(dialog(page)).toContainText("В браузере дождитесь загрузки");
  // Exactly one request may leave, and only the end of its address is fixed, not the host.
  expect(outside).toEqual([expect.stringMatching(/\/android-update\.html\?start=1$/)]);
});

test("the menu shows and changes what the phone has set", async ({ service, context, page }) => {
  await service.signIn(context, "Анна");
  await openApp(page, service);
  await page.getByLabel("Меню приложения").click();
  const setting = page.locator("[data-automatic-updates]");
  await setting.getByRole("checkbox").uncheck();
  // The word has to appear before the phone is asked, because the value is read once, without
  // retrying. It is read from the shell, as the checkbox alone wouldn't show that the change
  // arrived there.
  await expect(setting).toContainText("Сохранено");
  expect(await page.evaluate(() => window.phone.updates.isAutomatic)).toBe(false);

  await page.getByRole("button", { name: "Настройки уведомлений Android" }).click();
  expect(await page.evaluate(() => window.phone.notifications.opened)).toEqual(["notifications"]);
});

test("without a package nobody is offered one", async ({ service, context, page }) => {
  const noPackage = "У вас актуальная версия QUILBA. Пакет для Android пока не опубликован.";
  await service.signIn(context, "Анна");
  await openApp(page, service);
  await ways["the menu"]?.(page);
  await expect(page.locator("#notice")).toHaveText(noPackage);
  await context.setOffline(true);
  // The same press has to tell a missing network from a missing package. The network comes back
  // before the sections are opened, where the first text is expected again.
  await ways["the menu"]?.(page);
  await expect(page.locator("#notice")).toHaveText(/^Не удалось связаться с сервером/);
  await context.setOffline(false);
  await page.getByRole("button", { name: "Разделы" }).click();
  await expect(page.locator("[data-available-version]")).toHaveText(noPackage);
  await expect(page.locator("[data-version-action]")).toBeHidden();
  await page.getByRole("button", { name: "Чаты", exact: true }).click();
  await expect(page.locator(".inbox")).toBeVisible();
  await expect(card(page)).toHaveCount(0);
});
