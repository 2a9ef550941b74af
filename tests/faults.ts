import type { BrowserContext } from "@playwright/test";

/** Errors that a page may have: the browser's own words, and no fault of the code. */
const meant = [/ResizeObserver loop/];

/** What the pages of this journey have run into; a worker of the runner has one journey at a time. */
export const faults: string[] = [];

/** An error that nobody catches fails the journey, whatever the user has seen of it. */
export function watchFaults(context: BrowserContext): void {
  context.on("weberror", (event) => {
    const { message, stack } = event.error();
    if (!meant.some((words) => words.test(message))) faults.push(stack ?? message);
  });
}
