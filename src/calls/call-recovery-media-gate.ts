import type { CallJob } from "./call-job";

/** One party at a time changes the connection of a call: its recovery, its picture or another camera. */

/** The connection is being found anew: nothing else may change it. */
export const isCallRecoveryBusy = ({ recovery, recoveryState }: CallJob): boolean =>
  recovery?.busy === true || recoveryState?.status === "recovering" || recoveryState?.status === "retrying";

/** Nothing else is changing the connection: it may be found anew. */
export const canRenegotiateCall = (job: CallJob | null | undefined): boolean =>
  !!job && !job.videoUpgrade?.pending && !job.applyingAnswer && !job.cameraSwitch?.pending;

const lookMs = 100;
const waitMs = 8000;

/**
 * Whether the connection may be changed now. Both hear each other again a moment before the repair is over: who presses
 * something just then waits for its end. Without a connection nobody waits.
 */
export async function awaitCallRecovery(job: CallJob): Promise<boolean> {
  for (let waited = 0; isCallRecoveryBusy(job) && waited < waitMs; waited += lookMs) {
    if (job.pc?.connectionState !== "connected") return false;
    await new Promise((looked) => setTimeout(looked, lookMs));
  }
  return !isCallRecoveryBusy(job);
}
