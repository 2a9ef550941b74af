import type { Page } from "@playwright/test";
import { expect } from "./service";
import { overBadLine as test } from "./two-people";

/** Whose phone has no room for another letter can still write, as long as the line is good. */

/** From now on the device takes no record, from the page or from the service worker. */
async function fillDevice(page: Page): Promise<void> {
  const refuse = () => {
    for (const name of ["put", "add"] as const)
      IDBObjectStore.prototype[name] = () => {
        throw new DOMException("full", "QuotaExceededError");
      };
  };
  await page.evaluate(refuse);
  for (const worker of page.context().serviceWorkers()) await worker.evaluate(refuse);
}

const png = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==",
  "base64",
);

test("messages and a photo arrive once, and what has not arrived stays in the field", async ({
  anna,
  boris,
  network,
}) => {
  const field = anna.locator("#messageInput");
  const press = () => anna.locator("#sendForm [type=submit]").click();
  const texts = (page: Page) => page.locator("#messages .message-text");
  await fillDevice(anna);
  await field.pressSequentially("Привет");
  await press();
  await expect(anna.locator(".bubble.mine .message-receipt")).toBeAttached();
  await expect(field).toHaveValue("");

  network.closed = "POST /api/thread";
  await field.fill("Буду в семь");
  await press();
  await expect(anna.getByText("На устройстве нет места, чтобы сохранить сообщение")).toBeVisible();
  await expect(field).toHaveValue("Буду в семь");
  network.heal();
  network.next("POST /api/thread", "broken answer");
  await press();
  // the history shows that it has arrived
  await expect(texts(anna)).toHaveText(["Привет", "Буду в семь"]);
  await expect(field).toHaveValue("");

  await anna.locator("#chatUpload").setInputFiles({ name: "Ладога.png", mimeType: "image/png", buffer: png });
  await expect(anna.locator("#attachmentPreview")).toContainText("На устройстве закончилось место");
  await field.fill("Вот она");
  await press();
  await expect(anna.locator(".bubble.mine .message-receipt")).toHaveCount(3);
  await expect(anna.locator("#attachmentPreview b")).toHaveCount(0);

  await boris.locator("[data-chat]", { hasText: "Анна" }).click();
  await expect(texts(boris)).toHaveText(["Привет", "Буду в семь", "Вот она"]);
  await expect(boris.locator("#messages .message-media")).toHaveCount(1);
});
