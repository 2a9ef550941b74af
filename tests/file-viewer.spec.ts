import { readFileSync } from "node:fs";
import { test as inShell } from "./native-shell";
import { openFile, openSamples, openTalk, status } from "./sent-files";
import { expect, test } from "./service";

/** People open, read and save the files of messages. */

test("a photo that was seen opens without a network, and closes when the account leaves", async ({
  context,
  page,
  service,
}) => {
  await openSamples(context, service, page);
  await page.reload();
  await openTalk(page, "Марина");
  const link = ".message-media a:has(img)";
  await expect
    .poll(() => page.locator(`${link} img`).evaluate((image: HTMLImageElement) => image.naturalWidth))
    .toBeTruthy();

  await context.setOffline(true);
  const photo = await openFile(page, link);
  const picture = photo.getByRole("img", { name: "lake.jpg" });
  await expect(picture).toBeVisible();
  await photo.evaluate(() => window.dispatchEvent(new Event("focus")));
  await expect(picture).toBeVisible();
  await context.setOffline(false);

  // the account changes in the window of the conversation, while the window with the photo stays untouched
  await page.goto(`${service.address}/account`);
  await page.locator("#logout").click();
  await page.getByRole("button", { name: "Выйти", exact: true }).click();
  await expect(picture).toHaveCount(0);
  await expect(status(photo)).toContainText("Подключитесь и подтвердите аккаунт");
});

test("an ended session hides the photo until the same person is back", async ({ context, page, service }) => {
  await openSamples(context, service, page);
  await openTalk(page, "Марина");
  const photo = await openFile(page, ".message-media a:has(img)");
  const picture = photo.getByRole("img", { name: "lake.jpg" });
  await expect(picture).toBeVisible();
  await page.close();

  service.change(({ run }) => run("delete from sessions"));
  const comeBack = () => photo.evaluate(() => window.dispatchEvent(new Event("focus")));
  await comeBack();
  await expect(status(photo)).toHaveText("Подключитесь и подтвердите аккаунт перед открытием файла");
  await expect(picture).toHaveCount(0);
  await service.signIn(context, "Анна");
  await comeBack();
  await expect(picture).toBeVisible();
});

test("a long text of the device is read without a network, and Back leads to the app", async ({
  context,
  page,
  service,
}) => {
  await openSamples(context, service, page);
  await context.setOffline(true);
  await page.getByRole("button", { name: "Разделы" }).click();
  await page.getByRole("link", { name: "Открыть файл с устройства" }).click();
  const line = "Первый день: станция, лодка, стоянка.\n";
  const notes = { name: "Дневник.txt", mimeType: "text/plain", buffer: Buffer.from(line.repeat(20_000)) };
  await page.getByLabel("Выберите файл на устройстве").setInputFiles(notes);
  await expect(status(page)).toHaveText("Дневник.txt · Показаны первые 500 000 символов");
  expect(await page.locator("#view").textContent()).toBe(line.repeat(20_000).slice(0, 500_000));
  await page.goBack();
  await expect(page.getByRole("link", { name: "Открыть файл с устройства" })).toBeVisible();
});

inShell("in the Android shell a save link hands the file to the phone", async ({ context, page, service }) => {
  await openSamples(context, service, page);
  await openTalk(page, "Марина");
  await page.locator(".media-download").last().click();
  await page.waitForURL("**/file-viewer.html?source=*");
  await expect(status(page)).toContainText("Билеты до Приозерска.pdf");
  await page.getByRole("link", { name: "Сохранить на устройство" }).click();
  await expect(status(page)).toHaveText("Билеты до Приозерска.pdf · Сохранено в выбранную вами папку.");
  const sizes = await page.evaluate(() => window.phone.documents.saved.map(({ name, bytes }) => [name, bytes.length]));
  expect(sizes).toEqual([["Билеты до Приозерска.pdf", readFileSync("service/samples/tickets.pdf").length]]);

  await page.getByRole("button", { name: "Открыть сохранённый файл" }).click();
  await expect(status(page)).toContainText("Запрошено открытие файла");
  await page.getByRole("link", { name: "Вернуться в переписку" }).click();
  await expect(page.locator(".chat-title")).toContainText("Марина");
  await page.locator(".media-download").last().click();
  await expect(status(page)).toContainText("Билеты до Приозерска.pdf");
  await page.goBack();
  await expect(page.locator(".chat-title")).toContainText("Марина");
  await page
    .locator(".bubble", { has: page.locator(".media-download") })
    .last()
    .locator("[data-message-menu]")
    .click();
  await page.getByRole("link", { name: "Скачать вложение" }).click();
  await expect(status(page)).toContainText("Билеты до Приозерска.pdf");
});
