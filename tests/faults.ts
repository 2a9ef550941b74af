import type { BrowserContext } from "@playwright/test";

/** Errors that the browser reports for harmless reasons. */
const meant = [
  /ResizeObserver loop/,
  // where the runner blocks service workers, their registration is undefined
  /reading 'installing'/,
];

/** Whether an error comes from a page of the app. Scripts of the journeys also run in the empty page before it. */
const isOfApp = (stack: string) => stack === "" || /https?:/.test(stack);

/** The errors in the pages of the current journey. A worker of the runner has one journey at a time. */
export const faults: string[] = [];

/** Runs in every page: a violation of its Content-Security-Policy becomes an error that nobody catches. */
function reportViolations(): void {
  addEventListener(
    "securitypolicyviolation",
    ({ documentURI, effectiveDirective, blockedURI, sourceFile, lineNumber }) =>
      reportError(
        new Error(`${documentURI} violates its ${effectiveDirective}: ${blockedURI} (${sourceFile}:${lineNumber})`),
      ),
  );
}

/** Records uncaught errors of the pages. They fail the journey, even if the user hasn't noticed anything. */
export async function watchFaults(context: BrowserContext): Promise<void> {
  context.on("weberror", (event) => {
    const { name, message, stack = "" } = event.error();
    if (isOfApp(stack) && !meant.some((words) => words.test(message))) faults.push(stack || `${name}: ${message}`);
  });
  await context.addInitScript(reportViolations);
}
