/*
 * Drives a page of animated film cards and follows playback by the browser's own animation clock.
 * `running` counts the animations at play in the whole page, `time` reads the timer of one card,
 * and the test compares these numbers around its button presses. The steps build on one another:
 * the second film is started while the first still plays.
 */
import type { Locator, Page } from "@playwright/test";
import { expect, test } from "./service";

const running = (scope: Page) =>
  scope.evaluate(() => document.getAnimations().filter((move) => move.playState === "running").length);
/**
 * A card without a timer or an animation gives NaN, which is neither greater nor less than a
 * limit, so the polls go on waiting.
 */
const time = (film: Locator) =>
  film.evaluate((card) => Number(card.querySelector(".film-time")?.getAnimations()[0]?.currentTime));

test("a child watches films: none begins by itself, one plays at a time, and each can be seen again", async ({
  page,
  service,
}) => {
  const outside: string[] = [];
  // Listening starts before the page is opened, so that its first loads count too.
  page.on("request", (request) => {
    if (!request.url().startsWith(service.address)) outside.push(request.url());
  });
  await page.goto(`${service.address}/cartoons.html`);
  const [first, second] = [page.locator(".film").first(), page.locator(".film").nth(1)];
  await expect(second).toBeVisible();
  expect(await running(page)).toBe(0);

  // The second click of the pair must not stop the film again: the timer has to get past 200 ms.
  await first.getByRole("button", { name: "Смотреть" }).dblclick();
  await expect.poll(() => time(first)).toBeGreaterThan(200);
  await first.getByRole("button", { name: "Пауза" }).press("Enter");
  const pausedAt = await time(first);
  expect(await running(page)).toBe(0);
  await first.getByRole("button", { name: "Смотреть" }).click();
  await expect.poll(() => time(first)).toBeGreaterThan(pausedAt);

  await second.getByRole("button", { name: "Смотреть" }).click();
  await expect(first.getByRole("button", { name: "Смотреть" })).toBeVisible();
  await expect.poll(() => time(second)).toBeGreaterThan(0);

  // Moves the card's animations close to their end. The button must then offer to watch again, and
  // a time below 10 seconds shows a new start.
  await second.evaluate((card) => {
    for (const move of card.getAnimations({ subtree: true })) move.currentTime = 28_900;
  });
  await second.getByRole("button", { name: "Смотреть" }).click();
  await expect.poll(() => time(second)).toBeLessThan(10_000);
  await second.getByRole("button", { name: "Сначала" }).click();
  await expect(second.getByRole("button", { name: "Пауза" })).toBeVisible();

  expect(outside).toEqual([]);
  await page.getByRole("button", { name: "Назад" }).click();
  await expect(page).toHaveURL(`${service.address}/interactive.html?tab=kids`);
});
