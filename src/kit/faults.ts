/**
 * Messages with which browsers report a lost connection, a broken address or a missing feature. They use the same error
 * types as for mistakes in the code.
 */
const ofPlatform = /^(Failed to |NetworkError|Load failed|Invalid URL|network error|error loading|Importing a module)/i;

const isFault = (error: unknown): boolean =>
  (error instanceof TypeError || error instanceof ReferenceError || error instanceof RangeError) &&
  !ofPlatform.test(error.message);

/**
 * Call it in each `catch` block. Mistakes in the code then appear in the console and fail the tests, even if the user
 * sees only a polite message or none. It ignores all other errors: handling those is the caller's business.
 */
export function reportFault(error: unknown): void {
  // Node.js, where the local service uses this module, has no `reportError`
  if (isFault(error)) globalThis.reportError?.(error);
}

/** For `.catch()`, where the user needs no message. */
export const unheard = (error: unknown): undefined => {
  reportFault(error);
};

/** For `.catch()`, where the user needs no message and the caller gets `value` instead. */
export const orElse =
  <Value>(value: Value) =>
  (error: unknown): Value => {
    reportFault(error);
    return value;
  };
