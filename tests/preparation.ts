import type { Page } from "@playwright/test";

/** One whole preparation for offline use, asked for as the storage settings do. */
export const prepare = (page: Page): Promise<void> =>
  page.evaluate(async () => {
    const { id: owner } = await (await fetch("/api/me")).json();
    await new Promise<void>((resolve) => {
      const ask = () => window.dispatchEvent(new CustomEvent("quilba-offline-prepare", { detail: { owner } }));
      let isOurs = false;
      window.addEventListener("quilba-offline-progress", ({ detail }: CustomEventInit) => {
        if (!("complete" in detail || "completed" in detail)) isOurs = true;
        else if (detail.complete && isOurs) resolve();
        // a run that had begun before, or one that was cut short
        else if ("complete" in detail) setTimeout(ask, 500);
      });
      ask();
    });
  });
