/** Makes photos smaller for publications and listings: upright, and without transparency. */

const types = ["image/jpeg", "image/png", "image/webp"];
const mostBytes = 12 * 1024 * 1024;

const refusal = (cause?: unknown) => new Error("Нужны JPG, PNG или WebP до 12 МБ", { cause });

/** Fails when `resize` would refuse the file because of its type or size. */
export function checkPhoto({ type, size }: Blob): void {
  // A file of exactly the limit passes. The type is the declared one; the contents are first
  // tested by decoding.
  if (!types.includes(type) || size > mostBytes) throw refusal();
}

export async function resize(file: Blob, { longestSide = 1400, quality = 0.82 } = {}): Promise<Blob> {
  checkPhoto(file);
  // A file that can't be decoded gets the same message as a wrong type, with the decoder's error
  // as its cause.
  const photo = await createImageBitmap(file).catch((error) => {
    throw refusal(error);
  });
  // The 1 keeps small photos from being enlarged; 2800 × 1001 gives 0.5.
  const scale = Math.min(1, longestSide / Math.max(photo.width, photo.height));
  const canvas = document.createElement("canvas");
  canvas.width = Math.max(1, Math.floor(photo.width * scale));
  canvas.height = Math.max(1, Math.floor(photo.height * scale));
  const pen = canvas.getContext("2d");
  // JPEG has no transparency, so white must be painted before the photo, or clear parts would turn
  // black.
  if (pen) {
    pen.fillStyle = "#fff";
    pen.fillRect(0, 0, canvas.width, canvas.height);
    pen.drawImage(photo, 0, 0, canvas.width, canvas.height);
  }
  photo.close();
  const small = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, "image/jpeg", quality));
  if (!pen || !small) throw new Error("Не удалось подготовить фотографию. Повторите.");
  return small;
}
