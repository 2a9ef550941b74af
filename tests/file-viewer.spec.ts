import { randomUUID } from "node:crypto";
import { readFileSync } from "node:fs";
import type { BrowserContext, Page } from "@playwright/test";
import { personalChat } from "../service/chats/chats";
import { addFile } from "../service/media/files";
import { welcome } from "../service/samples/samples";
import { signIn } from "../service/testing";
import { zip } from "../src/media/zip-testing";
import { test as inShell } from "./native-shell";
import { expect, openApp, type TestService, test, untilInstalled, wholeBrowser } from "./service";

test.use(wholeBrowser);

/** People open, read and save the files of messages. */

const documentLink = ".message-media a:not(.media-download, :has(img))";
const status = (page: Page) => page.locator("#status");

/** Opens the sample conversations of a new user. */
async function openSamples(context: BrowserContext, service: TestService, page: Page): Promise<void> {
  const anna = await service.signIn(context, "Анна");
  service.change((running) => running.atomic(() => welcome(running, anna)));
  await openApp(page, service);
  // from now on, the app works without a network
  await untilInstalled(page);
}

async function openTalk(page: Page, name: string): Promise<void> {
  await page.locator(".chat-row", { hasText: name }).click();
  await expect(page.locator(".chat-title")).toContainText(name);
}

/** Presses a link, and returns the file viewer that it opens in a new window. */
async function openFile(page: Page, link: string): Promise<Page> {
  const [viewer] = await Promise.all([page.waitForEvent("popup"), page.locator(link).last().click()]);
  return viewer;
}

test("a newcomer reads the documents that he was sent, and saves them", async ({ context, page, service }) => {
  await openSamples(context, service, page);

  await openTalk(page, "Марина");
  const photo = await openFile(page, ".message-media a:has(img)");
  await expect(photo.getByRole("img", { name: "lake.jpg" })).toBeVisible();
  // the app is still open behind it
  await Promise.all([photo.waitForEvent("close"), photo.getByRole("button", { name: "Назад" }).click()]);
  const again = await openFile(page, ".message-media a:has(img)");
  const wayBack = again.getByRole("link", { name: "Вернуться в переписку" });
  await Promise.all([again.waitForEvent("close"), wayBack.click()]);
  const tickets = await openFile(page, documentLink);
  await expect(status(tickets)).toHaveText(/^Билеты до Приозерска.pdf · Если PDF не отображается/);
  // the browser's PDF viewer runs in the frame
  await expect.poll(() => tickets.frames().some((frame) => frame.url().startsWith("chrome-extension:"))).toBe(true);
  const [download] = await Promise.all([
    tickets.waitForEvent("download"),
    tickets.getByRole("link", { name: "Сохранить на устройство" }).click(),
  ]);
  expect(download.suggestedFilename()).toBe("Билеты до Приозерска.pdf");
  expect(readFileSync(await download.path())).toEqual(readFileSync("service/samples/tickets.pdf"));

  await openTalk(page, "Илья");
  const contract = await openFile(page, documentLink);
  await expect(contract.locator("#view")).toContainText("Вопрос 1: кто платит, если концерт перенесут?");

  await openTalk(page, "Поход в Карелию");
  const food = await openFile(page, documentLink);
  await expect(food.getByRole("row").nth(1)).toHaveText(/Суббота.*Гречка с тушёнкой/);
  await food.getByLabel("Лист Excel").selectOption("Снаряжение");
  await expect(food.getByRole("row").nth(1)).toHaveText(/Котёл/);
});

/** Writes into the app's own data if the app lets the script run. */
const harm = "<script>localStorage.harmed = 'yes'</script>";

test("what a stranger sends harms nothing", async ({ context, page, service }) => {
  const anna = await service.signIn(context, "Анна");
  const bomb = await zip([{ path: "word/document.xml", content: new Uint8Array(200 * 1024 * 1024), saidSize: 1000 }]);
  const unknown = "Встроенный просмотр этого формата пока не поддерживается";
  const files: [name: string, mime: string, bytes: Uint8Array, expected: string][] = [
    ["Смета.docx", "", new Uint8Array(await bomb.arrayBuffer()), "Часть документа слишком велика"],
    ["Счёт.pdf", "application/pdf", Buffer.from(`<!doctype html>${harm}`), unknown],
    ["Логотип.svg", "image/svg+xml", Buffer.from(`<svg xmlns="http://www.w3.org/2000/svg">${harm}</svg>`), unknown],
    ["Открытка.html", "text/html", Buffer.from(`<!doctype html>${harm}`), unknown],
  ];
  const addresses = service.change((running) => {
    const boris = signIn(running, "Борис").account;
    const chat = personalChat(running, anna, boris);
    return files.map(([name, mime, bytes]) => {
      const message = randomUUID();
      const media = addFile(running, boris, bytes, { name, mime });
      const row = "insert into messages (id, chat, sender, body, media, created) values (?, ?, ?, '', ?, ?)";
      running.run(row, message, chat, boris, media, Date.now());
      return `/api/chat-file?scope=chat&target=${chat}&message=${message}`;
    });
  });
  await openApp(page, service);
  await page.locator(".chat-row").click();
  await expect(page.locator(".message-media")).toHaveCount(files.length);

  for (const [index, [name, , , expected]] of files.entries()) {
    const address = addresses[index] ?? "";
    await page.goto(`${service.address}/file-viewer.html?source=${encodeURIComponent(address)}`);
    await expect(status(page)).toContainText(expected);
    // opens the address of the saved file and the one on the server as pages
    const saved = (await page.locator("#save").getAttribute("href")) ?? "";
    for (const opened of [saved, service.address + address]) {
      const [tab] = await Promise.all([
        context.waitForEvent("page"),
        page.evaluate((target) => void window.open(target), opened),
      ]);
      await tab.waitForLoadState().catch(() => undefined);
      if (!tab.isClosed()) await tab.close();
    }
    expect(await page.evaluate(() => localStorage.harmed), name).toBeUndefined();
  }
});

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
