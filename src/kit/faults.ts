/** Of the platform, not of the code: no line, a broken address, an argument that this browser doesn't take. */
const ofPlatform = /^(Failed to |NetworkError|Load failed|Invalid URL|network error|error loading|Importing a module)/i;

const isFault = (error: unknown): boolean =>
  (error instanceof TypeError || error instanceof ReferenceError || error instanceof RangeError) &&
  !ofPlatform.test(error.message);

/**
 * A fault of the code leaves a trace in the console and fails the tests, also where the user needs no word or gets a
 * polite sentence. Whatever else went wrong is left to whoever has caught it.
 */
export function reportFault(error: unknown): void {
  // the service reads records with the same code, and has no such function
  if (isFault(error)) globalThis.reportError?.(error);
}

/** For `catch`: what may fail without a word. */
export const unheard = (error: unknown): undefined => {
  reportFault(error);
};

/** For `catch`: what may fail without a word, and what stands in its place. */
export const orElse =
  <Value>(value: Value) =>
  (error: unknown): Value => {
    reportFault(error);
    return value;
  };
