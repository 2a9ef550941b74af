/*
 * Checks the placing of a picture as plain numbers, and the editor through its real dialog and the
 * pixels of the finished photo. An editor's promise settles only with the end of its dialog, so
 * the tests keep the promise, wait for the dialog, act in it, and await the result last.
 */
import { afterEach, expect, test } from "vitest";
import { dismiss } from "../kit/dialogs";
import { createLifetime } from "../kit/lifetime";
import { editAvatar, framePicture } from "./avatar-editor";

const dialog = () => document.querySelector<HTMLDialogElement>(".avatar-editor");
/**
 * A missing dialog or button is passed over silently; the expectation after it is what fails.
 */
const press = (text: string) =>
  [...(dialog()?.querySelectorAll("button") ?? [])].find(({ textContent }) => textContent === text)?.click();

/** Left half red, right half transparent. */
async function picture(width: number, height: number): Promise<Blob> {
  const canvas = new OffscreenCanvas(width, height);
  const context = canvas.getContext("2d");
  if (context) context.fillStyle = "red";
  context?.fillRect(0, 0, width / 2, height);
  return canvas.convertToBlob();
}

async function pixels(photo: Blob | null): Promise<number[][]> {
  const bitmap = await createImageBitmap(photo as Blob);
  const context = new OffscreenCanvas(320, 320).getContext("2d");
  context?.drawImage(bitmap, 0, 0);
  expect([photo?.type, bitmap.width, bitmap.height]).toEqual(["image/jpeg", 320, 320]);
  // Both points lie far from the border at x = 160, where JPEG mixes the two colours. The slice
  // drops the alpha value.
  return [40, 280].map((x) => [...(context?.getImageData(x, 160, 1, 1).data.slice(0, 3) ?? [])]);
}

afterEach(() => dialog()?.remove());

// In the last row the shorter side of 320 is drawn four times as large, so the picture is 2560 by
// 1280. It can move (2560 - 320) / 2 = 1120 sideways and 480 up or down, and both wishes are cut
// to that.
test.each([
  ["a wide picture moves sideways only", [640, 320], 1, [500, 500], [160, 0]],
  ["a tall one up and down only", [100, 400], 1, [-900, -900], [0, -480]],
  ["a near one never leaves the square", [640, 320], 4, [-2000, 700], [-1120, 480]],
])("%s", (_, [width = 0, height = 0], zoom, [x = 0, y = 0], [left, top]) => {
  const place = framePicture({ width, height }, zoom, { x, y });
  // Adding 0 turns -0 into 0. The tall picture gives -0 for x, which toEqual would tell apart from
  // 0.
  expect([place.x + 0, place.y + 0]).toEqual([left, top]);
});

test("the look is part of the photo, and what was transparent is white", async () => {
  const [red, white] = [
    [254, 0, 0],
    [255, 255, 255],
  ];
  const plain = editAvatar(await picture(400, 400), createLifetime());
  await expect.poll(dialog).not.toBeNull();
  press("Сохранить фото");
  expect(await pixels(await plain)).toEqual([red, white]);
  await expect.poll(dialog).toBeNull();

  const grey = editAvatar(await picture(400, 400), createLifetime());
  await expect.poll(dialog).not.toBeNull();
  const look = dialog()?.querySelector("select") as HTMLSelectElement;
  look.selectedIndex = 1;
  // Setting selectedIndex from code fires no event, so the change is sent by hand.
  look.dispatchEvent(new Event("change"));
  press("Сохранить фото");
  const [[r, g, b] = [], ground] = await pixels(await grey);
  expect([r === g && g === b, ground]).toEqual([true, white]);
});

test("nothing comes of it when it is given up", async () => {
  const life = createLifetime();
  // `life.end` has to come last, since the lifetime stays ended and the call after the loop relies
  // on that to get null.
  for (const giveUp of [() => press("Отмена"), () => dismiss(dialog() as HTMLDialogElement), life.end]) {
    const photo = editAvatar(await picture(10, 10), life);
    await expect.poll(dialog).not.toBeNull();
    giveUp();
    expect(await photo).toBeNull();
    await expect.poll(dialog).toBeNull();
  }
  expect(await editAvatar(await picture(10, 10), life)).toBeNull();
  // Text cannot be decoded as a picture, so this fails and does not count as giving up.
  await expect(editAvatar(new Blob(["text"]), createLifetime())).rejects.toThrow();
});
