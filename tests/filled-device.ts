import type { Page } from "@playwright/test";

/** From now on the device takes no record, from the page or from the service worker. */
export async function fillDevice(page: Page): Promise<void> {
  const refuse = () => {
    for (const name of ["put", "add"] as const)
      IDBObjectStore.prototype[name] = () => {
        throw new DOMException("full", "QuotaExceededError");
      };
  };
  await page.evaluate(refuse);
  for (const worker of page.context().serviceWorkers()) await worker.evaluate(refuse);
}
