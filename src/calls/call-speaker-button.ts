import { messageOf } from "../kit/records";
import type { CallJob, CallLease } from "./call-job";
import { labelControl } from "./demo-call-controls";

export interface SpeakerButtonOptions {
  lease: CallLease;
  /** Finds the button on the screen as it is drawn now. */
  getButton: () => HTMLButtonElement | null;
  active: (job: CallJob) => boolean;
  notice: (text: string) => void;
}

/** The loudspeaker button. It shows the state that the phone has confirmed, not the one that was asked for. */
export function createSpeakerButton({ lease, getButton, active, notice }: SpeakerButtonOptions) {
  let switching: CallJob | null = null;

  function drawSpeaker({ speaker }: CallJob, label: string): void {
    const button = getButton();
    if (!button) return;
    button.ariaPressed = speaker === undefined ? "mixed" : String(speaker);
    labelControl(button, label);
  }

  async function changeSpeaker(job: CallJob): Promise<void> {
    try {
      job.speaker = (await lease.speaker(job, job.speaker !== true)) === "speaker";
      if (active(job)) drawSpeaker(job, job.speaker ? "Громкая связь включена" : "Громкая связь");
    } catch (error) {
      job.speaker = undefined;
      if (!active(job)) return;
      drawSpeaker(job, "Звук не подтверждён");
      notice(messageOf(error, "Не удалось переключить динамик"));
    }
  }

  return function bindSpeaker(job: CallJob): void {
    const button = getButton();
    if (!button) return;
    const word = job.speaker === undefined ? "" : job.speaker ? " включена" : " выключена";
    drawSpeaker(job, `Громкая связь${word}`);
    // the screen may be drawn anew while the phone is still switching
    button.disabled = switching === job;
    button.onclick = async () => {
      if (!active(job)) return;
      switching = job;
      button.disabled = true;
      await changeSpeaker(job);
      if (switching === job) switching = null;
      const drawn = getButton();
      if (drawn && active(job)) drawn.disabled = false;
    };
  };
}
