/*
 * Adds a picture to a running audio call and takes it away again when that fails.
 * `videoController` gives a job one controller and supplies its callbacks. The controller's
 * question goes through `videoConsent`, which checks that the call is open and the page visible,
 * brings the call screen back, chimes and waits for the panel's answer. Later changes come back
 * through `drawCommitted` or `drawFallback`. The state that the steps share lives on the job, not
 * here.
 */
import { elementOf, html } from "../kit/html";
import { say } from "../kit/say";
import { serverNow } from "../kit/server-time";
import type { CallRecord } from "../model/call-records";
import type { CallContext, CallExtras, CallJob } from "./call-job";
import type { CallRing } from "./call-ring";
import type { CallScreen } from "./call-screen";
import { createCallVideoController, type VideoControllerOptions } from "./call-video-controller";

interface VideoConsentOptions {
  job: CallJob;
  /** The call screen. */
  dialog: HTMLDialogElement;
  /** Whether the call and the invitation are still open. */
  isCurrent: () => boolean;
  expires: number;
}

const question = "Собеседник предлагает включить видео";

/**
 * Asks the user for permission to open the camera. Only a press on the visible screen means yes; no answer means no.
 */
const askForVideo = ({ job, dialog, isCurrent, expires }: VideoConsentOptions): Promise<boolean> =>
  new Promise((resolve) => {
    const panel = elementOf(
      html`<div class="call-invite" role="group" aria-label="Приглашение в видео"><p>${question}</p><button class="primary" type="button">Включить видео</button><button class="secondary" type="button">Продолжить аудио</button></div>`,
    );
    const [yes, no] = panel.querySelectorAll("button");
    const settle = (isWanted: boolean) => {
      clearTimeout(timer);
      panel.remove();
      // A later question may have put its own cancel function on the job. The comparison keeps
      // this one from wiping it.
      if (job.videoPromptCancel === decline) job.videoPromptCancel = undefined;
      resolve(isWanted);
    };
    const decline = () => settle(false);
    // `expires` is a server time, so the wait is measured from `serverNow`: 60000 against 45000
    // leaves 15000 ms. A moment already past gives 0, which declines as soon as the timer runs.
    const timer = setTimeout(decline, Math.max(0, expires - serverNow()));
    // The call may have ended or the page may have been hidden since the panel appeared, so a
    // press counts as yes only if both still hold.
    if (yes) yes.onclick = () => settle(isCurrent() && !document.hidden);
    if (no) no.onclick = decline;
    job.videoPromptCancel = decline;
    dialog.querySelector(".call-screen-actions")?.before(panel);
    say(question);
  });

export interface CallVideoOptions extends Pick<CallContext, "api" | "active" | "phase">, Pick<CallExtras, "lease"> {
  ring: Pick<CallRing, "chime">;
  screen: CallScreen;
}

/** Lets people add video to a call that began as an audio call. */
export function createCallVideo({ api, active, phase, ring, screen, lease }: CallVideoOptions) {
  // Without a lease the comparison reads undefined !== false, so video counts as supported. Only
  // an explicit false from the lease rules it out.
  const videoSupported = (job: CallJob): boolean => job.videoUpgradeProtocol === 1 && lease?.videoSupported() !== false;

  async function videoConsent(job: CallJob, { isCurrent, expires }: Parameters<VideoControllerOptions["prompt"]>[0]) {
    const isOpen = () => active(job) && isCurrent();
    if (!videoSupported(job) || document.hidden || !isOpen()) return false;
    screen.comeBack(job);
    // whoever holds the phone at his ear doesn't see the question
    ring.chime(job);
    return askForVideo({ job, dialog: screen.dialog, isCurrent: isOpen, expires });
  }

  /** Shows the picture of the other side in the element that also plays the sound. */
  function showRemote(job: CallJob): void {
    const remote = screen.remoteElement();
    // The element is hidden rather than removed, because the sound of the call comes from it too.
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
    // The camera tracks leave the stream and are stopped, which releases the camera. The
    // microphone's tracks stay, so the call goes on as audio.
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
      // Repeated calls for one job get the same controller, so a negotiation under way keeps its
      // state.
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
