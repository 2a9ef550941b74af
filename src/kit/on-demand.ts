import { reportFault } from "./faults";
import { readFailed } from "./request-json";

/** `onDemand(import("./…"))`: code that comes when it is first needed, or a sentence that tells why it doesn't. */
export async function onDemand<Code>(code: Promise<Code>): Promise<Code> {
  try {
    return await code;
  } catch (error) {
    reportFault(error);
    throw new Error(readFailed);
  }
}
