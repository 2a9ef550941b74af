import { elementOf, html } from "../kit/html";
import type { CallJob } from "./call-job";

export interface VideoConsentOptions {
  job: CallJob;
  /** The screen of the call. */
  dialog: HTMLDialogElement;
  /** The call and the question are still open. */
  isCurrent: () => boolean;
  expires: number;
}

/** Asks whether the camera may be opened. Only a press on the visible screen says yes; silence says no. */
export const askForVideo = ({ job, dialog, isCurrent, expires }: VideoConsentOptions): Promise<boolean> =>
  new Promise((resolve) => {
    const panel = elementOf(
      html`<div class="call-invite" role="group" aria-label="Приглашение в видео"><p>Собеседник предлагает включить видео</p><button class="primary" type="button">Включить видео</button><button class="secondary" type="button">Продолжить аудио</button></div>`,
    );
    const [yes, no] = panel.querySelectorAll("button");
    const settle = (isWanted: boolean) => {
      clearTimeout(timer);
      panel.remove();
      if (job.videoPromptCancel === decline) job.videoPromptCancel = undefined;
      resolve(isWanted);
    };
    const decline = () => settle(false);
    const timer = setTimeout(decline, Math.max(0, expires - Date.now()));
    if (yes) yes.onclick = () => settle(isCurrent() && !document.hidden);
    if (no) no.onclick = decline;
    job.videoPromptCancel = decline;
    dialog.querySelector(".call-screen-actions")?.before(panel);
  });
