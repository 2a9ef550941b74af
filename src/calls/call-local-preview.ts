/*
 * Shows the user's own camera during a video call and takes it away again. `job.localPreview`
 * remembers the element in use, and later steps compare against it to see whether they still
 * apply.
 */
import { reportFault } from "../kit/faults";
import type { CallJob } from "./call-job";

export interface CallPreviewOptions {
  job: CallJob;
  element: HTMLVideoElement | null;
  isCurrent: () => boolean;
}

/**
 * Leaves the camera running: only the element lets go of the stream.
 */
export function clearCallPreview(job: CallJob): void {
  const element = job.localPreview;
  if (!element) return;
  job.localPreview = undefined;
  element.srcObject = null;
  element.hidden = true;
}

/** Shows the user's own camera in this element, unless it is an audio call. */
export function attachCallPreview({ job, element, isCurrent }: CallPreviewOptions): void {
  if (!element || !isCurrent()) return;
  if (job.localPreview !== element) clearCallPreview(job);
  job.localPreview = element;
  // Without this the user would hear his own microphone; browsers also let muted video start by
  // itself.
  element.muted = true;
  element.defaultMuted = true;
  element.playsInline = true;
  const { stream } = job;
  const hasPicture = job.mode === "video" && stream?.getVideoTracks().some((track) => track.readyState === "live");
  element.hidden = !hasPicture;
  if (!hasPicture || !stream) {
    element.srcObject = null;
    return;
  }
  // Setting the same stream again would make the element load anew.
  if (element.srcObject !== stream) element.srcObject = stream;
  // the front camera is mirrored: people know their own face that way
  element.style.transform = job.facingMode === "environment" ? "none" : "scaleX(-1)";
  const isShown = () => isCurrent() && job.localPreview === element;
  setTimeout(async () => {
    if (!isShown()) return;
    try {
      await element.play();
    } catch (error) {
      reportFault(error);
      // By now another element may have taken over, or the call may be gone.
      if (isShown()) element.hidden = true;
    }
  });
}
