/*
 * Counts the stored parts of large films to see who still holds them. In the first test two sent
 * films play and download offline, and their parts go once message, draft and cache have all let
 * go. In the second a message is cancelled from another window during its upload, which has to
 * stop the pieces and leave nothing on the device or the service. Both tests read the parts
 * directly from the browser's database, and the second also looks at the service's tables and
 * files.
 */
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Locator, Page, Request } from "@playwright/test";
import { openFaultyNetwork } from "./faulty-network";
import { card, openChat, playToEnd, press } from "./recordings";
import { expect, openApp, test, untilInstalled } from "./service";

/** A large file lies on the device in the parts that it is sent from, as long as somebody needs it there. */

const filler = 16 * 1024 * 1024;

/** A film that plays, with so many bytes after it that it takes five parts. */
function largeFilm(): Buffer {
  // The result is the same at each call, so a download can be compared with a freshly built film.
  const film = readFileSync("tests/media/film.mp4");
  const rest = Buffer.alloc(filler, 7);
  // The filler is one MP4 box of the type "free", which players skip. A box starts with its length
  // as four big-endian bytes, and that length includes the header, so it is the whole 16777216.
  rest.writeUInt32BE(filler);
  rest.write("free", 4);
  return Buffer.concat([film, rest]);
}

/** How many records whose path has this in it lie on the device. */
const countRecords = (page: Page, text: string) =>
  page.evaluate(
    (wanted) =>
      new Promise<number>((resolve) => {
        // Opened without a version, the database keeps the one that the app gave it. The app must
        // have created it before, or there is no "snapshots" store to read.
        const opening = indexedDB.open("quilba-offline-v1");
        opening.onsuccess = () => {
          const reading = opening.result.transaction("snapshots").objectStore("snapshots").getAllKeys();
          reading.onsuccess = () => {
            // A connection left open would hold up a later upgrade or deletion of the database.
            opening.result.close();
            resolve(reading.result.filter((key) => String(key).includes(wanted)).length);
          };
        };
      }),
    text,
  );
const countParts = (page: Page) => countRecords(page, "/part/");

const bubble = (page: Page, text: string): Locator => page.locator(".bubble", { hasText: text });

/**
 * Returns right after the press, so the upload may still be running. The press waits until the
 * file is stored on the device.
 */
async function queueFilm(page: Page, path: string, text: string): Promise<void> {
  await page.locator("#chatUpload").setInputFiles(path);
  await expect(card(page)).toContainText("Юбилей бабушки.mp4");
  await page.locator("#messageInput").fill(text);
  await expect(page.locator('[data-part="storing"]')).toHaveCount(0, { timeout: 30_000 });
  await page.locator("#sendForm [type=submit]").click();
}

/**
 * The receipt tells that the message has been sent, so a caller may go offline afterwards.
 */
async function sendFilm(page: Page, path: string, text: string): Promise<void> {
  await queueFilm(page, path, text);
  await expect(bubble(page, text).locator(".message-receipt")).toBeVisible({ timeout: 60_000 });
}

/** One of the drafts that the files of sent messages remain. */
async function deleteDraft(page: Page): Promise<void> {
  // The last draft in the list is taken. The notice is matched by its first word because its
  // ending depends on whether something else still needs the file.
  await page.locator("#chatSettings").click();
  await page.locator('[data-chat-action="more"]').click();
  await press(page, "Черновики вложений");
  await page.getByRole("button", { name: "Удалить большой черновик" }).last().click();
  await press(page, "Удалить черновик навсегда");
  await expect(page.locator("#notice")).toContainText("Черновик");
  await page.keyboard.press("Escape");
}

test("a film that was sent plays and is saved without a network, until nobody needs it there", async ({
  context,
  page,
  service,
}, testInfo) => {
  await service.signIn(context, "Борис");
  // Anna signs in last, so the pages of this context are hers, and Boris is the person she writes
  // to.
  await service.signIn(context, "Анна");
  await openApp(page, service, "#people");
  await untilInstalled(page);
  await page.locator(".person", { hasText: "Борис" }).getByRole("button", { name: "Написать" }).click();
  const path = testInfo.outputPath("Юбилей бабушки.mp4");
  writeFileSync(path, largeFilm());
  await sendFilm(page, path, "Смотри");
  await sendFilm(page, path, "Ещё раз");
  await expect.poll(() => countRecords(page, "large-history/"), { timeout: 20_000 }).toBe(2);
  // Two films of five parts each.
  expect(await countParts(page)).toBe(10);

  await context.setOffline(true);
  expect(await playToEnd(page, ".bubble video >> nth=0")).toBeGreaterThan(0);
  const link = bubble(page, "Смотри").locator(".media-download");
  // The link may be relative, so the service's address is its base. Without the "download"
  // parameter the same address then serves as the source for the viewer.
  const address = new URL((await link.getAttribute("href")) ?? "", service.address);
  const isFilm = async (from: Page, button: Locator) => {
    // The waiting starts together with the click, as a download that begins at once would
    // otherwise be missed.
    const [download] = await Promise.all([from.waitForEvent("download"), button.click()]);
    return readFileSync(await download.path()).equals(largeFilm());
  };
  expect(await isFilm(page, link)).toBe(true);
  address.searchParams.delete("download");
  const viewer = await context.newPage();
  await viewer.goto(
    `${service.address}/file-viewer.html?source=${encodeURIComponent(address.pathname + address.search)}`,
  );
  await expect(viewer.locator("#status")).toHaveText(
    "Юбилей бабушки.mp4 · Сохранён на этом устройстве. Доступен без сети.",
  );
  expect(await isFilm(viewer, viewer.getByRole("button", { name: "Скачать через браузер" }))).toBe(true);
  await viewer.close();
  await context.setOffline(false);
  await expect(page.locator("html")).not.toHaveClass(/quilba-offline/);

  // taken back for everybody, and no draft any more
  await deleteDraft(page);
  // Deleting the draft frees nothing yet, because both messages still hold their films: 10 parts
  // stay.
  expect(await countParts(page)).toBe(10);
  await bubble(page, "Ещё раз").getByRole("button", { name: "Действия с сообщением" }).click();
  await press(page, "Удалить у всех");
  await press(page, "Удалить");
  // This film has now lost its draft and its message, so its five parts go and the five of the
  // other film stay.
  await expect.poll(() => countParts(page)).toBe(5);

  await page.getByLabel("Меню приложения").click();
  await press(page, "Память и офлайн");
  const dialog = page.getByRole("dialog", { name: "Память и офлайн" });
  await press(page, "Выбрать чаты");
  await dialog.getByRole("checkbox", { name: "Борис" }).check();
  await press(page, "Рассчитать объём");
  // The copy can be removed, but that frees 0,00 MB although the film has more than 16 MiB: its
  // draft holds the same parts.
  await expect(dialog).toContainText("Можно убрать копий: 1 · примерно 0,00 МБ.");
  await expect(dialog).toContainText("Освободят место не сразу: 1. Они есть и в «Черновиках вложений» переписки");
  await press(page, "Очистить выбранный кэш");
  await expect(dialog).toContainText("Файлов сохранено для других записей: 1.");
  await press(page, "Закрыть");
  await deleteDraft(page);
  // The cache was cleared before, so this draft was the last to hold the five parts.
  await expect.poll(() => countParts(page)).toBe(0);
});

test("a message that is taken back in another window sends no more of its file, and its deleted draft frees all room", async ({
  context,
  service,
}, testInfo) => {
  const path = testInfo.outputPath("Юбилей бабушки.mp4");
  writeFileSync(path, largeFilm());
  const network = await openFaultyNetwork(service);
  const anna = await openChat(context, service, network);
  await untilInstalled(anna);

  // the second piece of each gets no answer
  let pieces = 0;
  network.onCall = ({ headers }) => {
    // The first piece has the offset "0", which is a text and not undefined, so it counts as well.
    const isPiece = headers["x-quilba-upload-offset"] !== undefined;
    if (isPiece) pieces += 1;
    // Pieces 2 and 4 are held for a minute, which leaves time to cancel while they are on their
    // way.
    network.delayMs = isPiece && pieces % 2 === 0 ? 60_000 : 0;
  };

  for (const [round, text] of ["Смотри", "Ещё раз"].entries()) {
    await queueFilm(anna, path, text);
    // Two pieces in the first round, four in all by the second.
    await expect.poll(() => pieces, { timeout: 20_000 }).toBe(2 * (round + 1));
    const beside = await context.newPage();
    await beside.goto(anna.url());
    await bubble(beside, text).locator("[data-queue-cancel]").click();
    const isPiece = (request: Request) => request.url().includes("/api/upload-staging/chunk");
    // Listening starts before the confirmation, so the failure can't be missed. Its limit of 10
    // seconds is shorter than the delay of 60, so the request has to be broken off and can't just
    // run out. In the second round this is false, and awaiting it does nothing.
    const stopped = round === 0 && anna.waitForEvent("requestfailed", { predicate: isPiece, timeout: 10_000 });
    await beside.locator("#confirmQueuedCancellation").click();
    // the second time, the window that sends is closed at the same moment
    if (round === 1) await anna.close();
    await stopped;
    await expect(beside.locator("#notice")).toContainText("Отправка отменена");
    // In the first round this looks at both windows, in the second at the one that is left.
    for (const page of context.pages()) await expect(page.locator(".bubble")).toHaveCount(0);

    await deleteDraft(beside);
    // The whole text is compared here: this ending appears when nothing else needs the file.
    await expect(beside.locator("#notice")).toHaveText("Черновик и его локальный файл удалены");
    expect(await countParts(beside)).toBe(0);
    await beside.close();
  }

  // Two rounds with two pieces each: after the cancellations no further piece has left.
  expect(pieces).toBe(4);
  const stages = service.change(({ all }) => all<{ id: string; state: string }>("select id, state from stages"));
  expect(stages.map(({ state }) => state)).toEqual(["cancelled", "cancelled"]);
  // The service keeps an upload under the id of its stage, so no file with such an id may remain.
  expect(stages.filter(({ id }) => existsSync(join(service.data, "files", id)))).toEqual([]);
  expect(service.change(({ all }) => all("select id from messages where body in ('Смотри', 'Ещё раз')"))).toEqual([]);
  await network.close();
});
