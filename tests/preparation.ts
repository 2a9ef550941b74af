import type { Page } from "@playwright/test";

/** Runs a whole preparation for offline use, as the storage settings do. */
export const prepare = (page: Page): Promise<void> =>
  page.evaluate(async () => {
    const { id: owner } = await (await fetch("/api/me")).json();
    await new Promise<void>((resolve) => {
      const ask = () => window.dispatchEvent(new CustomEvent("quilba-offline-prepare", { detail: { owner } }));
      let isOurs = false;
      window.addEventListener("quilba-offline-progress", ({ detail }: CustomEventInit) => {
        if (!("complete" in detail || "completed" in detail)) isOurs = true;
        else if (detail.complete && isOurs) resolve();
        // an earlier run has ended, or this one was interrupted
        else if ("complete" in detail) setTimeout(ask, 500);
      });
      ask();
    });
  });
