/*
 * Runs the personal archive page end to end: a photo is sealed under a password, downloaded, read
 * back from disk and opened again. The three helpers at the top find controls by their visible
 * labels, and `fill` sets the same three fields for sealing and opening alike. The first test
 * works offline once the app is installed, the second blocks the page's script, and the third
 * takes the save path of the native shell. In each, the bytes of one random photo are what sizes
 * and contents are compared with.
 */
import { randomBytes } from "node:crypto";
import { readFileSync } from "node:fs";
import type { Page } from "@playwright/test";
import { test as inShell } from "./native-shell";
import { expect, openApp, test, untilInstalled } from "./service";

/** A file sealed by a password, and opened again, on the device alone. */

const photo = { name: "Ладога.jpg", mimeType: "image/jpeg", buffer: randomBytes(300_000) };
const result = (page: Page) => page.locator("#result");
const seal = (page: Page) => page.getByRole("button", { name: "Зашифровать и скачать" });
const open = (page: Page) => page.getByRole("button", { name: "Восстановить и скачать" });

/**
 * Without `confirm` the repeat field is emptied, which is how the tests open an archive; sealing
 * needs the password passed twice.
 */
async function fill(page: Page, file: typeof photo, password: string, confirm = ""): Promise<void> {
  await page.getByLabel("Файл").setInputFiles(file);
  await page.getByLabel("Пароль архива").fill(password);
  await page.getByLabel("Повтор пароля").fill(confirm);
}

test("a file is sealed and opened again without a network", async ({ context, page, service }) => {
  await service.signIn(context, "Анна");
  await openApp(page, service);
  await untilInstalled(page);
  await context.setOffline(true);
  await page.getByLabel("Меню приложения").click();
  await page.locator(".header-menu").getByRole("link", { name: "Личный архив" }).click();

  // The two passwords differ in their last letter only, so the page has to compare them whole. The
  // next step corrects just the repeat field.
  await fill(page, photo, "брусника и сметана", "брусника и сметано");
  await seal(page).click();
  await expect(result(page)).toHaveText("Пароли не совпадают");
  await page.getByLabel("Повтор пароля").fill("брусника и сметана");
  // The wait for the download starts together with the click; started after it, it could miss the
  // event.
  const [sealed] = await Promise.all([page.waitForEvent("download"), seal(page).click()]);
  expect(sealed.suggestedFilename()).toBe("Ладога.jpg.quilba");
  await expect(result(page)).toContainText("Архив подготовлен к скачиванию.");
  await expect(page.getByLabel("Пароль архива")).toHaveValue("");

  // The extension is now in capitals and the type is empty, so the page can't rely on either to
  // recognise its archive. The restored name still has to lose the suffix.
  const archive = { name: "Ладога.jpg.QUILBA", mimeType: "", buffer: readFileSync(await sealed.path()) };
  // Sealing adds 52 bytes whatever the outcome of compression might be: 300,000 random bytes
  // become 300,052.
  expect(archive.buffer).toHaveLength(photo.buffer.length + 52);
  await fill(page, archive, "брусника и сливки");
  await page.getByLabel("Пароль архива").press("Enter");
  await expect(result(page)).toHaveText("Не удалось восстановить: неверный пароль или повреждённый архив");
  await page.getByLabel("Пароль архива").fill("брусника и сметана");
  const [opened] = await Promise.all([page.waitForEvent("download"), open(page).click()]);
  expect(opened.suggestedFilename()).toBe("Ладога.jpg");
  expect(readFileSync(await opened.path())).toEqual(photo.buffer);

  await fill(page, photo, "брусника и сметана", "брусника и сметана");
  await page.getByLabel("Файл").evaluate((field: HTMLInputElement) => {
    const data = new DataTransfer();
    // One byte more than 25 MiB, 26,214,401 in all, so the smallest size over the limit is
    // refused.
    data.items.add(new File([new Uint8Array(25 * 1024 * 1024 + 1)], "Всё лето.zip"));
    field.files = data.files;
  });
  await page.getByLabel("Пароль архива").press("Enter");
  await expect(result(page)).toHaveText("Выберите файл в пределах лимита 25 МиБ");
  await context.setOffline(false);
  await page.getByRole("button", { name: "Назад" }).click();
  await expect(page.locator(".inbox")).toBeVisible();
});

test("on a line that has not brought the code yet no password leaves the page", async ({ page, service }) => {
  await page.route("**/archive-ui.js", (route) => route.abort());
  await page.goto(`${service.address}/archive.html`);
  await fill(page, photo, "брусника и сметана");
  // Recording starts after the fields are filled. A plain form submitted by GET would put them in
  // its address, and the addresses are what is searched for the field name.
  const sent: string[] = [];
  page.on("request", (request) => sent.push(request.url()));
  await page.getByLabel("Пароль архива").press("Enter");
  // `force` skips Playwright's wait for a button that is ready to be pressed, so the press is
  // tried in whatever state the page left it.
  await seal(page).click({ force: true });
  await page.getByRole("link", { name: "КВИЛБА" }).click();
  await page.waitForURL(`${service.address}/`);
  expect(sent.filter((url) => url.includes("password"))).toEqual([]);
});

inShell("the Android shell has no downloads: the archive goes where the person puts it", async ({ page, service }) => {
  await page.goto(`${service.address}/archive.html`);
  await fill(page, photo, "брусника и сметана", "брусника и сметана");
  await page.evaluate(() => {
    window.phone.documents.answer = "cancelled";
  });
  // Both presses use one filling of the form: a cancelled save must leave the file and passwords
  // in place for the second.
  await seal(page).click();
  await expect(result(page)).toHaveText("Сохранение отменено.");
  await page.evaluate(() => {
    window.phone.documents.answer = "saved";
  });
  await seal(page).click();
  await expect(result(page)).toContainText("Ладога.jpg.quilba · Сохранено в выбранную вами папку.");
  // Only names and lengths are brought out of the page. A single entry also shows that the
  // cancelled attempt stored nothing.
  const saved = await page.evaluate(() => window.phone.documents.saved.map(({ name, bytes }) => [name, bytes.length]));
  expect(saved).toEqual([["Ладога.jpg.quilba", photo.buffer.length + 52]]);
});
