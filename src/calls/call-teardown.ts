/*
 * Takes a call apart when it ends. Each step runs through `attempt`, so one failure doesn't stop
 * the steps after it, and no step is awaited.
 */
import { reportFault, unheard } from "../kit/faults";
import type { CallJob } from "./call-job";

export interface CallRelease {
  job: CallJob | null;
  endLease?: (job: CallJob) => unknown;
  clearPreview: (job: CallJob) => void;
  remoteElement: HTMLMediaElement | null;
}

/** Whatever fails here must not keep the microphone open. */
function attempt(step: () => unknown): void {
  try {
    // A step that throws at once lands in the `catch` below; a promise that rejects later is
    // caught here.
    Promise.resolve(step()).catch(unheard);
  } catch (error) {
    reportFault(error);
    // the next step doesn't depend on this one
  }
}

/** Releases everything that a call has opened, in this order. */
export function releaseCallResources({ job, endLease, clearPreview, remoteElement }: CallRelease): void {
  if (!job) return;
  attempt(() => job.recovery?.close());
  attempt(() => job.trackControlCleanup?.());
  attempt(() => job.cameraSwitch?.close());
  attempt(() => job.videoPromptCancel?.());
  attempt(() => job.videoUpgrade?.close());
  attempt(() => job.mediaAbort?.abort());
  attempt(() => endLease?.(job));
  attempt(() => clearTimeout(job.timer));
  attempt(() => job.pc?.close());
  for (const track of job.stream?.getTracks() ?? []) attempt(() => track.stop());
  attempt(() => clearPreview(job));
  attempt(() => {
    // The element may already play the stream of another call, which must go on.
    if (!remoteElement || !job.remoteStream || remoteElement.srcObject !== job.remoteStream) return;
    remoteElement.pause();
    remoteElement.srcObject = null;
    remoteElement.hidden = true;
  });
  job.remotePlaybackRevision = (job.remotePlaybackRevision ?? 0) + 1;
  // With both streams forgotten, a second release finds no tracks to stop and leaves the element
  // alone.
  job.remoteStream = undefined;
  job.stream = undefined;
}
