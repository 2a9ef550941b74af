/*
 * Opens files from messages in the viewer and checks what the reader sees, what he can save, and
 * what a file can do to the app. The first test goes through sample chats and covers a picture, a
 * PDF, a text document and a workbook. The second writes four awkward files straight into a chat,
 * then opens each in the viewer and as a page of its own. A mark in localStorage would show that a
 * script from a file had run.
 */
import { randomUUID } from "node:crypto";
import { readFileSync } from "node:fs";
import { personalChat } from "../service/chats/chats";
import { addFile } from "../service/media/files";
import { signIn } from "../service/testing";
import { zip } from "../src/media/zip-testing";
import { documentLink, openFile, openSamples, openTalk, status } from "./sent-files";
import { expect, openApp, test, wholeBrowser } from "./service";

test.use(wholeBrowser);

/** The documents of messages are read in the app, with the browser's viewer for PDF files, and harm nothing. */

test("a newcomer reads the documents that he was sent, and saves them", async ({ context, page, service }) => {
  await openSamples(context, service, page);

  await openTalk(page, "Марина");
  const photo = await openFile(page, ".message-media a:has(img)");
  await expect(photo.getByRole("img", { name: "lake.jpg" })).toBeVisible();
  // the app is still open behind it
  await Promise.all([photo.waitForEvent("close"), photo.getByRole("button", { name: "Назад" }).click()]);
  // Opened a second time because the viewer has two ways back, a button and a link, and each
  // closes its page.
  const again = await openFile(page, ".message-media a:has(img)");
  const wayBack = again.getByRole("link", { name: "Вернуться в переписку" });
  await Promise.all([again.waitForEvent("close"), wayBack.click()]);
  const tickets = await openFile(page, documentLink);
  await expect(status(tickets)).toHaveText(/^Билеты до Приозерска.pdf · Если PDF не отображается/);
  // the browser's PDF viewer runs in the frame
  await expect.poll(() => tickets.frames().some((frame) => frame.url().startsWith("chrome-extension:"))).toBe(true);
  // The wait for the download starts together with the click; begun afterwards, it could miss the
  // event.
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
  // The same row position as before now holds other content, so choosing the sheet has replaced
  // the table. Rows count from 0, which makes this the second one.
  await expect(food.getByRole("row").nth(1)).toHaveText(/Котёл/);
});

/** Writes into the app's own data if the app lets the script run. */
const harm = "<script>localStorage.harmed = 'yes'</script>";

test("what a stranger sends harms nothing", async ({ context, page, service }) => {
  const anna = await service.signIn(context, "Анна");
  // Holds 200 * 1024 * 1024 = 209,715,200 zero bytes but states a size of 1000, so the viewer has
  // to measure what it unpacks instead of believing the archive.
  const bomb = await zip([{ path: "word/document.xml", content: new Uint8Array(200 * 1024 * 1024), saidSize: 1000 }]);
  const unknown = "Встроенный просмотр этого формата пока не поддерживается";
  // Счёт.pdf has the name and the type of a PDF but the content of a web page. The expected
  // refusal shows that the viewer looks at the bytes too.
  const files: [name: string, mime: string, bytes: Uint8Array, expected: string][] = [
    ["Смета.docx", "", new Uint8Array(await bomb.arrayBuffer()), "Часть документа слишком велика"],
    ["Счёт.pdf", "application/pdf", Buffer.from(`<!doctype html>${harm}`), unknown],
    ["Логотип.svg", "image/svg+xml", Buffer.from(`<svg xmlns="http://www.w3.org/2000/svg">${harm}</svg>`), unknown],
    ["Открытка.html", "text/html", Buffer.from(`<!doctype html>${harm}`), unknown],
  ];
  // The addresses come back in the order of files, and the loop below pairs the two by index.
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
    // The address has its own "&"; unencoded, target and message would become parameters of the
    // viewer and be cut from source.
    await page.goto(`${service.address}/file-viewer.html?source=${encodeURIComponent(address)}`);
    await expect(status(page)).toContainText(expected);
    // opens the address of the saved file and the one on the server as pages
    const saved = (await page.locator("#save").getAttribute("href")) ?? "";
    // As pages of their own, both would run a script if they were served as documents of the app.
    for (const opened of [saved, service.address + address]) {
      const [tab] = await Promise.all([
        context.waitForEvent("page"),
        page.evaluate((target) => void window.open(target), opened),
      ]);
      // An address that turns into a download may close its tab before it has loaded, so that
      // failure is ignored and the tab is closed only if it still exists.
      await tab.waitForLoadState().catch(() => undefined);
      if (!tab.isClosed()) await tab.close();
    }
    // Pages of one origin share localStorage, so a mark set in a tab is visible here. The name
    // tells which file failed.
    expect(await page.evaluate(() => localStorage.harmed), name).toBeUndefined();
  }
});
