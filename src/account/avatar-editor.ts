/*
 * Lets a person move, enlarge and tint a picture in a dialog and returns the result as a JPEG. The
 * picture is decoded first, then drawn on a canvas that is both the preview and the photo, so what
 * is seen is what is saved. Dragging, arrow keys, slider and look all end in one drawing function,
 * which keeps the offset within its limits. Saving gives the photo, while any other way of closing
 * gives null.
 */
import { arrowStep } from "../kit/arrow-step";
import { closeFromOutside, dismiss, openDialog } from "../kit/dialogs";
import { html } from "../kit/html";
import type { Lifetime } from "../kit/lifetime";
import { jpegOf } from "../media/jpeg";
import { photoSide } from "./profile-photo";

/** How far an arrow key moves the photo, in its own pixels. */
const keyStep = photoSide / 40;

/**
 * The label, and the canvas filter that the option carries as its value.
 */
const looks = [
  ["Оригинал", "none"],
  ["Чёрно-белое", "grayscale(1)"],
  ["Тёплый портрет", "sepia(.7) saturate(1.3)"],
  ["Яркий портрет", "contrast(1.3) saturate(1.5)"],
] as const;

const editor = html`<dialog class="sheet avatar-editor" aria-label="Аватарка">
  <h2>Аватарка</h2>
  <p>Передвигайте фото пальцем внутри круга. Ползунок меняет масштаб.</p>
  <canvas class="round-photo" tabindex="0" role="img" aria-label="Фото в круге. Стрелки передвигают его." width="${photoSide}" height="${photoSide}"></canvas>
  <label>Масштаб<input type="range" min="1" max="4" step="0.01" value="1"></label>
  <label>Оформление<select>${looks.map(([label, filter]) => html`<option value="${filter}">${label}</option>`)}</select></label>
  <p class="hint">Это обработка снимка на устройстве, не генерация нового лица ИИ.</p>
  <button class="primary" type="button">Сохранить фото</button>
  <button class="secondary" type="button">Отмена</button>
</dialog>`;

interface Point {
  x: number;
  y: number;
}

interface Size {
  width: number;
  height: number;
}

/** How large the picture is drawn, and how far from the middle it may be: it always covers the whole square. */
export function framePicture(picture: Size, zoom: number, wanted: Point): Size & Point {
  // At zoom 1 the shorter side just fills the square. With a square of 320, a picture of 640 by
  // 320 at zoom 2 becomes 1280 by 640 and may move 480 sideways and 160 up or down.
  const scale = (photoSide / Math.min(picture.width, picture.height)) * zoom;
  const [width, height] = [picture.width * scale, picture.height * scale];
  const within = (offset: number, side: number) => {
    // The zoom must be at least 1, as the slider ensures. Below that this would turn negative and
    // the picture could not cover the square.
    const most = (side - photoSide) / 2;
    return Math.max(-most, Math.min(most, offset));
  };
  return { width, height, x: within(wanted.x, width), y: within(wanted.y, height) };
}

function openEditor(picture: ImageBitmap, life: Lifetime): Promise<Blob | null> {
  const dialog = openDialog(editor);
  const canvas = dialog.querySelector("canvas") as HTMLCanvasElement;
  const zoom = dialog.querySelector("input") as HTMLInputElement;
  const look = dialog.querySelector("select") as HTMLSelectElement;
  const [save, cancel] = dialog.querySelectorAll("button");
  let offset: Point = { x: 0, y: 0 };

  function drawPhoto(): void {
    const context = canvas.getContext("2d");
    if (!context) return;
    const { width, height, x, y } = framePicture(picture, Number(zoom.value), offset);
    // The limited offset is kept, so arrow presses against an edge do not add up and the next drag
    // starts from where the photo really is.
    offset = { x, y };
    // The filter of the last drawing is still set here, and a sepia look would tint the white
    // ground.
    context.filter = "none";
    context.fillStyle = "#fff"; // a JPEG has no transparent parts
    context.fillRect(0, 0, photoSide, photoSide);
    context.filter = look.value;
    context.imageSmoothingQuality = "high";
    context.drawImage(picture, (photoSide - width) / 2 + x, (photoSide - height) / 2 + y, width, height);
  }

  canvas.onpointerdown = ({ pointerId, clientX, clientY }) => {
    // With the capture the drag goes on when the finger leaves the canvas.
    canvas.setPointerCapture(pointerId);
    const from = offset;
    // Pointer distances are in page pixels, the offset in canvas pixels: on a canvas of 320 shown
    // 160 wide, a move of 10 counts as 20.
    const pixels = photoSide / canvas.getBoundingClientRect().width;
    canvas.onpointermove = (move) => {
      offset = { x: from.x + (move.clientX - clientX) * pixels, y: from.y + (move.clientY - clientY) * pixels };
      drawPhoto();
    };
  };
  // Comes after a release as well as a cancelled touch, so no drag is left running.
  canvas.onlostpointercapture = () => {
    canvas.onpointermove = null;
  };
  canvas.onkeydown = (event) => {
    const step = arrowStep(event);
    if (!step) return;
    offset = { x: offset.x + step.x * keyStep, y: offset.y + step.y * keyStep };
    drawPhoto();
  };
  zoom.oninput = drawPhoto;
  look.onchange = drawPhoto;
  drawPhoto();
  closeFromOutside(dialog);
  life.own(() => dialog.close());

  return new Promise((resolve, reject) => {
    // After a save the promise is already settled when the dialog closes, and this null has no
    // effect.
    dialog.addEventListener("close", () => resolve(null));
    if (cancel) cancel.onclick = () => dismiss(dialog);
    if (save)
      save.onclick = async () => {
        save.disabled = true;
        // where the dialog was closed meanwhile, the promise has ended already
        await jpegOf(canvas, "avatar.jpg").then(resolve, reject);
        dialog.close();
      };
  });
}

/** Lets a person choose the part of a picture that becomes his photo, and its look. Null when he has changed his mind. */
export async function editAvatar(file: Blob, life: Lifetime): Promise<Blob | null> {
  const picture = await createImageBitmap(file);
  try {
    // The lifetime may have ended while the picture was being decoded; then no dialog is opened.
    const photo = life.ended ? null : await openEditor(picture, life);
    // Asked again, because a photo that was saved as the lifetime ended is no longer wanted.
    return life.ended ? null : photo;
  } finally {
    picture.close();
  }
}
