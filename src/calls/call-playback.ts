import { withDeadline } from "../kit/deadline";
import { orElse } from "../kit/faults";
import type { CallJob } from "./call-job";

/** Starts what is heard. A web view may refuse that until the person presses something. */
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

/** The button that turns the sound on by hand. A redraw brings another one: the outcome of a press is shown there. */
export function bindCallPlayback({ job, button, element, isCurrent, timeoutMs = 8000 }: CallPlaybackOptions): void {
  if (!button || !element) return;
  job.playbackButton = button;

  function show(): void {
    if (!job.playbackButton) return;
    job.playbackButton.hidden = !job.playbackBlocked;
    job.playbackButton.disabled = job.playbackPending === true;
  }

  show();
  button.onclick = async () => {
    if (!isCurrent() || job.playbackPending) return;
    job.playbackPending = true;
    show();
    const isHeard = await playCallMedia(element, { timeoutMs }).then(() => true, orElse(false));
    job.playbackPending = false;
    if (!isCurrent()) return;
    job.playbackBlocked = !isHeard;
    if (!isHeard && job.playbackButton) job.playbackButton.textContent = "Повторить включение звука";
    show();
  };
}
