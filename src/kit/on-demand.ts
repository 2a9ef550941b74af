import { orElse, reportFault } from "./faults";
import { readFailed } from "./request-json";

/**
 * Whether a file belongs to another build than this page, so that no repeating helps. That happens when a page stays
 * open during an update and has no worker that keeps the files of its own build.
 */
async function isOfOtherBuild(error: unknown): Promise<boolean> {
  // the new file needs something that the old ones don't have
  if (error instanceof SyntaxError) return true;
  // browsers name the file, but don't tell one that is gone from a lost connection
  const [address] = /http\S+/.exec(String(error)) ?? [];
  if (!address) return false;
  const answer = await fetch(address, { method: "HEAD", signal: AbortSignal.timeout(3000) }).catch(orElse(null));
  return answer?.status === 404;
}

/** `onDemand(import("./…"))` gives a module, and fails with a text for the user when it can't be loaded. */
export async function onDemand<Code>(code: Promise<Code>): Promise<Code> {
  try {
    return await code;
  } catch (error) {
    reportFault(error);
    throw new Error((await isOfOtherBuild(error)) ? "Эта страница устарела. Обновите её." : readFailed);
  }
}
