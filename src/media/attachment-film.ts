import { announce } from "../kit/announce";
import { reportFault, unheard } from "../kit/faults";
import { createLifetime } from "../kit/lifetime";
import type { AttachmentCameraOptions } from "./attachment-camera";
import { releaseStream } from "./camera";
import type { CaptureRecoveryHandle } from "./capture-recovery";
import { keepScreenOn } from "./keep-screen-on";
import { MEDIA_BYTES, MediaLimits } from "./media-policy";
import { type MediaRecording, recordMedia } from "./media-recording";
import { videoCaptureRecovery } from "./video-capture-recovery";
import { supportedVideoType, videoBitRates } from "./video-recording";

const again = "Повторить прикрепление";

/**
 * Records a film for the open conversation. If something interrupts the recording, it is attached all the same, or
 * offered for recovery.
 */
export function createAttachmentFilm({
  dialog,
  life,
  target,
  tell,
  recovery = videoCaptureRecovery,
}: AttachmentCameraOptions) {
  const items = dialog.querySelector(".attach-items") as HTMLElement;
  /** Set from the start of a recording until it is attached. */
  let recording: MediaRecording | null = null;

  /** Answers false when nothing is being recorded. */
  function finish(): boolean {
    if (!recording) return false;
    // the last frame stays visible while the film is attached
    dialog.querySelector("video")?.pause();
    recording.stop();
    tell("Завершаем запись и прикрепляем видео…");
    return true;
  }

  function announceCopy(): void {
    announce(window, "quilba-video-recovery-updated", target.place);
  }

  async function deliver(film: File, copy: CaptureRecoveryHandle, button: HTMLButtonElement): Promise<void> {
    button.disabled = true;
    try {
      if (film.size > MEDIA_BYTES)
        return tell("Видео превышает 15 МиБ. Сохранившаяся часть доступна для восстановления.");
      if (!target.isCurrent()) return;
      if (!(await target.attach(film, copy.token))) throw new Error("the composer has not taken it");
      await copy.discard().catch(unheard);
      dialog.close();
    } catch (error) {
      reportFault(error);
      const failed = "Не удалось прикрепить видео. Запись остаётся здесь — повторите попытку.";
      tell(button.textContent === again ? "Сохранить видео пока не удалось. Повторите попытку." : failed);
      button.textContent = again;
      button.onclick = () => deliver(film, copy, button);
      button.disabled = false;
    } finally {
      announceCopy();
    }
  }

  function beginRecording(stream: MediaStream, copy: CaptureRecoveryHandle): MediaRecording {
    const onUnsaved = () => tell("Часть видео пока не сохранена. Не закрывайте приложение.");
    try {
      const quality = { mimeType: supportedVideoType(), ...videoBitRates(MediaLimits.cameraSeconds) };
      return recordMedia(stream, { name: "video.webm", recovery: copy, onUnsaved, ...quality });
    } catch (cause) {
      releaseStream(stream);
      const text = "Не удалось начать запись видео. Выберите видео из галереи или откройте камеру ещё раз.";
      throw new Error(text, { cause });
    }
  }

  /** Records from the first press on the button and attaches the film. Fails with a sentence for the user. */
  async function start(stream: MediaStream, button: HTMLButtonElement): Promise<void> {
    const { owner, scope, target: chat } = target.place;
    if (!owner || !chat) throw new Error("Откройте переписку заново для безопасного сохранения видео");
    const copy = await recovery.start(owner, scope, chat);
    const running = createLifetime();
    let film: File;
    try {
      // the dialog or the camera was closed while the copy was being prepared
      if (life.ended || !stream.active) return;
      recording = beginRecording(stream, copy);
      void keepScreenOn(running);
      const timer = setTimeout(finish, MediaLimits.cameraSeconds * 1000);
      running.own(() => clearTimeout(timer));
      dialog.dataset.recording = "1";
      items.inert = true;
      button.textContent = "Остановить и прикрепить";
      button.onclick = finish;
      // a double tap must not end the recording that it has started
      await recording.begun;
      button.disabled = false;
      film = (await recording.ended).file;
    } finally {
      running.end();
      releaseStream(stream);
      delete dialog.dataset.recording;
      await copy.finish().catch(unheard);
    }
    announceCopy();
    await deliver(film, copy, button);
    recording = null;
    items.inert = false;
  }

  life.own(() => recording?.stop());
  return {
    start,
    finish,
    get recorder(): MediaRecorder | null {
      return recording?.recorder ?? null;
    },
  };
}
