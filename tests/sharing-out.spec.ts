/*
 * Checks that a photo and its caption can be handed from a conversation to another app, first
 * through the phone's own sharing as seen in window.phone, then through the browser's
 * navigator.share. Both tests take the same path: openTalk signs Anna in and opens the
 * conversation, share picks the entry in the message's menu, and choose and status find the button
 * and the status line by which the outcome is judged.
 */
import { readFileSync } from "node:fs";
import type { BrowserContext, Page } from "@playwright/test";
import { welcome } from "../service/samples/samples";
import { openFaultyNetwork } from "./faulty-network";
import { test as inShell } from "./native-shell";
import { expect, openApp, type TestService, test, untilInstalled } from "./service";

/** Messages go to another app: a messenger, or the mail. */

/** Anna reads what Marina has sent her. */
async function openTalk(
  context: BrowserContext,
  page: Page,
  service: TestService,
  { address } = service as Pick<TestService, "address">,
): Promise<void> {
  // The account and its sample messages are made on the service itself. Only the page goes through
  // address, which a caller can point to the faulty network.
  const anna = await service.signIn(context, "Анна");
  service.change((running) => running.atomic(() => welcome(running, anna)));
  await openApp(page, { address });
  await page.locator(".chat-row", { hasText: "Марина" }).click();
  await expect(page.locator(".chat-title")).toContainText("Марина");
}

async function share(page: Page, message: string): Promise<void> {
  await page.locator(".bubble", { hasText: message }).locator("[data-message-menu][aria-label]").click();
  await page.getByRole("button", { name: "В другой мессенджер / почту" }).click();
}

const choose = (page: Page) => page.getByRole("button", { name: "Выбрать приложение" });
const status = (page: Page) => page.locator(".message-share [role=status]");

inShell(
  "the phone gives a photo and its words to another app, on a slow line too",
  async ({ context, page, service }) => {
    const network = await openFaultyNetwork(service);
    await openTalk(context, page, service, network);
    // The delay begins after the conversation is open, so it slows the sharing alone. The text
    // about preparing must appear within 1000 ms, before an answer held for 1500 ms.
    network.delayMs = 1500;
    const cached = () => page.evaluate(() => window.phone.sharing.cache.size);

    await share(page, "Ладога, шесть утра");
    await expect(status(page)).toHaveText("Подготавливаем сообщения и вложения…", { timeout: 1000 });
    await expect(choose(page)).toBeDisabled();
    await expect(choose(page)).toBeEnabled();
    expect(await cached()).toBe(1);
    // who goes back gives nothing away
    await page.goBack();
    await expect(status(page)).toBeHidden();
    // Polled, because the files may be dropped a moment after the dialog has gone.
    await expect.poll(cached).toBe(0);
    await expect(page.locator(".chat-title")).toContainText("Марина");

    await share(page, "Ладога, шесть утра");
    await expect(choose(page)).toBeEnabled();
    await page.evaluate(() => {
      window.phone.sharing.chooses = false;
    });
    await choose(page).click();
    await expect(status(page)).toHaveText("Пересылка отменена.");
    await page.evaluate(() => {
      window.phone.sharing.chooses = true;
    });
    // The same button works again after a cancelled choice, without preparing the message anew.
    await choose(page).click();
    await expect(status(page)).toHaveText("Передано выбранному приложению. Отправку подтвердите в нём.");
    await page.getByRole("button", { name: "Закрыть" }).click();

    const shared = await page.evaluate(() => {
      const { shared, cache } = window.phone.sharing;
      return { shared, files: [...cache].map(([path, bytes]) => [path, bytes.length]) };
    });
    // A list of one also proves that neither the abandoned nor the cancelled attempt handed
    // anything over.
    expect(shared.shared).toMatchObject([{ text: "Ладога, шесть утра" }]);
    expect(shared.files).toEqual([
      [expect.stringMatching(/-0-lake\.jpg$/), readFileSync("service/samples/lake.jpg").length],
    ]);
    expect(shared.shared[0]?.files).toEqual([expect.stringContaining(String(shared.files[0]?.[0]))]);
    await network.close();
  },
);

test("a browser shares a photo that was seen, without a network", async ({ context, page, service }) => {
  // An init script runs again at the reload below, so the list starts empty there too.
  await page.addInitScript(() => {
    const shared: ShareData[] = [];
    Object.assign(window, { shared });
    // the browser opens its chooser only for a press
    navigator.share = async (data) => {
      if (!navigator.userActivation.isActive) throw new DOMException("", "NotAllowedError");
      shared.push(data ?? {});
    };
    navigator.canShare = () => true;
  });
  await openTalk(context, page, service);
  await untilInstalled(page);
  await page.reload();
  const photo = page.locator(".bubble", { hasText: "Ладога, шесть утра" }).locator("img");
  // naturalWidth stays 0 until the picture has loaded, which must happen before the network goes.
  await expect.poll(() => photo.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBeTruthy();

  await context.setOffline(true);
  await share(page, "Ладога, шесть утра");
  await choose(page).click();
  await expect(status(page)).toHaveText("Передано выбранному приложению. Отправку подтвердите в нём.");
  // File objects don't survive the way out of the page, so their name, type and size are read
  // inside it.
  const sizes = await page.evaluate(() =>
    (window as unknown as { shared: ShareData[] }).shared.map(({ text, files }) => [
      text,
      files?.map((f) => [f.name, f.type, f.size]),
    ]),
  );
  const size = readFileSync("service/samples/lake.jpg").length;
  expect(sizes).toEqual([["Ладога, шесть утра", [["lake.jpg", "image/jpeg", size]]]]);
});
