import { randomUUID } from "node:crypto";
import type { BrowserContext } from "@playwright/test";
import { openFaultyNetwork } from "./faulty-network";
import { expect, openApp, type TestService, test } from "./service";

/** What a browser hears and says while its user only looks: on a slow line, and where nothing may be stored. */

/** A group of two, with one message of the other one. */
async function openGroup(service: TestService, context: BrowserContext): Promise<{ group: string; message: string }> {
  const anna = await service.signIn(context, "Анна");
  await context.clearCookies();
  const boris = await service.signIn(context, "Борис");
  const [group, message] = [randomUUID(), randomUUID()];
  const now = Date.now();
  service.change(({ run }) => {
    const names = "id, scope, owner, title, format, created";
    run(`insert into chats (${names}) values (?, 'group', ?, 'Лыжи', 'Чат', ?)`, group, anna, now);
    for (const account of [anna, boris]) run("insert into members (chat, account) values (?, ?)", group, account);
    const columns = "id, chat, sender, body, created";
    run(`insert into messages (${columns}) values (?, ?, ?, 'Едем в субботу', ?)`, message, group, anna, now);
  });
  return { group, message };
}

test("on a slow line the sender learns that his message was read", async ({ page, context, service }) => {
  const network = await openFaultyNetwork(service);
  const { message } = await openGroup(service, context);
  await openApp(page, network);
  await page.waitForFunction(() => navigator.serviceWorker.controller);
  await page.waitForSelector('[data-offline-preparation="ready"]', { state: "attached" });
  network.delayMs = 1500;
  await page.locator(".chat-row").click();
  await expect(page.locator(".message-text")).toHaveText("Едем в субботу");
  const receipt = () =>
    service.change(({ one }) => one<{ receipt: number }>("select receipt from marks where message = ?", message));
  await expect.poll(receipt, { timeout: 15_000 }).toEqual({ receipt: 2 });
  await network.close();
});

test.describe("a browser that refuses storage", () => {
  test.use({ serviceWorkers: "block" });

  test("can read a group, for as long as the server allows it", async ({ page, context, service }) => {
    const { group } = await openGroup(service, context);
    await page.addInitScript(() => {
      indexedDB.open = () => {
        throw new DOMException("The user denied permission to access the database.", "SecurityError");
      };
    });
    await openApp(page, service);
    await page.locator(".chat-row").click();
    await expect(page.locator(".message-text")).toHaveText("Едем в субботу");
    // the next poll has come, and the watch over the access has looked more than once
    await page.waitForResponse((response) => response.url().includes("/api/thread") && response.status() === 304);
    await page.waitForTimeout(1500);
    await expect(page.locator(".message-text")).toHaveText("Едем в субботу");
    service.change(({ run }) => run("update members set status = 'rejected' where chat = ?", group));
    await expect(page.locator(".message-text")).toHaveCount(0);
  });
});
