/*
 * Tests how a status is composed, kept as a draft and published when the network or the browser
 * fails. Most tests drive the form through a network whose answers can be spoiled or whose
 * requests can be closed, and then read the service's posts to see what arrived. The rule behind
 * them is that a status is neither lost nor published twice, whether an answer is broken, the page
 * is reloaded or the browser is killed. The last test turns to the audience chosen for a draft.
 */
import { readFileSync } from "node:fs";
import type { Page } from "@playwright/test";
import { type FaultyNetwork, openFaultyNetwork } from "./faulty-network";
import { openWindow } from "./killable-browser";
import { longer, watchPieces } from "./large-film";
import { test as base, expect, openApp, type TestService } from "./service";

/**
 * Each test that asks for it gets its own network in front of its own service, and it is closed
 * after the test.
 */
const test = base.extend<{ network: FaultyNetwork }>({
  network: async ({ service }, use) => {
    const network = await openFaultyNetwork(service);
    await use(network);
    await network.close();
  },
});

/**
 * Posts of the sample authors are left out, so an exact comparison sees only what the test has
 * published, oldest first.
 */
const published = (service: TestService) =>
  service.change(({ all }) =>
    all<{ body: string }>(
      "select body from posts where kind = 'story' and author not like 'sample-%' order by created",
    ).map(({ body }) => body),
  );
const openForm = async (page: Page) => {
  await page.locator("[data-compose-post]").click();
  // The audience field is disabled at first, and waiting for it keeps the tests from typing into a
  // form that is not ready.
  await expect(page.getByLabel("Кто увидит")).toBeEnabled();
};
const text = (page: Page) => page.getByLabel("Текст Stories");
const publish = (page: Page) => page.getByRole("button", { name: "Опубликовать Stories" }).click();
const toast = (page: Page) => page.locator("#notice");
const waiting = (page: Page) => page.locator("[data-story-publication-queue]");

test("a text, an edited photo and a part of a film appear once, whichever answer is lost", async ({
  page,
  context,
  service,
  network,
}) => {
  await service.signIn(context, "Анна");
  await openApp(page, network, "#stories");
  // Each entry names the request whose answer is spoiled: the post itself for the text and the
  // film, the upload for the photo. The button in "done" closes the editor that opens for a file;
  // the text has neither.
  const materials = [
    { body: "Ладога", lost: "POST /api/posts" },
    { body: "Таганай", lost: "POST /api/upload", file: "src/pages/quilba-icon-192.png", done: "Применить" },
    { body: "Лодка", lost: "POST /api/posts", file: "tests/media/film.webm", done: "Готово" },
  ];
  for (const [index, { body, lost, file, done }] of materials.entries()) {
    await openForm(page);
    if (file && done) {
      await page.locator("#postForm [type=file]").setInputFiles(file);
      await page.getByRole("button", { name: done, exact: true }).click();
      // The button shows that the edited file has reached the form, so publishing cannot run ahead
      // of it.
      await expect(page.locator("#postForm .fragment button")).toBeVisible();
    }
    await text(page).fill(body);
    network.next(lost, "broken answer");
    await publish(page);
    await expect(waiting(page)).toContainText("Отправка приостановлена: ");
    await waiting(page).getByRole("button", { name: "Продолжить отправку" }).click();
    // The count grows by one with each material, so a status that was published twice would show
    // here as well as in the final list.
    await expect(page.locator(".posts")).toContainText(`Мой статус · ${index + 1}`);
    await expect(waiting(page)).toBeHidden();
  }
  expect(published(service)).toEqual(["Ладога", "Таганай", "Лодка"]);
});

test("an unfinished status survives a reload; sent from two windows of a browser that is killed, it comes once", async ({
  killable,
  service,
  network,
}) => {
  // Two browser starts and a kill need more than the usual time, and this triples the limit.
  test.slow();
  // The line has 18 characters with its break, so the text has 3996. The last break is cut off on
  // publishing, hence the trim in the later comparison.
  const body = "Туман над озером.\n".repeat(222);
  let context = await killable.start();
  await service.signIn(context, "Анна");
  let page = await openWindow(context);
  await openApp(page, network, "#stories");
  await openForm(page);
  await text(page).fill(body);
  // at its first start a browser keeps the disk busy
  await expect(page.locator("[data-draft-status]")).toContainText("Текст и настройки сохранены", { timeout: 30_000 });
  await page.reload();
  await openForm(page);
  await expect(text(page)).toHaveValue(body);
  // The second window shows the same draft, so both are about to publish one and the same status.
  const other = await openWindow(context);
  await openApp(other, network, "#stories");
  await openForm(other);
  await expect(text(other)).toHaveValue(body);

  // Publishing is closed for both windows, so two attempts are waiting on the device when the
  // browser is killed.
  network.closed = "POST /api/posts";
  await publish(page);
  await expect(toast(page)).toContainText("Отправка приостановлена");
  await publish(other);
  await expect(toast(other)).toContainText("Отправка приостановлена");
  await killable.kill();
  // The network is opened again only after the kill, so neither window can deliver the status
  // beforehand.
  network.heal();

  context = await killable.start();
  // the killed browser had no time to store its cookies
  await service.signIn(context, "Анна");
  page = await openWindow(context);
  await openApp(page, network, "#stories");
  await expect(page.locator(".posts")).toContainText("Мой статус · 1");
  expect(published(service)).toEqual([body.trim()]);
  // Once the status is out, its draft must be gone too, or it could be published again by hand.
  await openForm(page);
  await expect(text(page)).toHaveValue("");
});

test("a large film goes on where the page was ended", async ({ page, context, service, network }) => {
  await service.signIn(context, "Анна");
  await openApp(page, network, "#stories");
  await openForm(page);
  // The film is made large so that it travels in several pieces and the reload can fall between
  // them.
  const buffer = longer(readFileSync("tests/media/film.mp4"), 6_000_000);
  await page.locator("#postForm [type=file]").setInputFiles({ name: "Лодка.mp4", mimeType: "video/mp4", buffer });
  await page.getByRole("button", { name: "Готово", exact: true }).click();
  await expect(page.locator("#postForm .fragment button")).toBeVisible();
  await text(page).fill("Лодка");
  // The watch begins before publishing, or the piece at offset 0 could be missed.
  const offsets = watchPieces(network);
  await publish(page);
  // With more than two pieces seen, the upload is under way but the film should not be complete
  // when the page is reloaded.
  await expect.poll(() => offsets.length).toBeGreaterThan(2);
  await page.reload();
  await expect.poll(() => published(service), { timeout: 30_000 }).toEqual(["Лодка"]);
  // The offset 0 occurs once in the whole journey, so after the reload the film went on and did
  // not start over.
  expect(offsets.filter((offset) => offset === 0)).toHaveLength(1);
});

test("a status that waited when the app was closed goes out with the next start, whatever screen that shows", async ({
  page,
  context,
  service,
  network,
}) => {
  await service.signIn(context, "Анна");
  await openApp(page, network, "#stories");
  await openForm(page);
  await text(page).fill("Ладога");
  network.closed = "POST /api/posts";
  await publish(page);
  await expect(toast(page)).toContainText("Отправка приостановлена");
  await page.close();
  network.heal();
  // The app starts on another screen, so sending what waits must not depend on the screen with the
  // statuses.
  await openApp(await context.newPage(), network, "#market");
  await expect.poll(() => published(service)).toEqual(["Ладога"]);
});

test("the stricter of two audiences is preselected, and costs no text", async ({ page, context, service }) => {
  await service.signIn(context, "Анна");
  await openApp(page, service, "#stories");
  await openForm(page);
  await text(page).fill("Ладога");
  await expect(page.locator("[data-draft-status]")).toContainText("сохранены на устройстве");
  // The draft has to be on the device before the form is closed, since the form is opened anew
  // after the setting was changed.
  await page.locator("#modal [data-close]").click();
  await page.locator("header summary").first().click();
  await page.getByRole("button", { name: "Конфиденциальность Stories" }).click();
  await page.getByLabel("Кто увидит новые Stories").selectOption("contacts");
  await page.getByRole("button", { name: "Сохранить", exact: true }).click();
  await openForm(page);
  // The draft was begun under a wider audience, and the setting has since become stricter. The
  // stricter one must win, while the text of the draft stays.
  await expect(page.getByLabel("Кто увидит")).toHaveValue("contacts");
  await expect(text(page)).toHaveValue("Ладога");
  await publish(page);
  await expect(toast(page)).toHaveText("Stories опубликована.");
  // The form could show one audience and send another, so the stored post is asked as well.
  const audience = service.change(({ one }) => one("select audience from posts where body = 'Ладога'"));
  expect(audience).toEqual({ audience: "contacts" });
});
