import type { Page } from "@playwright/test";

/**
 * Opens the app, and returns after how many ms the first frame contains the selector. The page reports that itself,
 * because every question from here would inject a large script, which a slow phone runs for 300 ms.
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

/** Runs in the page. */
function timeFromReply({ path, selector }: { path: string; selector: string }): void {
  let read = Number.NaN;
  const ask = globalThis.fetch;
  globalThis.fetch = async (request, options) => {
    const response = await ask(request, options);
    const json = response.json.bind(response);
    response.json = async () => {
      const data: unknown = await json();
      if (String(request).includes(path)) read = performance.now();
      return data;
    };
    return response;
  };
  const observer = new MutationObserver(() => {
    if (!document.querySelector(selector)) return;
    observer.disconnect();
    // the next task runs after this frame was drawn
    requestAnimationFrame(() => {
      const { port1, port2 } = new MessageChannel();
      port1.onmessage = () => console.info("shown", performance.now() - read);
      port2.postMessage(null);
    });
  });
  observer.observe(document, { childList: true, subtree: true });
}

/**
 * From now on, each page prints "shown" with the ms between the reply with the list and the frame with the selector.
 */
export async function watchFromReply(page: Page, path: string, selector: string): Promise<void> {
  // the compiler calls this function to name functions, and the page doesn't have it
  await page.addInitScript("globalThis.__name = (work) => work");
  await page.addInitScript(timeFromReply, { path, selector });
}
