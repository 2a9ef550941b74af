import type { Page } from "@playwright/test";

/**
 * Opens the app; answers after how many ms the first frame shows what the selector names. The page tells it by itself:
 * each question from here puts a large script into the page, which a slow phone runs for 300 ms.
 */
export async function openUntilShown(page: Page, address: string, selector: string): Promise<number> {
  await page.addInitScript((wanted) => {
    const observer = new MutationObserver(() => {
      if (!document.querySelector(wanted)) return;
      observer.disconnect();
      requestAnimationFrame(() => console.info("shown", performance.now()));
    });
    observer.observe(document, { childList: true, subtree: true, attributes: true });
  }, selector);
  const shown = page.waitForEvent("console", (message) => message.text().startsWith("shown "));
  await page.goto(`${address}/app`, { waitUntil: "commit" });
  return Number((await shown).text().slice("shown ".length));
}
