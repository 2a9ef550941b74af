import type { BrowserContext } from "@playwright/test";

/** What the browser says by itself, and no fault of the code. */
const meant = [
  /ResizeObserver loop/,
  // where the runner blocks service workers, their registration is nothing at all
  /reading 'installing'/,
];

/** What journeys put into a page also runs where nothing of the app is: in the empty one before its first address. */
const isOfApp = (stack: string) => stack === "" || /https?:/.test(stack);

/** What the pages of this journey have run into; a worker of the runner has one journey at a time. */
export const faults: string[] = [];

/** An error that nobody catches fails the journey, whatever the user has seen of it. */
export function watchFaults(context: BrowserContext): void {
  context.on("weberror", (event) => {
    const { name, message, stack = "" } = event.error();
    if (isOfApp(stack) && !meant.some((words) => words.test(message))) faults.push(stack || `${name}: ${message}`);
  });
}
