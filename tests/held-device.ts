import type { Page } from "@playwright/test";

/** The device has other work: whatever the page reads or writes there waits until the returned function is called. */
export async function holdDevice(page: Page): Promise<() => Promise<void>> {
  const held = await page.evaluateHandle(async () => {
    const work = { isDone: false };
    for (const { name = "" } of await indexedDB.databases()) {
      const opening = indexedDB.open(name);
      await new Promise((opened) => opening.addEventListener("success", opened));
      const names = [...opening.result.objectStoreNames];
      const store = opening.result.transaction(names, "readwrite").objectStore(names[0] ?? "");
      await new Promise((begun) => {
        function goOn(): void {
          begun(null);
          if (work.isDone) opening.result.close();
          else store.count().onsuccess = goOn;
        }
        store.count().onsuccess = goOn;
      });
    }
    return work;
  });
  return () =>
    held.evaluate((work) => {
      work.isDone = true;
    });
}
