import { reportFault } from "./faults";
import { readFailed } from "./request-json";

/** `onDemand(import("./…"))` gives a module, and fails with a text for the user when it can't be loaded. */
export async function onDemand<Code>(code: Promise<Code>): Promise<Code> {
  try {
    return await code;
  } catch (error) {
    reportFault(error);
    throw new Error(readFailed);
  }
}
