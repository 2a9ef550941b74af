/*
 * Decodes each resized photo again and looks at its type, its dimensions and one pixel. The
 * sources are blank transparent pictures, so white can come only from the background that resize
 * paints. The last test feeds in files that must be refused.
 */
import { expect, test } from "vitest";
import { resize } from "./resize";

async function photo({ width, height }: { width: number; height: number }): Promise<Blob> {
  const canvas = new OffscreenCanvas(width, height);
  canvas.getContext("2d");
  return canvas.convertToBlob();
}

for (const [name, given, expected] of [
  ["a large one is made smaller", { width: 2800, height: 1001 }, { width: 1400, height: 500 }],
  ["a small one keeps its size", { width: 300, height: 200 }, { width: 300, height: 200 }],
  ["a strip keeps a pixel", { width: 3000, height: 1 }, { width: 1400, height: 1 }],
] as const) {
  test(`a photo becomes a JPEG on white: ${name}`, async () => {
    const small = await resize(await photo(given));
    expect(small.type).toBe("image/jpeg");
    const picture = await createImageBitmap(small);
    expect({ width: picture.width, height: picture.height }).toEqual(expected);
    const pen = new OffscreenCanvas(1, 1).getContext("2d");
    pen?.drawImage(picture, 0, 0);
    expect([...(pen?.getImageData(0, 0, 1, 1).data ?? [])]).toEqual([255, 255, 255, 255]);
  });
}

test("another format, a file that is too large and one that is broken are refused", async () => {
  // The last file has an accepted type and size and fails in decoding, yet the message is the
  // same.
  const files = [
    new Blob(["%PDF"], { type: "application/pdf" }),
    new Blob(["heic"], { type: "image/heic" }),
    new Blob([new Uint8Array(12 * 1024 * 1024 + 1)], { type: "image/jpeg" }),
    new Blob(["torn"], { type: "image/jpeg" }),
  ];
  for (const file of files) await expect(resize(file)).rejects.toThrow("Нужны JPG, PNG или WebP до 12 МБ");
});
