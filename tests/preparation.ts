import type { Page } from "@playwright/test";

/** Runs a whole preparation for offline use, as the storage settings do. */
export async function prepare(page: Page): Promise<void> {
  // before that nobody hears the question, and the page's first run may read less than everything
  await page.waitForFunction(() => document.documentElement.dataset.offlinePreparation);
  await page.evaluate(async () => {
    const { id: owner } = await (await fetch("/api/me")).json();
    await new Promise<void>((resolve) => {
      const ask = () => window.dispatchEvent(new CustomEvent("quilba-offline-prepare", { detail: { owner } }));
      /** The run that is on. An earlier one may still report its start after it has stood in the way. */
      let run: "ours" | "earlier" | null = null;
      window.addEventListener("quilba-offline-progress", ({ detail }: CustomEventInit) => {
        const { running, complete, completed } = detail;
        if (running && complete === false) run = "earlier";
        else if (running && completed === undefined) run ??= "ours";
        else if (!running && complete && run === "ours") resolve();
        else if (!running) {
          run = null;
          setTimeout(ask, 500);
        }
      });
      ask();
    });
  });
}
