import type { CallJob } from "./call-job";

/** One party at a time changes the connection of a call: its recovery, its picture or another camera. */

/** The connection is being found anew: nothing else may change it. */
export const isCallRecoveryBusy = ({ recovery, recoveryState }: CallJob): boolean =>
  recovery?.busy === true || recoveryState?.status === "recovering" || recoveryState?.status === "retrying";

/** Nothing else is changing the connection: it may be found anew. */
export const canRenegotiateCall = (job: CallJob | null | undefined): boolean =>
  !!job && !job.videoUpgrade?.pending && !job.applyingAnswer && !job.cameraSwitch?.pending;
