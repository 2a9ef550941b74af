/*
 * Lets the user draw on a photo, caption it and choose a frame, and returns the framed part as a
 * PNG file. `editDemoStoryImage` decodes the photo and owns the bitmap, while `edit` runs the
 * dialog and holds the strokes and the frame's centre. Each change ends in `drawPhoto`, which
 * repaints the canvas from the photo and that state. `save` repaints without the frame's markings
 * and copies the framed part out, so the result has the resolution of the working canvas, not of
 * the photo.
 */
import { arrowStep } from "../kit/arrow-step";
import { closeWhenGone, openDialog } from "../kit/dialogs";
import { html } from "../kit/html";
import { createLifetime } from "../kit/lifetime";
import { partsOf } from "../kit/parts";
import { wrapStoryCaption } from "./demo-story-caption";

const longestSide = 1440;
/**
 * Counted in UTF-16 units, as both `maxlength` and `length` do, so 😀 takes two.
 */
const mostCharacters = 200;
/** How far an arrow key moves the frame, as a share of the photo. */
const keyStep = 0.025;
const emoji = ["😀", "❤️", "✨", "🌷"];

/**
 * Canvas pixels in strokes and in a frame's corner, but shares from 0 to 1 of the photo in
 * `centre`. `touch` converts between them.
 */
interface Point {
  x: number;
  y: number;
}

interface Size {
  width: number;
  height: number;
}

interface Stroke {
  colour: string;
  points: Point[];
}

/** The largest frame of this `ratio` of width to height, with its middle as near to `centre` as the edges allow. */
export function frameWithin({ width, height }: Size, ratio: number, centre: Point): Size & Point {
  // One side fills the photo and the other follows from the ratio: 1440 × 1080 at 9/16 gives 607.5
  // × 1080.
  const frame = { width: Math.min(width, height * ratio), height: Math.min(height, width / ratio) };
  // Turns the share `middle` into the near edge of the frame, held between 0 and the last place
  // where the whole `part` still fits.
  const place = (middle: number, whole: number, part: number) =>
    Math.max(0, Math.min(whole - part, middle * whole - part / 2));
  return { ...frame, x: place(centre.x, width, frame.width), y: place(centre.y, height, frame.height) };
}

function drawStroke(pen: CanvasRenderingContext2D, { colour, points }: Stroke): void {
  pen.strokeStyle = colour;
  // Grows with the canvas to look alike on all photos: 9.6 px at a width of 1440, and never under
  // 3.
  pen.lineWidth = Math.max(3, pen.canvas.width / 150);
  pen.lineCap = "round";
  pen.lineJoin = "round";
  pen.beginPath();
  // On an empty path the first `lineTo` only sets the starting point, so no `moveTo` is needed.
  for (const { x, y } of points) pen.lineTo(x, y);
  // a touch without movement draws a dot
  if (points.length === 1) pen.closePath();
  pen.stroke();
}

function drawCaption(pen: CanvasRenderingContext2D, text: string, colour: string, frame: Size & Point): void {
  const size = Math.max(16, Math.round(frame.width / 18));
  const lineHeight = size * 1.2;
  const width = frame.width * 0.9;
  // Has to be set before the lines are wrapped, since `measureText` measures in the current font.
  pen.font = `600 ${size}px system-ui, sans-serif`;
  pen.textAlign = "center";
  pen.textBaseline = "bottom";
  pen.fillStyle = colour;
  pen.shadowColor = "#000";
  pen.shadowBlur = 4;
  // As many lines as fit between margins of 12 px above and below, from 1 to 5. A frame 100 px
  // high with 16 px text has room for (100 − 24) / 19.2, so 3 lines.
  const most = Math.max(1, Math.min(5, Math.floor((frame.height - 24) / lineHeight)));
  const lines = wrapStoryCaption(text, (part) => pen.measureText(part).width, width, most);
  for (const [index, line] of lines.entries()) {
    // Lines are placed upwards from the bottom edge, so the last one stays 12 px above it however
    // many there are.
    const below = lines.length - index - 1;
    pen.fillText(line, frame.x + frame.width / 2, frame.y + frame.height - 12 - below * lineHeight, width);
  }
  // The context keeps its settings between calls; without this the frame's outline and the strokes
  // of the next repaint would cast a shadow too.
  pen.shadowColor = "transparent";
}

/**
 * `edit` finds its controls by the classes and attributes used here. The option values `portrait`
 * and `square` are also the keys of the ratios in `frame`, while `original` has none there and so
 * gets the whole photo.
 */
const editor = html`<dialog class="stage photo-editor" data-theme="night" aria-label="Редактор фотографии Stories">
  <h2>Фотография Stories</h2>
  <canvas tabindex="0" aria-label="Рисование на фотографии" aria-description="Стрелки передвигают кадр"></canvas>
  <label>Надпись<input maxlength="${mostCharacters}" placeholder="Добавить надпись или эмодзи" autocomplete="off"></label>
  <div class="quick" role="group" aria-label="Эмодзи">${emoji.map((sign) => html`<button type="button" aria-label="Добавить ${sign}">${sign}</button>`)}</div>
  <label>Цвет<input type="color" value="#ffffff"></label>
  <label>Кадр<select data-frame><option value="original">Вся фотография</option><option value="portrait">Stories 9:16</option><option value="square">Квадрат</option></select></label>
  <label>Действие<select data-tool><option value="draw">Рисовать пальцем</option><option value="crop">Переместить кадр</option></select></label>
  <button class="text-button" type="button" data-icon="reply">Отменить линию</button>
  <p class="hint" role="status">Надпись появится внутри выбранного кадра.</p>
  <button class="primary" type="button">Применить</button>
  <button class="secondary" type="button" data-close>Отмена</button>
</dialog>`;

function edit(photo: ImageBitmap, isCurrent: () => boolean): Promise<File | null> {
  const dialog = openDialog(editor);
  const find = partsOf(dialog);
  const canvas = find<HTMLCanvasElement>("canvas");
  const caption = find<HTMLInputElement>("[maxlength]");
  const colour = find<HTMLInputElement>("[type=color]");
  const shape = find<HTMLSelectElement>("[data-frame]");
  const tool = find<HTMLSelectElement>("[data-tool]");
  const status = find("[role=status]");
  const life = createLifetime();
  const strokes: Stroke[] = [];
  let centre: Point = { x: 0.5, y: 0.5 };
  let isSaving = false;

  // A photo of 4000 × 3000 is scaled by 0.36 to 1440 × 1080; a smaller one is never enlarged. The
  // lower bound of 1 below keeps a very narrow photo from rounding to an empty canvas.
  const scale = Math.min(1, longestSide / Math.max(photo.width, photo.height));
  canvas.width = Math.max(1, Math.round(photo.width * scale));
  canvas.height = Math.max(1, Math.round(photo.height * scale));

  function frame(): Size & Point {
    const ratio = { portrait: 9 / 16, square: 1 }[shape.value] ?? canvas.width / canvas.height;
    return frameWithin(canvas, ratio, centre);
  }

  // Paints everything anew in a fixed order: photo, strokes, caption, then the shade around the
  // frame. This is why taking back a line needs no more than removing it from `strokes`. With
  // `isResult` the shade and outline are left out.
  function drawPhoto(isResult = false): void {
    const pen = canvas.getContext("2d");
    if (!pen) return;
    const { width, height } = canvas;
    pen.clearRect(0, 0, width, height);
    pen.drawImage(photo, 0, 0, width, height);
    for (const stroke of strokes) drawStroke(pen, stroke);
    const part = frame();
    drawCaption(pen, caption.value, colour.value, part);
    if (isResult || shape.value === "original") return;
    pen.fillStyle = "rgb(0 0 0 / 53.3%)";
    pen.beginPath();
    pen.rect(0, 0, width, height);
    pen.rect(part.x, part.y, part.width, part.height);
    // Inside the frame both rectangles overlap, which `evenodd` counts as outside, so only the
    // surroundings are darkened.
    pen.fill("evenodd");
    pen.strokeStyle = "#fff";
    pen.lineWidth = 2;
    pen.strokeRect(part.x, part.y, part.width, part.height);
  }

  function pointOf({ clientX, clientY }: PointerEvent): Point {
    const shown = canvas.getBoundingClientRect();
    // The canvas may be shown smaller than it is: with 1440 px shown in 360, an offset of 90
    // becomes 360. A captured pointer can leave the canvas, so the result is held to its edges.
    const along = (offset: number, length: number, whole: number) =>
      Math.max(0, Math.min(whole, (offset / length) * whole));
    return {
      x: along(clientX - shown.left, shown.width, canvas.width),
      y: along(clientY - shown.top, shown.height, canvas.height),
    };
  }
  function touch(point: Point, isFirst: boolean): void {
    // In crop mode a touch puts the middle of the frame under the finger and adds nothing to
    // `strokes`.
    if (tool.value === "crop") centre = { x: point.x / canvas.width, y: point.y / canvas.height };
    else if (isFirst) strokes.push({ colour: colour.value, points: [point] });
    else strokes.at(-1)?.points.push(point);
    drawPhoto();
  }
  canvas.onpointerdown = (event) => {
    if (isSaving) return;
    // Keeps the moves coming when the finger slides off the canvas. `onpointermove` also relies on
    // it to ignore a mouse that merely passes over.
    canvas.setPointerCapture(event.pointerId);
    touch(pointOf(event), true);
  };
  canvas.onpointermove = (event) => {
    if (!isSaving && canvas.hasPointerCapture(event.pointerId)) touch(pointOf(event), false);
  };

  canvas.onkeydown = (event) => {
    const step = isSaving ? null : arrowStep(event);
    if (!step) return;
    const within = (place: number) => Math.max(0, Math.min(1, place));
    centre = { x: within(centre.x + step.x * keyStep), y: within(centre.y + step.y * keyStep) };
    drawPhoto();
  };

  // The tool isn't among these because it changes nothing visible; `touch` reads it when needed.
  for (const field of [caption, colour, shape]) field.oninput = () => drawPhoto();
  find(".quick").onclick = ({ target }) => {
    if (!(target instanceof HTMLButtonElement)) return;
    // an emoji goes in whole or not at all: half of one shows as another sign
    const longer = caption.value + target.textContent;
    // `maxlength` limits typing but not values set by code. At 199 characters ✨ still fits, while
    // 😀 would make 201 and is left out.
    if (longer.length <= mostCharacters) caption.value = longer;
    drawPhoto();
  };
  find(".text-button").onclick = () => {
    strokes.pop();
    drawPhoto();
  };

  async function save(): Promise<File | null> {
    // The frame is copied from the visible canvas, so its shade and outline have to go first. Both
    // steps run before the first `await`, so later input can't reach the file.
    drawPhoto(true);
    const { x, y, width, height } = frame();
    const result = document.createElement("canvas");
    result.width = Math.max(1, Math.round(width));
    result.height = Math.max(1, Math.round(height));
    result.getContext("2d")?.drawImage(canvas, x, y, width, height, 0, 0, result.width, result.height);
    const picture = await new Promise<Blob | null>((resolve) => result.toBlob(resolve, "image/png"));
    return picture && new File([picture], "stories-edited.png", { type: "image/png" });
  }

  drawPhoto();
  return new Promise((resolve) => {
    dialog.addEventListener("cancel", (event) => {
      // Escape doesn't close the editor during a save, unless the form it belongs to is gone.
      if (isSaving && isCurrent()) event.preventDefault();
    });
    dialog.addEventListener("close", () => {
      life.end();
      // However the dialog closes, the promise settles. After a successful save this does nothing,
      // as a promise keeps its first result.
      resolve(null);
    });
    closeWhenGone(dialog, isCurrent);

    find(".primary").onclick = async () => {
      if (isSaving || !isCurrent()) return;
      isSaving = true;
      status.textContent = "Сохраняем изменения фотографии…";
      const file = await save();
      isSaving = false;
      if (file) {
        // Has to come before `close`, whose listener would otherwise answer null first.
        resolve(isCurrent() ? file : null);
        dialog.close();
        return;
      }
      // If the dialog was closed meanwhile, the bitmap has been released and can't be drawn any
      // more. Otherwise the repaint brings back the frame's markings that `save` left out.
      if (life.ended) return;
      drawPhoto();
      status.textContent = "Не удалось сохранить фотографию. Повторите.";
    };
  });
}

/** Opens the editor for cropping, drawing and a caption. Null when the user cancels, or `isCurrent` turns false. */
export async function editDemoStoryImage(
  file: Blob,
  { isCurrent = () => true }: { isCurrent?: () => boolean } = {},
): Promise<File | null> {
  if (!file.type.startsWith("image/")) throw new Error("Выберите фотографию");
  const photo = await createImageBitmap(file).catch((cause) => {
    throw new Error("Не удалось открыть фотографию", { cause });
  });
  try {
    // Decoding takes time, so the form may be gone by now. The `await` matters: without it
    // `finally` would release the bitmap while the editor still draws from it.
    return isCurrent() ? await edit(photo, isCurrent) : null;
  } finally {
    photo.close();
  }
}
