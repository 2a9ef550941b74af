/*
 * Ends a running recording and releases its stream on any of three events, and leaves the idle
 * case to the caller. Each event asks `getCapture` for the current state, and the returned
 * function ends the listening.
 */
import { reportFault } from "../kit/faults";
import { createLifetime } from "../kit/lifetime";
import { releaseStream } from "./camera";

export interface AttachmentCaptureLifecycleOptions {
  document?: Document;
  events?: EventTarget;
  getCapture: () => { stream: MediaStream | null; recorder: MediaRecorder | null };
  /** Called when the page is left while nothing is being recorded. */
  onIdleHidden: () => void;
  onRecordingStopped?: () => void;
  onError?: () => void;
}

/** Stops the camera when the page is hidden or left, or when a call begins. */
export function bindAttachmentCaptureLifecycle({
  document: page = document,
  events = window,
  getCapture,
  onIdleHidden,
  onRecordingStopped = () => undefined,
  onError = () => undefined,
}: AttachmentCaptureLifecycleOptions): () => void {
  const life = createLifetime();
  let stopped: MediaRecorder | null = null;

  function interrupt(): void {
    const { stream, recorder } = getCapture();
    // Leaving a page can fire both visibilitychange and pagehide. A stopped recorder is inactive,
    // so without this check the second event would count as idle and call `onIdleHidden` right
    // after the recording was stopped.
    if (recorder && recorder === stopped) return;
    if (!recorder || recorder.state === "inactive") {
      onIdleHidden();
      return;
    }
    stopped = recorder;
    try {
      recorder.stop();
      onRecordingStopped();
    } catch (error) {
      reportFault(error);
      onError();
    } finally {
      // The stream is released even if `stop` throws, but only after the attempt to stop.
      releaseStream(stream);
    }
  }

  life.listen(page, "visibilitychange", () => {
    if (page.hidden) interrupt();
  });
  life.listen(events, "pagehide", interrupt);
  life.listen(events, "quilba-call-starting", interrupt);
  return life.end;
}
