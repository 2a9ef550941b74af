import type { BrowserContext, Page } from "@playwright/test";
import { welcome } from "../service/samples/samples";
import { expect, openApp, type TestService, untilInstalled } from "./service";

/** The files that a new user has been sent, and the windows that show them. */

export const documentLink = ".message-media a:not(.media-download, :has(img))";
export const status = (page: Page) => page.locator("#status");

/** Opens the sample conversations of a new user. */
export async function openSamples(context: BrowserContext, service: TestService, page: Page): Promise<void> {
  const anna = await service.signIn(context, "Анна");
  service.change((running) => running.atomic(() => welcome(running, anna)));
  await openApp(page, service);
  // from now on, the app works without a network
  await untilInstalled(page);
}

export async function openTalk(page: Page, name: string): Promise<void> {
  await page.locator(".chat-row", { hasText: name }).click();
  await expect(page.locator(".chat-title")).toContainText(name);
}

/** Presses a link, and returns the file viewer that it opens in a new window. */
export async function openFile(page: Page, link: string): Promise<Page> {
  const [viewer] = await Promise.all([page.waitForEvent("popup"), page.locator(link).last().click()]);
  return viewer;
}
