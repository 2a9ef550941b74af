/*
 * Checks the caption's line breaks and the frame's geometry as plain functions, then drives the
 * whole editor with synthetic pointer and input events. `photo` makes a black picture, `open`
 * waits for the dialog and returns the means to act on it, and `colourAt` reads single pixels of
 * the file that comes out.
 */
import { afterEach, expect, test, vi } from "vitest";
import { wrapStoryCaption } from "./demo-story-caption";
import { editDemoStoryImage, frameWithin } from "./demo-story-image-editor";

// A test that fails halfway leaves its editor open, and the next `open` would find that one first.
afterEach(() => {
  for (const dialog of document.querySelectorAll("dialog")) dialog.close();
});

/**
 * One unit per visible character, so the widths in the table are character counts. A family emoji
 * of several code points counts as 1.
 */
const measure = (text: string) => [...new Intl.Segmenter().segment(text)].length;

test.each([
  ["раз два три", 7, 5, ["раз два", "три"]],
  ["и длинноеслово да", 6, 5, ["и", "длинно", "еслово", "да"]],
  ["а б в г д е ж", 1, 5, ["а", "б", "в", "г", "…"]],
  ["раз два три четыре", 7, 2, ["раз два", "три…"]],
  ["👩‍👩‍👧👩‍👩‍👧 🇷🇺", 1, 5, ["👩‍👩‍👧", "👩‍👩‍👧", "🇷🇺"]],
  ["  \n ", 5, 5, []],
  ["раз", 0, 5, []],
])("a caption breaks between words: %s", (text, width, most, lines) => {
  expect(wrapStoryCaption(text, measure, width, most)).toEqual(lines);
});

test("a frame stays inside the photo", () => {
  const photo = { width: 1440, height: 1080 };
  // At full height the width is 1080 × 9/16 = 607.5, and the middle at 720 puts the left edge at
  // 720 − 303.75 = 416.25.
  const portrait = frameWithin(photo, 9 / 16, { x: 0.5, y: 0.5 });
  expect(portrait).toEqual({ width: 607.5, height: 1080, x: 416.25, y: 0 });
  // A middle in the corner would put the left edge at 1440 − 540 = 900; it is held at 1440 − 1080
  // = 360, where the frame still fits.
  expect(frameWithin(photo, 1, { x: 1, y: 1 })).toEqual({ width: 1080, height: 1080, x: 360, y: 0 });
});

async function photo(width: number, height: number): Promise<File> {
  const canvas = new OffscreenCanvas(width, height);
  const pen = canvas.getContext("2d");
  pen?.fillRect(0, 0, width, height);
  return new File([await canvas.convertToBlob()], "a.png", { type: "image/png" });
}

async function open(file: File, isCurrent?: () => boolean) {
  const result = editDemoStoryImage(file, isCurrent && { isCurrent });
  // The dialog appears only after the photo has been decoded, so it can't be looked up at once.
  const dialog = await vi.waitFor(() => {
    const found = document.querySelector<HTMLDialogElement>(".photo-editor");
    if (!found) throw new Error("no editor");
    return found;
  });
  const canvas = dialog.querySelector("canvas") as HTMLCanvasElement;
  const box = canvas.getBoundingClientRect();
  const touch = (type: string, x: number, y: number) =>
    canvas.dispatchEvent(
      new PointerEvent(type, { pointerId: 1, clientX: box.left + x * box.width, clientY: box.top + y * box.height }),
    );
  // only a real finger can be captured
  canvas.setPointerCapture = () => undefined;
  // Without this the editor would ignore each `pointermove`, as it follows captured pointers only.
  canvas.hasPointerCapture = () => true;
  const choose = (selector: string, value: string) => {
    const field = dialog.querySelector(selector) as HTMLInputElement;
    field.value = value;
    field.dispatchEvent(new Event("input"));
  };
  return { result, dialog, touch, choose };
}

/** Red, green and blue at this part of the picture. */
async function colourAt(file: Blob | null, x: number, y: number): Promise<number[]> {
  const picture = await createImageBitmap(file as Blob);
  // The picture is shifted so that the wanted pixel lands on the only pixel of this canvas.
  const pen = new OffscreenCanvas(1, 1).getContext("2d");
  pen?.drawImage(picture, -Math.floor(x * picture.width), -Math.floor(y * picture.height));
  return [...(pen?.getImageData(0, 0, 1, 1).data ?? [])].slice(0, 3);
}

test("lines and frame stand in the result, what was taken back doesn't", async () => {
  const { result, dialog, touch, choose } = await open(await photo(4000, 3000));
  choose("[type=color]", "#ff0000");
  touch("pointerdown", 0.4, 0.5);
  touch("pointermove", 0.6, 0.5);
  // The red line keeps its colour, because each stroke stores the one chosen when it began.
  choose("[type=color]", "#00ff00");
  touch("pointerdown", 0.4, 0.2);
  touch("pointermove", 0.6, 0.2);
  (dialog.querySelector(".text-button") as HTMLElement).click();
  choose("[data-frame]", "portrait");
  (dialog.querySelector(".primary") as HTMLElement).click();
  const file = await result;
  expect([file?.name, file?.type]).toEqual(["stories-edited.png", "image/png"]);
  const { width, height } = await createImageBitmap(file as Blob);
  // The photo is worked on at 1440 × 1080, and the portrait frame of 607.5 × 1080 is rounded to
  // 608.
  expect([width, height]).toEqual([608, 1080]);
  expect([await colourAt(file, 0.5, 0.5), await colourAt(file, 0.5, 0.2)]).toEqual([
    [255, 0, 0],
    [0, 0, 0],
  ]);
});

test("the editor goes when its form is gone, and refuses what is no photo", async () => {
  let isThere = true;
  const { result } = await open(await photo(20, 10), () => isThere);
  // Turned before the document changes, so that a check made upon that change already sees false.
  isThere = false;
  document.body.append("…");
  expect(await result).toBeNull();
  await expect(editDemoStoryImage(new Blob(["%PDF"], { type: "application/pdf" }))).rejects.toThrow(
    "Выберите фотографию",
  );
  // The declared type passes the first check here, and it is the decoding that fails.
  await expect(editDemoStoryImage(new Blob(["torn"], { type: "image/png" }))).rejects.toThrow(
    "Не удалось открыть фотографию",
  );
});
