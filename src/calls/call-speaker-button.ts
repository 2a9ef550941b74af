import { messageOf } from "../kit/records";
import type { CallJob, CallLease } from "./call-job";
import { labelControl } from "./demo-call-controls";

export interface SpeakerButtonOptions {
  lease: CallLease;
  /** The button as it is drawn now. */
  getButton: () => HTMLButtonElement | null;
  active: (job: CallJob) => boolean;
  notice: (text: string) => void;
}

/** The button for the loudspeaker. It shows what the phone has confirmed, not what was pressed. */
export function createSpeakerButton({ lease, getButton, active, notice }: SpeakerButtonOptions) {
  let switching: CallJob | null = null;

  function draw({ speaker }: CallJob, label: string): void {
    const button = getButton();
    if (!button) return;
    button.ariaPressed = speaker === undefined ? "mixed" : String(speaker);
    labelControl(button, label);
  }

  async function change(job: CallJob): Promise<void> {
    try {
      job.speaker = (await lease.speaker(job, job.speaker !== true)) === "speaker";
      if (active(job)) draw(job, job.speaker ? "Громкая связь включена" : "Громкая связь");
    } catch (error) {
      job.speaker = undefined;
      if (!active(job)) return;
      draw(job, "Звук не подтверждён");
      notice(messageOf(error, "Не удалось переключить динамик"));
    }
  }

  return function bindSpeaker(job: CallJob): void {
    const button = getButton();
    if (!button) return;
    const word = job.speaker === undefined ? "" : job.speaker ? " включена" : " выключена";
    draw(job, `Громкая связь${word}`);
    // the screen may be drawn anew while the phone is still switching
    button.disabled = switching === job;
    button.onclick = async () => {
      if (!active(job)) return;
      switching = job;
      button.disabled = true;
      await change(job);
      if (switching === job) switching = null;
      const drawn = getButton();
      if (drawn && active(job)) drawn.disabled = false;
    };
  };
}
