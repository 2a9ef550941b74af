/*
 * Keeps one camera button in the dialog's actions and ties it to a call. Without a stream a press
 * only flips the wanted camera; with one it waits for the connection's recovery and then swaps the
 * track. Binding again reuses the button and replaces its handler, so a press acts on the call
 * bound last.
 */
import { elementOf } from "../kit/html";
import { isRecord, messageOf } from "../kit/records";
import { createCallCameraSwitch } from "./call-camera-switch";
import type { CallJob } from "./call-job";
import { awaitCallRecovery } from "./call-recovery-media-gate";
import { callControl, labelControl } from "./demo-call-controls";

export interface CameraButtonOptions {
  dialog: HTMLDialogElement;
  active: (job: CallJob) => boolean;
  notice: (text: string) => void;
  /** Called when the call has changed to the other camera. */
  onSwitch: (job: CallJob) => void;
}

/**
 * The switch asks for an exact facing mode, and browsers answer that with OverconstrainedError
 * when no camera fits.
 */
const isMissing = (error: unknown) =>
  isRecord(error) && (error.name === "NotFoundError" || error.name === "OverconstrainedError");

/**
 * The button that switches between front and rear camera. Before the call is answered it only shows which one will
 * open.
 */
export function createCameraButton({ dialog, active, notice, onSwitch }: CameraButtonOptions) {
  const label = ({ facingMode }: CallJob) => `Камера: ${facingMode === "environment" ? "задняя" : "передняя"} ↻`;

  async function changeCamera(job: CallJob): Promise<void> {
    try {
      // The switch is kept on the call, so its state of being busy survives a new binding of the
      // button.
      job.cameraSwitch ??= createCallCameraSwitch({ job, isCurrent: () => active(job) });
      if ((await job.cameraSwitch.switch()) && active(job)) onSwitch(job);
    } catch (error) {
      if (!active(job)) return;
      const missing = "Другая камера на телефоне недоступна. Текущая камера сохранена.";
      notice(isMissing(error) ? missing : messageOf(error, "Камеру не удалось переключить"));
    }
  }

  return function bindCameraSwitch(job: CallJob): void {
    const actions = dialog.querySelector(".call-screen-actions");
    if (!actions || job.mode !== "video" || !active(job)) return;
    let button = actions.querySelector<HTMLButtonElement>("[data-switch-camera]");
    if (!button) {
      button = elementOf(callControl("switch-camera", label(job))) as HTMLButtonElement;
      button.title = "Переключить переднюю и заднюю камеру";
      actions.prepend(button);
    }
    const control = button;
    control.onclick = async () => {
      if (!active(job)) return;
      if (!job.stream) {
        // "environment" becomes "user", and "user" or an unset mode becomes "environment". While
        // the call is being accepted, a press leaves the choice as it is.
        if (!job.accepting) job.facingMode = job.facingMode === "environment" ? "user" : "environment";
      } else {
        control.disabled = true;
        if (await awaitCallRecovery(job)) await changeCamera(job);
        else if (active(job)) notice("Сначала завершим восстановление соединения");
        // A failed switch ends as a notice inside changeCamera, so the button comes back after
        // that too.
        control.disabled = false;
      }
      labelControl(control, label(job));
    };
  };
}
