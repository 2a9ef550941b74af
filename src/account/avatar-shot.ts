/*
 * Shows the live camera in the view of the avatar dialog and submits a still from it. Opening
 * starts at once with the front camera, and turning it round or trying again after a failure runs
 * through the same function. Each opening takes a ticket, so that a late success or failure of an
 * older one changes nothing for the newer. The camera is released when the lifetime ends.
 */
import { fill, html } from "../kit/html";
import { isMediaInUse } from "../kit/media-in-use";
import { messageOf } from "../kit/records";
import { createTickets } from "../kit/ticket";
import { cameraFailure, isRefusal } from "../media/camera";
import { cameraPreview, takePhoto } from "../media/camera-view";
import { permissionHelp } from "../media/permission-help";
import { createAvatarCamera, type Facing } from "./avatar-camera";
import type { AvatarChoice } from "./avatar-source";

const mostWidth = 1280;

function cameraWords(facing: string | null): string {
  if (facing === "environment") return "Задняя камера включена.";
  if (facing === "user") return "Фронтальная камера включена.";
  return "Камера включена. Проверьте изображение перед снимком.";
}

/**
 * The back camera is demanded and not just preferred, so a device without one answers with one of
 * these errors.
 */
const hasNoSuchCamera = (error: unknown) =>
  error instanceof DOMException && ["OverconstrainedError", "NotFoundError"].includes(error.name);

/** Lets a person take his photo with the camera. */
export function showAvatarCamera({ view, tell, life, submit }: AvatarChoice): void {
  // Asked at each opening, so a call that has ended meanwhile no longer stands in the way.
  const camera = createAvatarCamera({ canCapture: () => !isMediaInUse() });
  const openings = createTickets();
  life.own(camera.stop);

  function showFailure(error: unknown, facing: Facing): void {
    const isBack = facing === "environment";
    tell(
      isBack && hasNoSuchCamera(error)
        ? "Задняя камера недоступна. Выберите фронтальную или фото из галереи."
        : cameraFailure(error),
    );
    fill(
      view,
      html`${isBack && html`<button class="secondary" type="button" data-front>Открыть фронтальную камеру</button>`}
        ${isRefusal(error) && html`<button class="secondary" type="button" data-help>Настроить доступ к камере</button>`}`,
    );
    view.querySelector("[data-front]")?.addEventListener("click", () => openCamera("user"));
    view.querySelector("[data-help]")?.addEventListener("click", () => permissionHelp("камере", error));
  }

  async function openCamera(facing: Facing): Promise<void> {
    const opening = openings.take();
    const isWanted = () => !life.ended && opening.isCurrent();
    fill(view, html``);
    tell("Разрешите доступ к камере для снимка.");
    try {
      const opened = await camera.open(facing);
      // Null means that this opening was overtaken or stopped, and the view is no longer its own
      // to change.
      if (!opened) return;
      fill(
        view,
        html`<button class="primary" type="button" disabled>Сделать снимок</button>
          <button class="secondary" type="button">Перевернуть камеру</button>`,
      );
      const [shoot, flip] = view.querySelectorAll("button");
      const video = cameraPreview(opened.stream);
      view.prepend(video);
      if (!shoot || !flip) return;
      // Before the first frame there is nothing to take a picture of, so the button waits for it.
      video.onloadeddata = () => {
        if (!isWanted()) return;
        shoot.disabled = false;
        tell(cameraWords(opened.facing));
      };
      shoot.onclick = async () => {
        // Stops a second press while the photo is made. Only a failure enables the button again,
        // as a submitted photo closes the dialog.
        shoot.disabled = true;
        try {
          submit(await takePhoto(video, "avatar.jpg", mostWidth));
        } catch (error) {
          tell(messageOf(error));
          shoot.disabled = false;
        }
      };
      // Goes by the side that was asked for, because the camera may not report one.
      flip.onclick = () => openCamera(facing === "user" ? "environment" : "user");
      await video.play();
    } catch (error) {
      // Replacing the video of an older opening can make its play() fail. Going on here would stop
      // the camera of the newer opening.
      if (!isWanted()) return;
      camera.stop();
      showFailure(error, facing);
    }
  }

  void openCamera("user");
}
