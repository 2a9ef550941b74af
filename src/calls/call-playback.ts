import { withDeadline } from "../kit/deadline";
import { orElse } from "../kit/faults";
import type { CallJob } from "./call-job";

/** Starts the sound of the other side. A web view may refuse to play until the user presses something. */
export async function playCallMedia(element: HTMLMediaElement, { timeoutMs = 8000 } = {}): Promise<void> {
  const late = () => new Error("Воспроизведение не началось");
  await withDeadline(timeoutMs, async () => element.play(), late);
}

export interface CallPlaybackOptions {
  job: CallJob;
  button: HTMLButtonElement | null;
  element: HTMLMediaElement | null;
  isCurrent: () => boolean;
  timeoutMs?: number;
}

/**
 * The button that starts the sound by hand. The screen may be redrawn while playback starts, so the outcome is shown
 * on the button that is there by then.
 */
export function bindCallPlayback({ job, button, element, isCurrent, timeoutMs = 8000 }: CallPlaybackOptions): void {
  if (!button || !element) return;
  job.playbackButton = button;

  function showButton(): void {
    if (!job.playbackButton) return;
    job.playbackButton.hidden = !job.playbackBlocked;
    job.playbackButton.disabled = job.playbackPending === true;
  }

  showButton();
  button.onclick = async () => {
    if (!isCurrent() || job.playbackPending) return;
    job.playbackPending = true;
    showButton();
    const isHeard = await playCallMedia(element, { timeoutMs }).then(() => true, orElse(false));
    job.playbackPending = false;
    if (!isCurrent()) return;
    job.playbackBlocked = !isHeard;
    if (!isHeard && job.playbackButton) job.playbackButton.textContent = "Повторить включение звука";
    showButton();
  };
}
