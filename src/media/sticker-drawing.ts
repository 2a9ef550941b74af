/*
 * Makes sticker files in two ways, from a fixed list of moods or from the user's photo. Both check
 * their input first and then pass a drawing function to one shared routine, which supplies an
 * empty canvas and encodes it as PNG. What the function leaves unpainted stays transparent.
 */
import { largestUpload } from "../model/largest-files";

/** Draws stickers: PNG pictures of one size with a transparent background. */

const side = 512;
/**
 * The longer side of a photo gets 480 of the 512 pixels, which leaves a margin of 16 at either
 * end.
 */
const pictureSide = 480;
const longestSide = 8192;
const failed = "Не удалось создать стикер";

const mood = (label: string, emoji: string, colour: string) => Object.freeze({ label, emoji, colour });

export const stickerMoods = Object.freeze([
  mood("Привет!", "😊", "#e1edc8"),
  mood("Спасибо!", "🌸", "#f6dfeb"),
  mood("Обнимаю", "🤗", "#e5ddf5"),
  mood("Ура!", "🎉", "#f9e7b0"),
  mood("Люблю", "❤️", "#f8d7dc"),
  mood("Всё получится", "☀️", "#d8eef0"),
  mood("Отдыхаю", "🌙", "#dedff3"),
  mood("Отлично!", "👍", "#d7eee1"),
]);

async function drawSticker(name: string, draw: (pen: CanvasRenderingContext2D) => void): Promise<File> {
  const canvas = document.createElement("canvas");
  canvas.width = side;
  canvas.height = side;
  const pen = canvas.getContext("2d");
  if (pen) draw(pen);
  const picture = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, "image/png"));
  if (!pen || !picture) throw new Error(failed);
  return new File([picture], name, { type: "image/png" });
}

/** `index` counts in `stickerMoods`. */
export async function makeMoodSticker(index: number): Promise<File> {
  const chosen = stickerMoods[index];
  if (!chosen) throw new Error("Стикер недоступен");
  return drawSticker(`quilba-sticker-${index}.png`, (pen) => {
    pen.fillStyle = chosen.colour;
    // The disc spans 40 to 472 across and 30 to 462 down.
    pen.arc(256, 246, 216, 0, 2 * Math.PI);
    pen.fill();
    pen.textAlign = "center";
    pen.textBaseline = "middle";
    pen.font = "160px sans-serif";
    pen.fillText(chosen.emoji, 256, 218);
    pen.font = "bold 43px sans-serif";
    pen.fillStyle = "#203d31";
    // The last argument squeezes a label that would be wider than 420 pixels.
    pen.fillText(chosen.label, 256, 366, 420);
  });
}

/** Fits the whole photo into the sticker. */
export async function makePhotoSticker(file: File): Promise<File> {
  if (!["image/jpeg", "image/png", "image/webp"].includes(file.type) || file.size > largestUpload)
    throw new Error("Выберите JPG, PNG или WebP до 15 МиБ");
  // Only the width is given, so the height follows in proportion: 20 × 320 is decoded as 512 ×
  // 8192, the tallest that passes below.
  const photo = await createImageBitmap(file, { resizeWidth: side, resizeQuality: "high" }).catch((cause) => {
    throw new Error(failed, { cause });
  });
  try {
    const { width, height } = photo;
    if (!width || !height || height > longestSide) throw new Error("Слишком вытянутое изображение");
    // A photo of 300 × 600 arrives as 512 × 1024, is scaled by 0.46875 to 240 × 480 and stands at
    // 136, 16.
    const scale = pictureSide / Math.max(width, height);
    const size = [width * scale, height * scale] as const;
    return await drawSticker("quilba-photo-sticker.png", (pen) => {
      pen.imageSmoothingQuality = "high";
      pen.drawImage(photo, (side - size[0]) / 2, (side - size[1]) / 2, ...size);
    });
  } finally {
    photo.close();
  }
}
