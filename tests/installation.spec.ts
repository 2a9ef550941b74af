/*
 * Browser tests that follow a visitor from the public pages to an installed app, on an Android
 * phone, an iPhone, a computer and inside the Android shell. Most begin by publishing a package
 * into the test service's data and then check what the home, download and update pages say, link
 * to and really download. Publishing again, spoiling the release or cutting the network while a
 * page is open shows how the pages cope. Publishing therefore has to come before the page that is
 * meant to see it, and waiting for a download before the action that causes it.
 */
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Locator, Page } from "@playwright/test";
import { publishPackage } from "./android-package";
import { insideShell } from "./native-shell";
import { expect, openApp, type TestService, test } from "./service";

/** From the site to the installed app, by what the pages say. */

const phone = { viewport: { width: 390, height: 844 }, isMobile: true, hasTouch: true };
const android =
  "Mozilla/5.0 (Linux; Android 14; Pixel 8) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/156.0.0.0 Mobile Safari/537.36";
const iphone =
  "Mozilla/5.0 (iPhone; CPU iPhone OS 17_5 like Mac OS X) AppleWebKit/605.1.15 (KHTML, like Gecko) Version/17.5 Mobile/15E148 Safari/604.1";

/** The sign-in page, from "Начать общаться" to the chats. */
async function signUp(page: Page, service: TestService): Promise<void> {
  await page.getByLabel("Почта или телефон").fill("nina@mail.example");
  await page.getByRole("checkbox").first().check();
  await page.getByRole("checkbox").nth(1).check();
  await page.getByRole("button", { name: "Получить код" }).click();
  // The code is asked from the service only once this form is shown, because before that there may
  // be none to read.
  await expect(page.locator("#verify")).toBeVisible();
  await page.locator('[name="code"]').fill(service.codeFor("nina@mail.example"));
  await page.getByRole("button", { name: "Подтвердить" }).click();
  await page.getByRole("button", { name: "Продолжить без резервной почты" }).click();
}

test.describe("on an Android phone", () => {
  // Screen, touch and user agent are set together, so the pages meet a whole phone and not just a
  // narrow window.
  test.use({ ...phone, userAgent: android });

  test("the site gives the package, and the download page says what comes next", async ({ page, service }) => {
    // Has to happen before the page opens, since the link is looked for by the version in its
    // name.
    publishPackage(service.data, "3.1", 342);
    await page.goto(`${service.address}/home.html`);
    const link = page.getByRole("link", { name: "Скачать приложение Android 3.1" });
    // Waiting and clicking start together: a download that begins at once would be missed if the
    // wait came after the click.
    const [fromHome] = await Promise.all([page.waitForEvent("download"), link.click()]);
    expect(fromHome.suggestedFilename()).toBe("QUILBA-Android.apk");

    await page.goto(`${service.address}/download.html`);
    await expect(page.locator("#androidStatus")).toHaveText("Android 7 и новее · версия 3.1 · 1 МБ");
    const button = page.getByRole("link", { name: "Скачать приложение" });
    // The button has to be on the first screen of the phone, without scrolling.
    await expect(button).toBeInViewport();
    const [download] = await Promise.all([page.waitForEvent("download"), button.click()]);
    // The test package is plain JSON, so its text proves that the right release arrived and not
    // merely some file of that name.
    expect(await readFile(await download.path(), "utf8")).toBe(JSON.stringify({ version: "3.1", versionCode: 342 }));
    await expect(page.locator("#status")).toContainText("откройте загруженный APK");
    // another press fetches nothing
    const again = page.waitForEvent("download", { timeout: 1000 }).catch(() => null);
    // The forced click skips the checks that the link is ready to be pressed, so the press is made
    // even if the page has blocked it. A wait that ends after one second becomes null, which here
    // means that no second download began.
    await button.click({ force: true });
    expect(await again).toBeNull();
  });

  test("without a package the site leads to the page that says so", async ({ page, service }) => {
    await page.goto(`${service.address}/home.html`);
    // No package was published in this test, so the same link leads to the download page instead
    // of giving a file.
    await page.getByRole("link", { name: "Скачать приложение Android" }).click();
    await expect(page.locator("#androidStatus")).toHaveText(
      "Приложение для Android пока не опубликовано. QUILBA работает и в браузере.",
    );
    await expect(page.locator("#apk")).toBeHidden();
  });
});

test.describe("on an iPhone", () => {
  test.use({ ...phone, userAgent: iphone });

  test("the site leads to the steps in Safari", async ({ page, service, context }) => {
    // Granted beforehand, so that the copy button isn't refused the clipboard.
    await context.grantPermissions(["clipboard-read", "clipboard-write"]);
    await page.goto(`${service.address}/home.html`);
    await page.getByRole("link", { name: "Добавить на iPhone или iPad" }).click();
    await expect(page.getByRole("heading", { name: "Установить QUILBA на iPhone" })).toBeInViewport();
    await expect(page.locator(".steps li").nth(2)).toContainText("На экран Домой");
    await page.getByRole("button", { name: "Скопировать адрес для Safari" }).click();
    await expect(page.locator("#installStatus")).toContainText("Адрес скопирован.");
    // what is put on the home screen opens the app
    await page.goto(await page.getByLabel("Адрес QUILBA для Safari").inputValue());
    // The copied address leads someone who isn't signed in to the sign-in page, and the manifest
    // is read from there.
    await page.waitForURL("**/login*");
    // Fetched inside the page, where the link's address is already resolved to a full one.
    const manifest = await page.evaluate(async () => {
      const link = document.querySelector<HTMLLinkElement>('[rel="manifest"]');
      return (await fetch(link?.href ?? "")).json();
    });
    // An icon on the home screen opens "/app" in a window without browser controls.
    expect([manifest.start_url, manifest.display]).toEqual(["/app", "standalone"]);
  });
});

test("on a computer the site leads to the browser's question, and into the chats", async ({ page, service }) => {
  await page.goto(`${service.address}/home.html`);
  await page.getByRole("link", { name: "Установить на компьютер" }).click();
  const button = page.getByRole("button", { name: "Установить веб-приложение" });
  // Pressed before the browser has offered an installation, so all the page can do is explain the
  // way through the menu. The same button is pressed again below, once the offer has come.
  await button.click();
  await expect(page.locator("#installHelp")).toContainText("Откройте меню браузера");
  // A test can't count on the browser making this offer, so an ordinary event is given the two
  // members that the page needs from it: a prompt that does nothing and a choice that is already
  // "accepted".
  await page.evaluate(() => {
    const question = { prompt: async () => undefined, userChoice: Promise.resolve({ outcome: "accepted" }) };
    window.dispatchEvent(Object.assign(new Event("beforeinstallprompt", { cancelable: true }), question));
  });
  await button.click();
  await expect(page.locator("#installStatus")).toHaveText("Установка подтверждена. Найдите QUILBA на главном экране.");
  await expect(button).toBeHidden();

  await page.getByRole("link", { name: "КВИЛБА" }).click();
  await page.getByRole("link", { name: "Начать общаться" }).click();
  // a newcomer registers, and no list of accounts is spoken of where there is none
  await expect(page.getByRole("heading", { name: "Регистрация в QUILBA" })).toBeVisible();
  await expect(page.getByText("Сохранённый аккаунт выбирайте в списке.")).toBeHidden();
  // Chosen first, because the steps that follow sign up with a mail address.
  await page.getByLabel("Куда получить подтверждение").selectOption("Почта");
  await signUp(page, service);
  await page.getByRole("link", { name: "Продолжить без PIN" }).click();
  await expect(page.locator(".inbox")).toBeVisible();
  // who is signed in comes from the site right into the app
  await page.goto(`${service.address}/home.html`);
  // The session from the sign-up still holds, so no sign-in form comes in between.
  await page.getByRole("link", { name: "Войти" }).click();
  await expect(page.locator(".inbox")).toBeVisible();
});

/**
 * The parts of a release that the spoiled ones share. Size and checksum are left out, and those
 * that need them add their own.
 */
const release = { url: "/quilba-3.1.apk", version: "3.1", versionCode: 342 };

/**
 * Each key completes a test title and each function does the damage. Three of them answer the
 * browser's requests in place of the service; the last writes a release file into the service's
 * data. Its address begins with "//", so although it looks like a path it names another host.
 */
const spoiled: Record<string, (service: TestService, page: Page) => unknown> = {
  missing: (_, page) => page.route("**/*.apk", (route) => route.fulfill({ status: 404 })),
  "of another size": (_, page) =>
    page.route("**/mobile-release.json", (route) =>
      route.fulfill({ json: { ...release, size: 5, sha256: "a".repeat(64) } }),
    ),
  "an HTML page": (_, page) => page.route("**/*.apk", (route) => route.fulfill({ contentType: "text/html", body: "" })),
  "outside the server": ({ data }) =>
    writeFile(join(data, "mobile-release.json"), JSON.stringify({ ...release, url: "//other.example/quilba-3.1.apk" })),
};

/**
 * In both pairs the first text belongs to the update page and the second to the download page.
 */
const failed = ["Приложение пока не обновлено.", "Не удалось проверить сборку."] as const;
// the service itself offers nothing then
const nothing = ["Пакет для Android пока не опубликован.", "Приложение для Android пока не опубликовано."] as const;

for (const [fault, spoil] of Object.entries(spoiled)) {
  // The choice hangs on the exact key, so renaming "outside the server" above without changing it
  // here would make that test expect the wrong messages.
  const [onUpdatePage, onDownloadPage] = fault === "outside the server" ? nothing : failed;
  test(`no page offers a package that is ${fault}`, async ({ page, service }) => {
    publishPackage(service.data, "3.1", 342);
    // The damage comes after publishing, so that it isn't overwritten, and before the first page
    // opens, so that no page sees the good release.
    await spoil(service, page);
    // With "start=1" the page begins the download by itself when the release is good, which makes
    // this the strictest place to see that nothing is fetched.
    await page.goto(`${service.address}/android-update.html?start=1`);
    await expect(page.locator("#status")).toContainText(onUpdatePage);
    await expect(page.locator("#download")).toBeHidden();
    // No address means that the transfer wasn't even begun.
    expect(await page.locator("#transfer").getAttribute("src")).toBeNull();

    await page.goto(`${service.address}/download.html`);
    await expect(page.locator("#androidStatus")).toContainText(onDownloadPage);
    await expect(page.locator("#apk")).toBeHidden();

    // Waits until the page has stopped asking the network. The link could hold this address before
    // the release is looked at, and an earlier check would then prove nothing.
    await page.goto(`${service.address}/home.html`, { waitUntil: "networkidle" });
    await expect(page.locator("[data-android-download]")).toHaveAttribute("href", "/download.html#android");
  });
}

test("the update page asks for a package once, whoever opens it", async ({ page, service }) => {
  publishPackage(service.data, "3.1", 342);
  const address = `${service.address}/android-update.html?start=1`;
  // Opening the page is what starts the download here, so the wait has to begin before the
  // navigation.
  const [download] = await Promise.all([page.waitForEvent("download"), page.goto(address)]);
  expect(download.suggestedFilename()).toBe("quilba-3.1.apk");
  // Set up before the reload for the same reason; two seconds without a download give null.
  const again = page.waitForEvent("download", { timeout: 2000 }).catch(() => null);
  await page.reload();
  await expect(page.locator("#status")).toContainText("Обновление уже запрашивали.");
  expect(await again).toBeNull();
});

test("a package that was replaced under an open page is never what the visitor is left with", async ({
  page,
  context,
  service,
}) => {
  // Makes rising version codes out of the names: "3.1" becomes "301" and then 301, "3.4" becomes
  // 304. It works for names with a single dot.
  const offers = (version: string) => publishPackage(service.data, version, Number(version.replace(".", "0")));
  // Returns the download whether or not it succeeds, so the caller decides which outcome is right.
  const press = async (button: Locator) => {
    const [download] = await Promise.all([page.waitForEvent("download"), button.click()]);
    return download;
  };
  await service.signIn(context, "Анна");
  offers("3.1");
  await openApp(page, service, "#more");
  await page.getByRole("link", { name: "Установить приложение Android 3.1" }).click();
  // The dialog that is already open still belongs to 3.1. Pressing its link must bring the visitor
  // to the update page; how that download ends isn't checked.
  offers("3.2");
  await press(page.locator("[data-app-update-dialog]").getByRole("link"));
  await expect(page.getByRole("heading", { name: "Ваш QUILBA" })).toBeVisible();

  await page.goto(`${service.address}/download.html`);
  await expect(page.locator("#androidStatus")).toContainText("версия 3.2");
  offers("3.3");
  // failure() waits for the end of the download and gives null for a good one. The open page still
  // offers 3.2, which has been replaced, so an error is expected here.
  expect(await (await press(page.locator("#apk"))).failure()).not.toBeNull();
  await page.getByRole("button", { name: "Повторить загрузку" }).click();
  await expect(page.locator("#androidStatus")).toContainText("версия 3.3");
  // After the retry the same link has to lead to 3.3 and load without an error.
  expect(await (await press(page.locator("#apk"))).failure()).toBeNull();

  await page.goto(`${service.address}/android-update.html`);
  const link = page.getByRole("link", { name: "Загрузить Android 3.3" });
  await expect(link).toBeVisible();
  // The same replacement once more, now under the update page: the link for 3.3 is pressed when
  // 3.4 is already out, and the retry has to offer the new one.
  offers("3.4");
  await press(link);
  await page.getByRole("button", { name: "Загрузить файл ещё раз" }).click();
  // the refused one may still be told of
  const newest = page.waitForEvent("download", (download) => download.suggestedFilename() === "quilba-3.4.apk");
  await page.getByRole("link", { name: "Загрузить Android 3.4" }).click();
  expect(await (await newest).failure()).toBeNull();
});

test("without a network the pages open, and say what needs it", async ({ page, service, context }) => {
  publishPackage(service.data, "3.1", 342);
  await page.goto(`${service.address}/download.html`);
  // Pages can be served without a network only after the service worker is active; going offline
  // sooner would make the reload fail at random.
  await page.evaluate(async () => {
    await navigator.serviceWorker.ready;
  });
  // Seen first, so that its absence below is known to come from the lost network.
  await expect(page.locator("#apk")).toBeVisible();
  await context.setOffline(true);
  await page.reload();
  await expect(page.locator("#androidStatus")).toContainText("Проверьте интернет и повторите.");
  await expect(page.locator("#apk")).toBeHidden();
  // This page and the home page haven't been opened in this test before, so they can't depend on
  // an earlier visit.
  await page.goto(`${service.address}/android-update.html`);
  await expect(page.locator("#status")).toHaveText("Нет интернета. Приложение пока не обновлено.");
  await page.goto(`${service.address}/home.html`);
  await expect(page.getByRole("link", { name: "Начать общаться" })).toBeVisible();

  await context.setOffline(false);
  await page.goto(`${service.address}/android-update.html`);
  // The offer is back after an ordinary visit, so the offline answer hasn't stuck.
  await expect(page.getByRole("link", { name: "Загрузить Android 3.1" })).toBeVisible();
});

test.describe("inside the Android app", () => {
  test.use(insideShell);

  test("the update page has the shell fetch, check and install the new release", async ({ page, service, context }) => {
    // The checksum is kept to compare it with what the shell is asked for below.
    const sha256 = publishPackage(service.data, "3.1", 342);
    await service.signIn(context, "Анна");
    await openApp(page, service);
    await page.getByLabel("Меню приложения").click();
    await page.getByRole("link", { name: "Обновление QUILBA" }).click();
    // The shell reports 3.0, older than the published 3.1, which is why an update is offered at
    // all.
    await expect(page.locator("#installed")).toHaveText("Установленная версия Android: 3.0");
    await page.getByRole("link", { name: "Проверить обновление" }).click();
    const dialog = page.locator("[data-app-update-dialog]");
    await dialog.getByRole("link", { name: "Скачать и проверить" }).click();
    await dialog.getByRole("link", { name: "Установить обновление" }).click();
    await expect(dialog).toContainText("Продолжите в системном окне Android.");
    // The order matters: the package is prepared first and then installed, both times with the
    // same path and checksum, so what gets installed is what was checked.
    expect(await page.evaluate(() => window.phone.updates.asked)).toEqual([
      ["prepareAppUpdate", "/quilba-3.1.apk", sha256],
      ["installPreparedAppUpdate", "/quilba-3.1.apk", sha256],
    ]);
    await page.reload();
    // Having installed it, the page must not offer the same release again.
    await expect(page.locator("#status")).toHaveText("Установлена доступная версия Android. Обновление не требуется.");
    await expect(page.locator("#download")).toBeHidden();
  });

  test("the site has nothing to install: it leads on to the app", async ({ page, service, context }) => {
    await page.goto(`${service.address}/home.html`);
    // Without a session the home page passes on to the sign-in page; with one, as below, it ends
    // in the chats.
    await page.waitForURL("**/login?from=android");
    await expect(page.locator("[data-browser-install]")).toBeHidden();
    await service.signIn(context, "Анна");
    await page.goto(`${service.address}/home.html`);
    await expect(page.locator(".inbox")).toBeVisible();
  });
});
