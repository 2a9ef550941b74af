import { fill, html } from "../kit/html";
import type { Lifetime } from "../kit/lifetime";
import { isCallInProgress } from "../kit/media-in-use";
import { messageOf } from "../kit/records";
import { createTickets } from "../kit/ticket";
import { createAttachmentFilm } from "./attachment-film";
import type { AttachmentTarget } from "./attachment-target";
import { cameraFailure, createCamera, isRefusal } from "./camera";
import { cameraPreview, takePhoto } from "./camera-view";
import { bindAttachmentCaptureLifecycle } from "./demo-attachment-capture-lifecycle";
import { permissionHelp } from "./permission-help";
import type { videoCaptureRecovery } from "./video-capture-recovery";
import { supportedVideoType } from "./video-recording";

export interface AttachmentCameraOptions {
  /** Closes when the photo or film has been attached. */
  dialog: HTMLDialogElement;
  /** Ends with the dialog, and stops the camera. */
  life: Lifetime;
  target: AttachmentTarget;
  tell: (text: string) => void;
  recovery?: Pick<typeof videoCaptureRecovery, "start">;
}

const modes = {
  photo: { devices: "камере", words: "Сделать фото" },
  video: { devices: "камере и микрофону", words: "Начать запись" },
} as const;

/** Takes photos and films with the camera inside the dialog "Прикрепить". */
export function createAttachmentCamera(options: AttachmentCameraOptions) {
  const { dialog, life, target, tell } = options;
  const view = dialog.querySelector("[data-view]") as HTMLElement;
  const camera = createCamera();
  const openings = createTickets();
  let stream: MediaStream | null = null;
  /** The camera is on, or was asked to turn on. */
  let isOn = false;

  function stop(): void {
    isOn = false;
    openings.expire();
    camera.stop();
  }

  // owned first, so that it runs last: the film is finished before the camera stops
  life.own(stop);
  const film = createAttachmentFilm(options);
  life.own(
    bindAttachmentCaptureLifecycle({
      getCapture: () => ({ stream, recorder: film.recorder }),
      onIdleHidden() {
        // a call doesn't interrupt somebody who is choosing a place or a contact
        const canWait = !isOn && !document.hidden;
        // a film that is still being attached closes the dialog when it is done
        if (!film.recorder && !canWait) dialog.close();
      },
      onRecordingStopped: () => tell("Запись остановлена при уходе в фон. Подготавливаем вложение."),
      onError: () => tell("Не удалось завершить запись. Камера и микрофон остановлены."),
    }),
  );

  async function attachPhoto(video: HTMLVideoElement): Promise<void> {
    if (await target.attach(await takePhoto(video, "photo.jpg"))) dialog.close();
  }

  /** Shows the picture of the camera, and the button that takes the photo or film. */
  async function open(mode: keyof typeof modes): Promise<void> {
    const { devices, words } = modes[mode];
    const opening = openings.take();
    tell("");
    if (isCallInProgress())
      return tell("Завершите звонок перед записью с камеры. Готовый файл можно выбрать из галереи.");
    if (mode === "video" && !supportedVideoType())
      return tell("Запись видео не поддерживается. Выберите видео из галереи.");
    isOn = true;
    try {
      const wanted = { video: { facingMode: "environment", width: { ideal: 1280 } }, audio: mode === "video" };
      const opened = await camera.open(wanted);
      if (!opened) return;
      stream = opened;
      fill(view, html`<button class="primary" type="button" disabled>${words}</button>`);
      const button = view.querySelector("button") as HTMLButtonElement;
      const video = cameraPreview(opened);
      view.prepend(video);
      // there is nothing to photograph before the first frame
      video.onloadeddata = () => {
        button.disabled = false;
      };
      button.onclick = async () => {
        button.disabled = true;
        try {
          if (mode === "video") return await film.start(opened, button);
          await attachPhoto(video);
        } catch (error) {
          tell(messageOf(error));
        }
        // the camera still works, so another try is possible
        button.disabled = !opened.active;
      };
      await video.play();
    } catch (error) {
      // opening another preview makes this one fail, and that isn't an error
      if (life.ended || !opening.isCurrent()) return;
      fill(view, html``);
      tell(cameraFailure(error, devices));
      if (isRefusal(error)) permissionHelp(devices, error);
    }
  }

  return { open, stop, finish: film.finish };
}
