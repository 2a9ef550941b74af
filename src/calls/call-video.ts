import type { CallContext, CallExtras, CallJob } from "./call-job";
import type { CallRecord } from "./call-records";
import type { CallScreen } from "./call-screen";
import { askForVideo } from "./call-video-consent";
import { createCallVideoController, type VideoControllerOptions } from "./call-video-controller";

export interface CallVideoOptions extends Pick<CallContext, "api" | "active" | "phase">, Pick<CallExtras, "lease"> {
  screen: CallScreen;
}

/** A call that began with sound alone gets a picture when both want it. */
export function createCallVideo({ api, active, phase, screen, lease }: CallVideoOptions) {
  const videoSupported = (job: CallJob): boolean => job.videoUpgradeProtocol === 1 && lease?.videoSupported() !== false;

  async function videoConsent(job: CallJob, { isCurrent, expires }: Parameters<VideoControllerOptions["prompt"]>[0]) {
    const isOpen = () => active(job) && isCurrent();
    if (!videoSupported(job) || document.hidden || !isOpen()) return false;
    screen.comeBack(job);
    return askForVideo({ job, dialog: screen.dialog, isCurrent: isOpen, expires });
  }

  /** The picture of the other side; the sound comes out of the same element. */
  function showRemote(job: CallJob): void {
    const remote = screen.remoteElement();
    if (remote) remote.hidden = job.mode !== "video" || !job.remoteStream?.getVideoTracks().length;
  }

  function drawCommitted(job: CallJob): void {
    if (!active(job)) return;
    screen.controls(job);
    showRemote(job);
  }

  function drawFallback(job: CallJob): void {
    if (!active(job)) return;
    job.cameraSwitch?.close();
    job.cameraSwitch = undefined;
    for (const track of job.stream?.getVideoTracks() ?? []) {
      job.stream?.removeTrack(track);
      track.stop();
    }
    screen.controls(job);
    showRemote(job);
  }

  return {
    videoSupported,

    videoController(job: CallJob): NonNullable<CallJob["videoUpgrade"]> {
      job.videoUpgrade ??= createCallVideoController({
        job,
        isCurrent: () => active(job),
        send: async (body) => (await api("calls", body, job.owner)) as CallRecord,
        prompt: (question) => videoConsent(job, question),
        onStatus: (text) => phase(job, text),
        onCommitted: () => drawCommitted(job),
        onFallback: () => drawFallback(job),
        nativeVideoPhase: async (upgrade, step) => lease?.video(job, upgrade, step),
      });
      return job.videoUpgrade;
    },
  };
}
