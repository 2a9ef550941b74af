import { unheard } from "../kit/faults";
import type { AuthCall } from "./auth-request";

/**
 * The calls of a page or a form that works for one account. It learns at once which one is signed in, and names it in
 * each call: when another tab has switched since, the server refuses what was meant for the first one.
 */
export function createOwnCalls(call: AuthCall, readOwner: () => Promise<string | undefined>) {
  let reading: Promise<string | undefined> | null = null;

  async function owner(): Promise<string | undefined> {
    reading ??= readOwner().catch((error: unknown) => {
      reading = null; // lets the next call ask again
      throw error;
    });
    return reading;
  }

  owner().catch(unheard);
  const ownCall: AuthCall = async (action, data, options) => call(action, data, { account: await owner(), ...options });
  return { owner, call: ownCall };
}
