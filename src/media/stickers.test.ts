/*
 * Tests the sticker library, the drawing and the picker together, with a database of its own for
 * each test. Library tests pass the owner and the epoch directly; picker tests reach the same
 * library through callbacks and act by pressing buttons. What the picker hands out is collected in
 * one list, so that its order can be checked too. Loading and drawing finish later, which is why
 * the picker's results are awaited by polling.
 */
import { deleteDB } from "idb";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { createOfflineStore, type OfflineStore } from "../store/offline-store";
import { makeMoodSticker, makePhotoSticker } from "./sticker-drawing";
import { createStickerLibrary } from "./sticker-library";
import { openStickerPicker, type StickerPickerOptions } from "./sticker-picker";

let name = "";
let device: OfflineStore;
let epoch: number;
let library: ReturnType<typeof createStickerLibrary>;

beforeEach(async () => {
  // A random name keeps a test apart from what an earlier one stored, even if the deletion below
  // hasn't finished.
  name = `stickers-${crypto.randomUUID()}`;
  device = createOfflineStore({ name });
  // The library calls must pass the epoch of this activation.
  epoch = (await device.activateOfflineOwner("anna")) ?? expect.fail();
  library = createStickerLibrary(device);
});
afterEach(() => {
  document.body.replaceChildren();
  void deleteDB(name);
});

/** A picture of one colour. */
async function picture(width: number, height: number, type = "image/png", colour = "#123456"): Promise<File> {
  const canvas = Object.assign(document.createElement("canvas"), { width, height });
  const pen = canvas.getContext("2d") ?? expect.fail();
  pen.fillStyle = colour;
  pen.fillRect(0, 0, width, height);
  const data = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, type));
  return new File([data ?? expect.fail()], "Кот.png", { type });
}

/** Appends bytes up to this size; decoders ignore them. */
const padded = async (file: File, size: number, number = 0) =>
  new File([file, new Uint8Array(size - file.size).fill(number)], file.name, { type: file.type });

/**
 * Answers the picture's width and height, then the width, height, left and top of the box around
 * its painted pixels.
 */
async function paintedBox(sticker: File): Promise<number[]> {
  const { width, height } = await createImageBitmap(sticker);
  const canvas = new OffscreenCanvas(width, height);
  const pen = canvas.getContext("2d") ?? expect.fail();
  pen.drawImage(await createImageBitmap(sticker), 0, 0);
  const { data } = pen.getImageData(0, 0, width, height);
  // Each pixel has four bytes with the alpha last. Above 127 counts as painted, so faint edges are
  // left out.
  const painted = [...Array(width * height).keys()].filter((index) => (data[index * 4 + 3] ?? 0) > 127);
  const columns = painted.map((index) => index % width);
  // The columns are compared in pairs, because spreading more than 100 000 of them into one call
  // could exceed the limit on arguments.
  const min = columns.reduce((a, b) => Math.min(a, b));
  const max = columns.reduce((a, b) => Math.max(a, b));
  // Indexes run row by row, so the first and the last painted one give the top and bottom rows.
  const top = Math.floor((painted[0] ?? 0) / width);
  const bottom = Math.floor((painted.at(-1) ?? 0) / width);
  return [width, height, max - min + 1, bottom - top + 1, min, top];
}

const mebibyte = 1024 * 1024;
const full = "Коллекция заполнена: до 30 стикеров и 6 МиБ. Удалите ненужные.";

describe("the collection", () => {
  test("keeps each picture once, the newest first, for its own account only", async () => {
    const [cat, dog] = [await picture(512, 512), await picture(512, 512, "image/png", "#654321")];
    const id = await library.save("anna", cat, epoch);
    await library.save("anna", dog, epoch);
    // Saving the cat again gives the old id and doesn't move it to the front: in the list it is
    // still second, after the dog.
    expect(await library.save("anna", cat, epoch)).toBe(id);
    expect((await library.list("anna", epoch)).map((item) => [item.id, item.name, item.size])[1]).toEqual([
      id,
      "Кот.png",
      cat.size,
    ]);
    const kept = await library.read("anna", id, epoch);
    expect(new Uint8Array((await kept?.arrayBuffer()) ?? expect.fail())).toEqual(
      new Uint8Array(await cat.arrayBuffer()),
    );
    await library.remove("anna", id, epoch);
    // The dog is the one that is left.
    expect([await library.read("anna", id, epoch), (await library.entries("anna", epoch)).length]).toEqual([null, 1]);

    // With another owner active, the first owner's epoch is refused for reading and for saving.
    await device.activateOfflineOwner("boris", undefined, true);
    await expect(library.entries("anna", epoch)).rejects.toThrow("Аккаунт изменился");
    await expect(library.save("anna", cat, epoch)).rejects.toThrow("Аккаунт изменился");
  });

  test("takes stickers, and nothing else", async () => {
    const sticker = await picture(512, 512);
    // Exactly 1 MiB is accepted; one byte more is the first refusal below.
    await library.save("anna", await padded(sticker, mebibyte), epoch);
    // The first two fail by size and type before their bytes are read. The last two are declared
    // as PNG and fail by their header: one picture is a row short, the other file has fewer than
    // 24 bytes.
    for (const [file, text] of [
      [await padded(sticker, mebibyte + 1), "Стикер должен быть PNG до 1 МиБ"],
      [await picture(512, 512, "image/jpeg"), "Стикер должен быть PNG до 1 МиБ"],
      [await picture(512, 511), "Создайте стикер размером 512×512"],
      [new File(["нет"], "а.png", { type: "image/png" }), "Создайте стикер размером 512×512"],
    ] as const)
      await expect(library.save("anna", file, epoch)).rejects.toThrow(text);
  });

  test("has room for 30 stickers and 6 MiB", async () => {
    const sticker = await picture(512, 512);
    // Another fill byte gives each sticker its own digest; equal ones would be stored once and
    // never reach 30.
    for (let number = 0; number < 30; number += 1)
      await library.save("anna", await padded(sticker, sticker.size + 1, number), epoch);
    await expect(library.save("anna", sticker, epoch)).rejects.toThrow(full);
    for (const { id } of await library.list("anna", epoch)) await library.remove("anna", id, epoch);
    // Six times 1 MiB is exactly the limit, and with just six stickers the next refusal comes from
    // the size, not the number.
    for (let number = 0; number < 6; number += 1)
      await library.save("anna", await padded(sticker, mebibyte, number), epoch);
    await expect(library.save("anna", sticker, epoch)).rejects.toThrow(full);
  });
});

describe("a sticker of a photo", () => {
  // Each box holds the sticker's sides, the photo's sides within it, and its left and top. 1600 ×
  // 100 is decoded as 512 × 32, scaled by 0.9375 to 480 × 30, and centred at 16, 241.
  for (const [width, height, box] of [
    [300, 600, [512, 512, 240, 480, 136, 16]],
    [1600, 100, [512, 512, 480, 30, 16, 241]],
    [20, 320, [512, 512, 30, 480, 241, 16]],
  ] as const) {
    test(`${width} × ${height} shows all of it`, async () => {
      expect(await paintedBox(await makePhotoSticker(await picture(width, height, "image/webp")))).toEqual(box);
    });
  }

  test("needs a photo", async () => {
    // 20 × 330 would be decoded 8448 pixels tall, above the limit of 8192. The last file passes
    // the type check and fails in decoding.
    for (const [file, text] of [
      [await picture(20, 330), "Слишком вытянутое изображение"],
      [new File(["x"], "а.gif", { type: "image/gif" }), "Выберите JPG, PNG или WebP до 15 МиБ"],
      [new File(["x"], "а.png", { type: "image/png" }), "Не удалось создать стикер"],
    ] as const)
      await expect(makePhotoSticker(file)).rejects.toThrow(text);
  });
});

test("a mood has its disc, its emoji and its words", async () => {
  const [, , width, height, left, top] = await paintedBox(await makeMoodSticker(5));
  // This is the box of the disc, 2 × 216 wide, as the emoji and the words lie inside it. Index 8
  // below is one past the last mood.
  expect([width, height, left, top]).toEqual([432, 432, 40, 30]);
  await expect(makeMoodSticker(8)).rejects.toThrow("Стикер недоступен");
});

describe("the picker", () => {
  let taken: string[];
  let answer: boolean;
  const options = (): StickerPickerOptions => ({
    async onFile({ name }) {
      taken.push(name);
      return answer;
    },
    onEmoji: (emoji) => taken.push(emoji),
    onClose: () => taken.push("closed"),
    library: {
      save: (file) => library.save("anna", file, epoch),
      entries: () => library.entries("anna", epoch),
      read: (id) => library.read("anna", id, epoch),
      remove: (id) => library.remove("anna", id, epoch),
    },
  });
  const press = (selector: string) => (document.querySelector<HTMLElement>(selector) ?? expect.fail(selector)).click();
  const status = () => document.querySelector(".stickers [role=status]")?.textContent;
  const choosePhoto = (photo: File) => {
    const input = document.querySelector<HTMLInputElement>(".stickers input") ?? expect.fail();
    // A file list can't be constructed directly, so a DataTransfer supplies it. Setting it fires
    // no event, hence the change event by hand.
    const files = new DataTransfer();
    files.items.add(photo);
    input.files = files.files;
    input.dispatchEvent(new Event("change"));
  };

  beforeEach(() => {
    taken = [];
    answer = true;
  });

  test("keeps a photo sticker, hands it over, and offers it the next time", async () => {
    openStickerPicker(options());
    choosePhoto(await picture(600, 300));
    await vi.waitFor(() => expect(taken).toEqual(["quilba-photo-sticker.png", "closed"]));
    openStickerPicker(options());
    press("[data-tab=own]");
    await vi.waitFor(() => expect(status()).toBe("До 30 стикеров. Коллекция хранится на этом устройстве."));
    press("[data-own]");
    // Two entries came from the photo, and the stored sticker adds its name and another "closed".
    await vi.waitFor(() => expect(taken).toHaveLength(4));
    openStickerPicker(options());
    press("[data-tab=own]");
    // The press fails until the tile exists, and waitFor repeats it until then.
    await vi.waitFor(() => press("[data-drop]"));
    press(".question [value=yes]");
    await vi.waitFor(() => expect(status()).toBe("Сохранённых стикеров пока нет."));
  });

  test("stays open when the composer has not taken the sticker", async () => {
    answer = false;
    openStickerPicker(options());
    press("[data-mood='0']");
    // The first sticker is still being made, so this press is ignored and just one name is
    // collected.
    press("[data-mood='1']");
    await vi.waitFor(() => expect(status()).toBe("Вложение не выбрано. Проверьте черновик и повторите."));
    expect(taken).toEqual(["quilba-sticker-0.png"]);
    press("[data-tab=emoji]");
    press("[data-emoji='❤️']");
    await vi.waitFor(() => expect(taken.slice(1)).toEqual(["❤️", "closed"]));
  });

  test("says why a photo can't be a sticker, and shows the tab that was pressed last", async () => {
    openStickerPicker(options());
    choosePhoto(new File(["x"], "а.png", { type: "image/png" }));
    await vi.waitFor(() => expect(status()).toBe("Не удалось создать стикер"));
    press("[data-tab=own]");
    press("[data-tab=moods]");
    // The loading for the user's own tab began before this one, so awaiting this gives it time to
    // finish. It must not overwrite the moods or their empty status.
    await library.entries("anna", epoch);
    expect([status(), document.querySelectorAll("[data-mood]").length]).toEqual(["", 8]);
  });
});
