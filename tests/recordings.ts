import type { BrowserContext, Page } from "@playwright/test";
import { expect, openApp, type TestService } from "./service";

/** Helps journeys in which Anna records something for Boris. */

/** Opens her chat with him. `at` is the address at which she reaches the service. */
export async function openChat(
  context: BrowserContext,
  service: TestService,
  at: Pick<TestService, "address"> = service,
): Promise<Page> {
  // signs Boris in first, so that there is somebody to write to
  await service.signIn(context, "Борис");
  await service.signIn(context, "Анна");
  const page = await context.newPage();
  await openApp(page, at, "#people");
  await page.locator(".person", { hasText: "Борис" }).getByRole("button", { name: "Написать" }).click();
  await expect(page.locator("#messageInput")).toBeVisible();
  return page;
}

export const press = (page: Page, name: string) => page.getByRole("button", { name, exact: true }).click();

/** The attached file in the message field. */
export const card = (page: Page) => page.locator('[data-part="file"]');

/** Plays a recording to its end, and returns its duration. */
export const playToEnd = (page: Page, selector: string) =>
  page.locator(selector).evaluate(async (player: HTMLMediaElement) => {
    player.muted = true;
    player.playbackRate = 4;
    const ended = new Promise((resolve, reject) => {
      player.onended = resolve;
      player.onerror = () => reject(new Error(player.error?.message));
    });
    await player.play();
    await ended;
    return player.currentTime;
  });
