/*
 * Reads a chat with a photo while the service answers, then takes away the service worker and the
 * API and opens the app again. The order matters, because the second half can only show messages
 * and a photo that the first half left in the browser.
 */
import { welcome } from "../service/samples/samples";
import { expect, test } from "./native-shell";
import { openApp, untilInstalled } from "./service";

test("without a network and without a worker, the Android app shows what was read", async ({
  context,
  page,
  service,
}) => {
  const anna = await service.signIn(context, "Анна");
  service.change((own) => own.atomic(() => welcome(own, anna)));
  await openApp(page, service);
  await untilInstalled(page);
  const chat = page.getByRole("button", { name: /Марина Ковалёва/ }).first();
  const photo = page.locator(".message-media img").first();
  // An image that failed to load can still be visible, but its natural width stays 0.
  const isSeen = () => photo.evaluate((image: HTMLImageElement) => image.naturalWidth > 0);
  await page.reload();
  await chat.click();
  await expect.poll(isSeen).toBe(true);

  // the phone has cleared its workers, and the server is away; the files of the app come out of its package
  await page.evaluate(async () => {
    for (const registration of await navigator.serviceWorker.getRegistrations()) await registration.unregister();
  });
  await context.addInitScript(() => {
    navigator.serviceWorker.register = () => Promise.reject(new Error("no worker"));
  });
  await context.route("**/api/**", (route) => route.abort());
  // An unregistered worker keeps controlling a page that is already open, so the page has to be
  // left first.
  await page.goto("about:blank");
  await openApp(page, service);
  expect(await page.evaluate(() => navigator.serviceWorker.controller)).toBeNull();
  if (!(await photo.isVisible())) await chat.click();
  await expect(page.locator("#messages")).toContainText("Ладога, шесть утра");
  await expect.poll(isSeen).toBe(true);
  await expect(page.locator("html")).toHaveClass(/quilba-offline/);
});
