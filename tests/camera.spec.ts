/*
 * Takes photos and films with the page's own camera dialogs and checks that they can be seen or
 * played where they end up. In a conversation, an item is chosen, recorded, awaited as a card in
 * the form and sent, and then Boris opens the chat. One test kills the browser during a film and
 * goes on after a second start, so it depends on what was stored while recording. The portrait
 * needs no conversation and is followed through framing and saving to a reload.
 */
import type { Page } from "@playwright/test";
import { card, openChat, playToEnd, press } from "./recordings";
import { expect, openApp, test } from "./service";

/** Anna takes photos and films with her phone, and Boris receives them. */

const attach = async (page: Page, item: string) => {
  await page.getByRole("button", { name: "Прикрепить файл" }).click();
  await page.locator(".attach").getByRole("button", { name: item, exact: true }).click();
};
test.use({ viewport: { width: 390, height: 844 } });

test("a photo and a film, taken in the conversation", async ({ browser, context, service }) => {
  const desk = await browser.newContext();
  await service.signIn(desk, "Борис");
  const boris = await desk.newPage();
  // Opened before anything is sent, so the photo and the film have to reach a page that is already
  // running.
  await openApp(boris, service);
  const anna = await openChat(context, service);

  await attach(anna, "Камера");
  await press(anna, "Сделать фото");
  await expect(card(anna)).toContainText("photo.jpg");
  await anna.locator("#sendForm [type=submit]").click();

  await attach(anna, "Видео");
  await press(anna, "Начать запись");
  await expect(anna.locator(".attach")).toHaveAttribute("data-recording", "1");
  // Four seconds are filmed and more than three must be playable at the other end, which leaves up
  // to one for starting and stopping.
  await anna.waitForTimeout(4000);
  await press(anna, "Остановить и прикрепить");
  await expect(card(anna)).toContainText("video.webm");
  await expect(anna.locator('[data-part="video"]')).toHaveCount(0);
  await anna.locator("#sendForm [type=submit]").click();

  await boris.locator(".chat-row", { hasText: "Анна" }).click();
  await expect(boris.locator(".bubble img")).toBeVisible({ timeout: 20_000 });
  expect(await playToEnd(boris, ".bubble video")).toBeGreaterThan(3);
  await desk.close();
});

test("a film that was cut off by a killed browser", async ({ browser, killable, service }) => {
  const desk = await browser.newContext();
  await service.signIn(desk, "Борис");
  const anna = await openChat(await killable.start(), service);
  await attach(anna, "Видео");
  await press(anna, "Начать запись");
  await expect(anna.getByRole("button", { name: "Остановить и прикрепить" })).toBeEnabled({ timeout: 30_000 });
  // the second copy contains five more seconds than the first one
  await anna.waitForTimeout(7500);
  // The recording was never stopped, so only the copies stored along the way can be left.
  await killable.kill();

  // Relies on the browser's data outliving the kill: the second start has to find the stored part.
  const again = await openChat(await killable.start(), service);
  await press(again, "Восстановить сохранённую часть видео");
  await expect(card(again)).toContainText("video.webm");
  await expect(again.locator('[data-part="video"]')).toHaveCount(0);
  // The five seconds that the second copy adds are enough to pass this bound.
  expect(await playToEnd(again, '[data-part="file"] video')).toBeGreaterThan(4);
  await again.locator("#sendForm [type=submit]").click();

  const boris = await desk.newPage();
  await openApp(boris, service);
  await boris.locator(".chat-row", { hasText: "Анна" }).click();
  expect(await playToEnd(boris, ".bubble video")).toBeGreaterThan(4);
  await desk.close();
});

test("a portrait for the profile, framed by hand", async ({ context, service }) => {
  await service.signIn(context, "Анна");
  const page = await context.newPage();
  await openApp(page, service);
  const openProfile = async () => {
    await page.getByLabel("Меню приложения").click();
    await page.getByRole("button", { name: "Мой профиль и настройки" }).click();
  };
  await openProfile();
  await press(page, "Изменить фото");
  await press(page, "Снять камерой");
  await press(page, "Сделать снимок");
  const picture = page.locator(".avatar-editor canvas");
  // Enlarged first, so that the picture has room to be moved within its frame.
  await page.getByLabel("Масштаб").fill("2");
  const framed = () => picture.evaluate((canvas: HTMLCanvasElement) => canvas.toDataURL());
  // Taken after the scaling, so that the difference awaited below is the work of the drag.
  const before = await framed();
  const { x = 0, y = 0, width = 0, height = 0 } = (await picture.boundingBox()) ?? {};
  await page.mouse.move(x + width / 2, y + height / 2);
  await page.mouse.down();
  // Drags from the middle to the right edge: with a width of 300 that is from x + 150 to x + 300,
  // in three moves.
  await page.mouse.move(x + width, y + height / 2, { steps: 3 });
  await page.mouse.up();
  await expect.poll(framed).not.toBe(before);
  await press(page, "Сохранить фото");
  await expect(page.locator("#modal").getByText("Фото профиля сохранено.")).toBeVisible();
  // Drops what the page holds in memory, so the portrait seen afterwards must have been saved.
  await page.reload();
  await openProfile();
  await expect(page.getByAltText("Фото моего профиля")).toBeVisible();
});
