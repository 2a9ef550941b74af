import type { CallJob } from "./call-job";

/**
 * Only one part of a call may change its connection at a time: the repair, the switch to video or the change of the
 * camera.
 */

/** The connection is being repaired, so nothing else may change it. */
export const isCallRecoveryBusy = ({ recovery, recoveryState }: CallJob): boolean =>
  recovery?.busy === true || recoveryState?.status === "recovering" || recoveryState?.status === "retrying";

/** Nothing else is changing the connection, so a repair may begin. */
export const canRenegotiateCall = (job: CallJob | null | undefined): boolean =>
  !!job && !job.videoUpgrade?.pending && !job.applyingAnswer && !job.cameraSwitch?.pending;

const lookMs = 100;
const waitMs = 8000;

/**
 * Answers whether the connection may be changed now. Both sides hear each other a moment before a repair is
 * finished, so a press in that moment waits for its end. Without a connection it doesn't wait.
 */
export async function awaitCallRecovery(job: CallJob): Promise<boolean> {
  for (let waited = 0; isCallRecoveryBusy(job) && waited < waitMs; waited += lookMs) {
    if (job.pc?.connectionState !== "connected") return false;
    await new Promise((looked) => setTimeout(looked, lookMs));
  }
  return !isCallRecoveryBusy(job);
}
