import type { Locator } from "@playwright/test";

/**
 * Returns the ms that the browser alone takes to show these rows of the page once more, above the others: it reads
 * their markup and lays it out. The page rests before, as it does before the app's own work: a busy one is faster.
 */
export const timeAlone = (rows: Locator, restMs: number): Promise<number> =>
  rows.evaluateAll(async (shown, rest) => {
    await new Promise((done) => setTimeout(done, rest));
    const [first] = shown;
    if (!first) throw new Error("there are no rows");
    const markup = shown.map(({ outerHTML }) => outerHTML).join("");
    const start = performance.now();
    first.insertAdjacentHTML("beforebegin", markup);
    document.body.getBoundingClientRect();
    const ms = performance.now() - start;
    for (const _ of shown) first.previousElementSibling?.remove();
    return ms;
  }, restMs);
