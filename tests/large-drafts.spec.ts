/*
 * Follows one file of 20 MiB from Anna's device to Boris and back out of her storage. She attaches
 * and sends it without a network, with a reload and a second window in between, and it leaves once
 * the network is back. Boris's download is compared with the original by its hash. At the end the
 * draft that remains on her device is deleted, while the message still needs the file.
 */
import { createHash, randomBytes } from "node:crypto";
import { readFileSync, writeFileSync } from "node:fs";
import type { Locator, Page } from "@playwright/test";
import { expect } from "./service";
import { test } from "./two-people";

/** Anna sends Boris what is too large for one piece. */

const mebibyte = 1024 * 1024;
/**
 * Comparing hashes keeps a failure readable: two short texts differ instead of 20 MiB of bytes.
 */
const digest = (bytes: Uint8Array) => createHash("sha256").update(bytes).digest("hex");

const card = (page: Page): Locator => page.locator('[data-part="file"]');
const send = (page: Page) => page.locator("#sendForm [type=submit]").click();
const storing = (page: Page): Locator => page.locator('[data-part="storing"]');

/**
 * Needs at least one draft, as it waits for the first row. The locator it returns is evaluated
 * anew at each check, so it can also show that the rows have gone.
 */
async function openDrafts(page: Page): Promise<Locator> {
  await page.locator("#chatSettings").click();
  await page.locator('[data-chat-action="more"]').click();
  await page.getByRole("button", { name: "Черновики вложений" }).click();
  await expect(page.locator(".file-row").first()).toBeVisible();
  return page.locator(".file-row");
}

test("a large file outlives reloads without a network, arrives as it was, and goes from the device when it is deleted", async ({
  anna,
  boris,
}, testInfo) => {
  // With random bytes, a piece that is lost, doubled or misplaced changes the hash.
  const bytes = randomBytes(20 * mebibyte);
  const path = testInfo.outputPath("Фото с дачи.zip");
  writeFileSync(path, bytes);
  // who loses the network in the first seconds has nothing to start from yet
  await expect(anna.locator("html")).toHaveAttribute("data-offline-preparation", "ready", { timeout: 30_000 });
  await anna.context().setOffline(true);
  await anna.locator("#chatUpload").setInputFiles(path);
  await expect(card(anna)).toContainText("Фото с дачи.zip20,0 МБ · ещё не отправлено");
  await anna.locator("#messageInput").fill("Всё лето");
  // The reload comes after the storing mark has gone, so that the whole file has to come back from
  // the device.
  await expect(storing(anna)).toHaveCount(0, { timeout: 30_000 });
  await anna.reload();
  await expect(card(anna)).toContainText("Фото с дачи.zip");

  // a window beside it has it, too, until it is sent
  const beside = await anna.context().newPage();
  await beside.goto(anna.url());
  await expect(card(beside)).toContainText("Фото с дачи.zip");
  await send(anna);
  await expect(card(anna)).toHaveCount(0);
  // Without a network the message waits in the queue, where it can still be cancelled.
  await expect(anna.locator("[data-queue-cancel]")).toBeVisible();
  // somebody turns to it; the browser of a test has all its pages in focus
  await beside.evaluate(() => window.dispatchEvent(new Event("focus")));
  await expect(card(beside)).toHaveCount(0);
  await beside.close();
  await anna.context().setOffline(false);

  await boris.locator(".chat-row").click();
  const bubble = boris.locator(".bubble", { hasText: "Всё лето" });
  await expect(bubble).toBeVisible({ timeout: 60_000 });
  const download = boris.waitForEvent("download");
  await bubble.locator(".media-download").click();
  const file = await download;
  expect([file.suggestedFilename(), digest(readFileSync(await file.path()))]).toEqual([
    "Фото с дачи.zip",
    digest(bytes),
  ]);
  // One bubble shows that the reloads and the second window have not sent the message twice.
  await expect(boris.locator(".bubble")).toHaveCount(1);

  await anna.reload();
  await expect(anna.locator(".bubble")).toHaveCount(1);
  await expect(card(anna)).toHaveCount(0);
  // Sending empties the field but not the device: the file is still listed among the drafts.
  const rows = await openDrafts(anna);
  await expect(rows).toContainText("Фото с дачи.zip · 20,0 МиБ");
  await anna.getByRole("button", { name: "Удалить большой черновик" }).click();
  await anna.getByRole("button", { name: "Удалить черновик навсегда" }).click();
  await expect(rows).toHaveCount(0);
  await expect(anna.locator("#notice")).toContainText("Черновик удалён. Файл ещё нужен сообщению или избранному");
});
