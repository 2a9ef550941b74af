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
  /** Closes when the photo or the film is in the composer. */
  dialog: HTMLDialogElement;
  /** Ends with the dialog, and the camera with it. */
  life: Lifetime;
  target: AttachmentTarget;
  tell: (text: string) => void;
  recovery?: Pick<typeof videoCaptureRecovery, "start">;
}

const modes = {
  photo: { devices: "камере", words: "Сделать фото" },
  video: { devices: "камере и микрофону", words: "Начать запись" },
} as const;

/** The camera inside the dialog "Прикрепить", for a photo or a film. */
export function createAttachmentCamera(options: AttachmentCameraOptions) {
  const { dialog, life, target, tell } = options;
  const view = dialog.querySelector("[data-view]") as HTMLElement;
  const camera = createCamera();
  const openings = createTickets();
  let stream: MediaStream | null = null;
  /** It sees, or is asked to. */
  let isOn = false;

  function stop(): void {
    isOn = false;
    openings.expire();
    camera.stop();
  }

  // the film ends before its camera does
  life.own(stop);
  const film = createAttachmentFilm(options);
  life.own(
    bindAttachmentCaptureLifecycle({
      getCapture: () => ({ stream, recorder: film.recorder }),
      onIdleHidden() {
        // whoever is choosing a place or a contact when somebody calls goes on with it afterwards
        const canWait = !isOn && !document.hidden;
        // a film that is on its way into the composer closes the dialog itself
        if (!film.recorder && !canWait) dialog.close();
      },
      onRecordingStopped: () => tell("Запись остановлена при уходе в фон. Подготавливаем вложение."),
      onError: () => tell("Не удалось завершить запись. Камера и микрофон остановлены."),
    }),
  );

  async function attachPhoto(video: HTMLVideoElement): Promise<void> {
    if (await target.attach(await takePhoto(video, "photo.jpg"))) dialog.close();
  }

  /** Shows what it sees, and the button for it. */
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
      // before its first frame there is nothing to take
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
        // as long as it sees something, there can be another try
        button.disabled = !opened.active;
      };
      await video.play();
    } catch (error) {
      // a preview that made room for another one fails, too
      if (life.ended || !opening.isCurrent()) return;
      fill(view, html``);
      tell(cameraFailure(error, devices));
      if (isRefusal(error)) permissionHelp(devices, error);
    }
  }

  return { open, stop, finish: film.finish };
}
