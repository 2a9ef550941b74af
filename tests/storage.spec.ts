/*
 * Tests a page that lists an account's files and the folders in which its statuses are kept. Most
 * tests write their rows straight into the service's database, then work the page as its owner
 * and, where others may look, as a second person. Lost answers and a stopped service show what
 * survives a reload and what can be read from the device alone. The helpers share one naming rule:
 * a status made from a text has that text as its id, and folder rows refer to it by that.
 */
import { readFileSync } from "node:fs";
import type { BrowserContext, Page } from "@playwright/test";
import { addFile } from "../service/media/files";
import { openFaultyNetwork } from "./faulty-network";
import { expect, openApp, type TestService, test, untilInstalled } from "./service";

/** The storage page: the account's files, and the folders that keep its statuses. */

const dayMs = 86_400_000;
/**
 * The title is matched as a part of the folder's whole text, so a status with the same word in
 * another folder would match as well.
 */
const folder = (page: Page, title: string) => page.locator(".folder").filter({ hasText: title });

/** Statuses of words, as they were published. */
function addStories(service: TestService, author: string, texts: readonly string[]): void {
  // The text is passed twice, as the id and as the body. Texts within one test must therefore
  // differ.
  const sql = `insert into posts (id, author, kind, body, audience, created, expires)
    values (?, ?, 'story', ?, 'all', ?, ?)`;
  service.change(({ run }) => {
    for (const text of texts) run(sql, text, author, text, Date.now(), Date.now() + dayMs);
  });
}

/** "a", "b"… with so many bytes. */
function addFiles(service: TestService, owner: string, sizes: readonly number[]): void {
  // Only the row is written, with a size but no content, so a file of 2 GiB costs the test
  // nothing.
  const sql =
    "insert into files (id, owner, name, mime, bytes, sha256, created) values (?, ?, '', 'image/jpeg', ?, '', 1)";
  service.change(({ run }) => {
    // The letter is the id, so there is room for three files; a fourth would have no letter.
    for (const [index, bytes] of sizes.entries()) run(sql, "abc"[index], owner, bytes);
  });
}

async function confirm(page: Page, words: string): Promise<void> {
  // The button in the dialog can have the same words as the one that opened it, so the search is
  // limited to the dialog.
  await page.getByRole("dialog").getByRole("button", { name: words }).click();
}

test("a status goes into a folder that was made for it, on a slow line whose answer gets lost", async ({
  context,
  service,
}) => {
  addStories(service, await service.signIn(context, "Анна"), ["Ладога"]);
  const network = await openFaultyNetwork(service);
  const page = await context.newPage();
  await openApp(page, network, "#stories");
  await page.getByRole("button", { name: "Мои статусы" }).click();
  // The delay leaves time to see the save button while it is still disabled.
  network.delayMs = 1500;
  await page.getByRole("button", { name: "В Актуальное" }).click();
  const save = page.getByRole("button", { name: "Сохранить в Актуальное" });
  await expect(save).toBeDisabled();
  await expect(save).toBeInViewport();
  // The first attempt shows an error, although the folder may already exist in the service. The
  // second press below must not make another one, which the count of 1 checks.
  network.next("POST /api/highlights/folder", "broken answer");
  await page.getByLabel("Название папки").fill("Озёра");
  await page.getByRole("button", { name: "Создать папку" }).click();
  await expect(page.getByRole("alert").first()).not.toBeEmpty();
  // the same page again, as after a crash
  await page.reload();
  await expect(page.getByLabel("Название папки")).toHaveValue("Озёра");
  await page.getByRole("button", { name: "Создать папку" }).click();
  await expect(page.getByLabel("Название папки")).toHaveValue("");
  await expect(folder(page, "Озёра")).toHaveCount(1);
  await save.click();
  await expect(folder(page, "Озёра").getByText("Ладога")).toBeVisible();
  // The address has to end at the page's name, with nothing after it that asks for a status to be
  // saved. That is why the reload shows the folder and no save button.
  await expect(page).toHaveURL(/storage\.html$/);
  await page.reload();
  await expect(folder(page, "Озёра").getByText("Ладога")).toBeVisible();
  await expect(save).toBeHidden();
  await network.close();
});

test("whoever leaves while a folder is still open for all is asked to wait", async ({ context, service }) => {
  const anna = await service.signIn(context, "Анна");
  service.change(({ run }) => run("insert into highlight_folders values ('f', ?, 'Озёра', 'public', 1)", anna));
  const network = await openFaultyNetwork(service);
  const page = await context.newPage();
  await page.goto(`${network.address}/storage.html`);
  // Without an answer the change stays unfinished, and this is the state in which leaving must
  // raise the question.
  network.next("POST /api/highlights/folder", "no answer");
  await page.getByRole("button", { name: "Сделать личной" }).click();
  // The wait starts before the page is closed, since the dialog appears during the closing and
  // Playwright dismisses a dialog that nobody listens for.
  const question = page.waitForEvent("dialog");
  // By default a page is closed without running its beforeunload handlers, so the option is what
  // makes the question possible.
  await page.close({ runBeforeUnload: true });
  expect((await question).type()).toBe("beforeunload");
  await (await question).accept();
  await network.close();
});

test("folders are opened for all, and seen by others without any button", async ({ context, browser, service }) => {
  const anna = await service.signIn(context, "Анна");
  addStories(service, anna, ["Ладога", "<i>Онега</i>"]);
  service.change(({ run }) => {
    run("insert into highlight_folders values ('f', ?, 'Озёра', 'private', 1)", anna);
    // The values are the texts given to addStories, which serve there as the ids of the statuses.
    for (const [item, story] of Object.entries({ one: "Ладога", two: "<i>Онега</i>" }))
      run("insert into highlight_items values (?, 'f', ?, 1)", item, story);
  });
  const page = await context.newPage();
  await page.goto(`${service.address}/storage.html`);
  await page.getByRole("button", { name: "Открыть для всех" }).click();
  const link = page.getByRole("link", { name: "Ссылка на публичные папки" });
  await expect(link).toBeVisible();
  // The first button belongs to the second status, so "Ладога" is what remains for the other
  // reader.
  await folder(page, "Озёра").getByRole("button", { name: "Убрать из папки" }).first().click();
  await expect(page.getByText("<i>Онега</i>")).toBeHidden();

  const other = await browser.newContext();
  await service.signIn(other, "Борис");
  const reader = await other.newPage();
  // The link holds a path without an origin, so the service's address is put in front of it.
  await reader.goto(`${service.address}${await link.getAttribute("href")}`);
  await expect(folder(reader, "Озёра").getByText("Ладога")).toBeVisible();
  await expect(reader.getByText("Публичные папки автора")).toBeVisible();
  await expect(reader.locator("main").getByRole("button")).toHaveCount(0);
  await expect(reader.getByText("Файлы · от больших")).toBeHidden();

  await page.getByRole("button", { name: "Удалить папку" }).click();
  await confirm(page, "Удалить папку");
  await expect(folder(page, "Озёра")).toBeHidden();
  await reader.reload();
  // An element that is not there yet also counts as hidden. Waiting for the heading first makes
  // sure that the reloaded page has content before the folder is looked for.
  await expect(reader.getByText("Публичные папки автора")).toBeVisible();
  await expect(folder(reader, "Озёра")).toBeHidden();
  await other.close();
});

test("a file that nothing shows is deleted, and makes room", async ({ context, service }) => {
  // The sizes are 2048 MiB and 1.5 MiB, together 2049.5 MiB against a limit of 2048, so the
  // account is over it by the smaller file. Without the larger one 1.5 MiB are left.
  addFiles(service, await service.signIn(context, "Анна"), [2 * 1024 ** 3, 1.5 * 1024 ** 2]);
  const page = await context.newPage();
  await page.goto(`${service.address}/storage.html`);
  await expect(page.getByRole("heading", { name: "МиБ из" })).toHaveText("2\u00a0049,5 МиБ из 2\u00a0048 МиБ");
  await expect(page.getByText("Новые вложения сверх квоты остановлены.")).toBeVisible();
  const files = page.locator(".file");
  await expect(files).toHaveText([/2\u00a0048 МиБ/, /1,5 МиБ/]);
  await files.first().getByRole("button", { name: "Удалить файл" }).click();
  // Cancelling must leave both files in place before the same button is used in earnest.
  await confirm(page, "Отмена");
  await expect(files).toHaveCount(2);
  await files.first().getByRole("button", { name: "Удалить файл" }).click();
  await confirm(page, "Удалить файл");
  await expect(files).toHaveCount(1);
  await expect(page.getByRole("heading", { name: "МиБ из" })).toHaveText("1,5 МиБ из 2\u00a0048 МиБ");
  await files.getByRole("button", { name: "Оставить в личном архиве" }).click();
  await expect(files.locator("small")).toHaveText("Личный архив");
});

/** Opens the page in the installed app, which stores it with its data for offline use. */
async function install(context: BrowserContext, service: TestService): Promise<Page> {
  const page = await context.newPage();
  await openApp(page, service);
  await untilInstalled(page);
  return page;
}

test("the page can be read without a network, and leaves with its account", async ({ context, service }) => {
  const anna = await service.signIn(context, "Анна");
  addFiles(service, anna, [1024 ** 2]);
  // The installed app in this window makes the device keep the storage page. It stays open for the
  // change of account further down.
  const other = await install(context, service);
  const page = await context.newPage();
  await page.goto(`${service.address}/storage.html`);
  await expect(page.locator(".file")).toHaveCount(1);
  // With the service stopped, the reload can only be answered from the device, page and file list
  // alike.
  await service.stop();
  await page.reload();
  await expect(page.locator(".file")).toHaveCount(1);
  await service.start();
  // The cookies now belong to Борис while the storage page still shows Анна's file. The app is
  // started in the other window to find this out.
  await service.signIn(context, "Борис");
  await openApp(other, service);
  await page.bringToFront();
  // The page may already have left, so a click that fails is no error. If it still gets through,
  // nothing may be archived for the new account, and the empty table at the end is the proof.
  await page
    .getByRole("button", { name: "Оставить в личном архиве" })
    .click({ timeout: 2000 })
    .catch(() => undefined);
  await expect(page).not.toHaveURL(/storage/);
  expect(service.change(({ all }) => all("select file from archived_files"))).toEqual([]);
});

test("a status that has ended is still watched in its folder, without a network too", async ({
  context,
  browser,
  service,
}) => {
  // This context serves only to create the author's account. The page is read in the context of
  // Вера.
  const author = await browser.newContext();
  const anna = await service.signIn(author, "Анна");
  await author.close();
  const vera = await service.signIn(context, "Вера");
  service.change((world) => {
    // the status was published for Anna's contacts
    world.run("insert into relations (account, peer, kind) values (?, ?, 'contacts')", anna, vera);
    const photo = addFile(world, anna, readFileSync("service/samples/lake.jpg"), { name: "a.jpg", mime: "image/jpeg" });
    // The status was created at 1 and expires at 2, in milliseconds since 1970, so it ended long
    // ago and only its folder can still show it.
    const sql = `insert into posts (id, author, kind, body, media, audience, created, expires)
      values ('s', ?, 'story', 'Ладога', ?, 'contacts', 1, 2)`;
    world.run(sql, anna, photo);
    world.run("insert into highlight_folders values ('f', ?, 'Озёра', 'public', 1)", anna);
    world.run("insert into highlight_items values ('i', 'f', 's', 1)");
  });
  const page = await install(context, service);
  await page.goto(`${service.address}/storage.html?owner=${anna}`);
  // An image that fails to load still has its element and its alternative text. A width above 0
  // shows that the picture itself arrived.
  const isShown = () => page.getByAltText("Материал").evaluate((photo: HTMLImageElement) => photo.naturalWidth > 0);
  await expect.poll(isShown).toBe(true);
  await service.stop();
  await page.reload();
  await expect.poll(isShown).toBe(true);
});
