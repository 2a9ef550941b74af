/**
 * Messages with which browsers report a lost connection, broken data or a missing feature. They use the same error
 * types as for mistakes in the code, and word some of those as well: "Failed to execute 'appendChild' on 'Node'".
 */
const ofWorld =
  /^(Failed to (?!execute|construct|set the)|Failed to \w+ '(URL|TextDecoder|decode|fetch)'|NetworkError|Load failed|Invalid URL|network error|error loading|Importing a module)/i;

/** A wrong selector, a function or a wrong key in a record, a parent inside its child: only the code causes these. */
const ofCode = /^(Syntax|DataClone|Data|HierarchyRequest)Error$/;

const isFault = (error: unknown): boolean =>
  error instanceof DOMException
    ? ofCode.test(error.name)
    : (error instanceof TypeError || error instanceof ReferenceError || error instanceof RangeError) &&
      !ofWorld.test(error.message);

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
