/*
 * Runs the preparation of attachments in a real browser, on media from the shared helpers, and
 * then checks the sums for canvas size and bit rate. The tests tell the possible outcomes apart by
 * what comes back: the same object, the same bytes under another type, or a new file with
 * `-quilba.webm` in its name. Tests that need an answer in a dialog start the preparation first,
 * act on the page and await the outcome last. Tables of cases produce one test per row.
 */
import { afterEach, beforeAll, expect, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { box, durationOf, ftyp, join, mdat, mediaFile, moov, mp4, recordVideo } from "./media-testing";
import { prepareAttachment, prepareVideo } from "./video";
import { canvasSize } from "./video-encoding";
import { videoBitRates } from "./video-recording";

// without a press the browser plays nothing that has sound
beforeAll(() => userEvent.click(document.body));
// A page that stayed hidden, or a recorder that stayed without WebM, would make later encodings
// fail.
afterEach(() => vi.restoreAllMocks());

const mebibyte = 1024 * 1024;
const fileOf = (bytes: Uint8Array<ArrayBuffer>, name: string, type = "") => new File([bytes], name, { type });
const picture = (brand: string) => new TextEncoder().encode(`\0\0\0\x18ftyp${brand}\0\0\0\0`);

/**
 * Dropping the 8 bytes of the box header (length and type) leaves the content of `moov`, which can
 * then be wrapped again together with `mvex`, the mark of a fragmented file.
 */
const soundTrack = moov({ seconds: 5, kind: "soun" }).subarray(8);
const fragmentedSound = join(ftyp, box("moov", soundTrack, box("mvex")), box("moof"), mdat);

/** Presses a button of the phone's question. */
async function press(name: string): Promise<string> {
  // The dialog appears some time after the preparation starts; throwing makes `waitFor` try again
  // until the button is there.
  const button = await vi.waitFor(() => {
    const found = [...document.querySelectorAll("dialog button")].find(({ textContent }) => textContent === name);
    if (!found) throw new Error(`no ${name}`);
    return found as HTMLElement;
  });
  const text = button.closest("dialog")?.querySelector("p")?.textContent ?? "";
  button.click();
  return text;
}

for (const [name, make] of [
  ["a document", () => fileOf(new Uint8Array(mebibyte), "a.pdf", "application/pdf")],
  ["sound", () => mediaFile("sound.m4a", "audio/mp4")],
  ["sound in fragments, which nobody could measure", () => fileOf(fragmentedSound, "a.m4a", "audio/mp4")],
  ["a picture that is built like an MP4", () => mediaFile("picture.avif", "image/avif")],
  ["a photo of an iPhone without a type", () => fileOf(picture("heic"), "IMG_0001.HEIC")],
  ["a photo that is named like a video", () => fileOf(new Uint8Array(9), "a.mp4", "image/jpeg")],
] as const) {
  test(`${name} passes unchanged`, async () => {
    const file = await make();
    // `toBe` compares identity, so even an equal copy of the file would fail.
    expect(await prepareAttachment(file)).toBe(file);
  });
}

for (const [name, make, type] of [
  ["a video", () => mediaFile("film.mp4"), "video/mp4"],
  ["a QuickTime video", () => mediaFile("film.mov", "video/quicktime"), "video/mp4"],
  ["sound that the browser takes for a video", () => mediaFile("sound.webm", "video/webm"), "audio/webm"],
] as const) {
  test(`${name} keeps its bytes and is called ${type}`, async () => {
    const file = await make();
    const prepared = await prepareAttachment(file);
    expect(prepared).toMatchObject({ name: file.name, type });
    expect(prepared).not.toHaveProperty("quilbaClipEnd");
    expect(await prepared.arrayBuffer()).toEqual(await file.arrayBuffer());
  });
}

test("a film of the camera, which does not say how long it is, learns it", async () => {
  const film = await recordVideo(2500);
  expect(await durationOf(film)).toBe(Infinity);
  const prepared = await prepareAttachment(film);
  // An exact growth of 11 bytes shows that the film was completed and not encoded again, which
  // would change its size unpredictably.
  expect(prepared).toMatchObject({ name: film.name, type: "video/webm", size: film.size + 11 });
  expect(await durationOf(prepared)).toBeCloseTo(2.5, 0);
});

test("a fragment is encoded anew and tells where it ends", async () => {
  const film = await mediaFile("film.mp4", "video/mp4", "Наш.отпуск.mp4");
  const prepared = await prepareAttachment(film, 90, { start: 0.5, end: 1.5 });
  // Only the last extension is replaced; the dot inside the name stays.
  expect(prepared).toMatchObject({ name: "Наш.отпуск-quilba.webm", type: "video/webm" });
  // With 0 digits the difference must be below 0.5, so 1.0 to 2.0 passes. Playback stops at the
  // first animation frame at or after the end, seldom exactly on it.
  expect(prepared.quilbaClipEnd).toBeCloseTo(1.5, 0);
  expect(await durationOf(prepared)).toBeCloseTo(1, 0);
  expect(document.querySelector("dialog")).toBeNull();
});

test("a video in fragments, which nobody could measure, is encoded anew", async () => {
  const prepared = await prepareAttachment(await mediaFile("fragments.mp4", "video/mp4"));
  expect(prepared).toMatchObject({ name: "fragments-quilba.webm", type: "video/webm" });
});

for (const [limit, words] of [
  [300, "5 минут"],
  [90, "90 секунд"],
  [60, "60 секунд"],
] as const) {
  test(`a video of more than ${words} is cut only when the user agrees`, async () => {
    // Awaiting here would hang, because the promise settles only after the button is pressed
    // below. Attaching the expectation now also keeps the rejection from counting as unhandled.
    const refused = expect(prepareVideo(await mediaFile("long.mp4"), limit)).rejects.toThrow(
      "Подготовка отменена. Выберите короткое видео.",
    );
    const question = `Видео длиннее ${words}. Подготовить первые ${words}? Исходный файл сохранится.`;
    expect(await press("Отмена")).toBe(question);
    await refused;
  });
}

const hidePage = async () => {
  // The progress dialog shows that encoding has begun, so the page is hidden during the work. The
  // getter and the event are both needed: the listener reads `document.hidden` again.
  await vi.waitFor(() => expect(document.querySelector("dialog progress")).not.toBeNull());
  vi.spyOn(document, "hidden", "get").mockReturnValue(true);
  document.dispatchEvent(new Event("visibilitychange"));
};

for (const [name, stop, refusal] of [
  ["cancels", () => press("Отменить"), "Подготовка отменена"],
  ["leaves the page", hidePage, "Обработка остановлена: вернитесь в приложение и повторите."],
] as const) {
  test(`who ${name} has no video, and nothing of its preparation remains`, async () => {
    // Encoding takes as long as the part lasts, so 60 seconds leave ample time to interrupt it.
    const refused = expect(prepareVideo(await mediaFile("long.mp4"), 90, { start: 0, end: 60 })).rejects.toThrow(
      refusal,
    );
    await stop();
    await refused;
    expect(document.querySelector("dialog")).toBeNull();
  });
}

const film = () => mediaFile("film.mp4", "video/mp4");
/**
 * An own property hides the getter of `Blob`, so the file claims a size without that much memory
 * being filled.
 */
const huge = (file: File, size: number) => Object.defineProperty(file, "size", { value: size });

// The fragment from 10 to 100.02 lasts 90.02 s, just over the limit of 90. Comparisons with `NaN`
// are false, so a check like `end <= start` alone would let it through.
for (const [name, make, clip, refusal] of [
  ["a fragment past the end", film, { start: 1, end: 2.65 }, "Проверьте начало и конец фрагмента"],
  ["a fragment that ends before it starts", film, { start: 1, end: 1 }, "Проверьте начало и конец фрагмента"],
  ["a fragment without numbers", film, { start: Number.NaN, end: 1 }, "Проверьте начало и конец фрагмента"],
  [
    "a fragment above the limit",
    () => mediaFile("long.mp4"),
    { start: 10, end: 100.02 },
    "Проверьте начало и конец фрагмента",
  ],
  [
    "a broken video",
    () => fileOf(mp4({ seconds: 5 }), "a.mp4"),
    null,
    "Этот формат не воспроизводится. Выберите MP4 или WebM.",
  ],
  [
    "a video of more than 500 MiB",
    async () => huge(await film(), 500 * mebibyte + 1),
    null,
    "Для обработки выберите видео до 500 МиБ или уменьшите его на устройстве.",
  ],
  [
    "a document of 20 MiB",
    () => fileOf(new Uint8Array(20 * mebibyte), "a.pdf"),
    null,
    "Файл должен быть не больше 15 МиБ",
  ],
  [
    "20 MiB of sound",
    async () => huge(fileOf(ftyp as Uint8Array<ArrayBuffer>, "a.m4a", "audio/mp4"), 20 * mebibyte),
    null,
    "Файл должен быть не больше 15 МиБ",
  ],
] as const) {
  test(`${name} is refused`, async () => {
    await expect(prepareAttachment(await make(), 90, clip)).rejects.toThrow(refusal);
  });
}

test("a video that the browser can't record anew is refused before the work", async () => {
  // Recording asks only for WebM types, so a browser that offers just MP4 leaves no format to
  // choose.
  vi.spyOn(MediaRecorder, "isTypeSupported").mockImplementation((type) => type === "video/mp4");
  const refusal = "Сжатие недоступно. Выберите готовое видео до 15 МиБ.";
  await expect(prepareVideo(await film(), 90, { start: 1, end: 2 })).rejects.toThrow(refusal);
});

// For 1920 × 1080 the ratio is 720 / 1920 = 0.375, and 1080 becomes 405, then 404 as the even
// number below. Small pictures aren't enlarged, and a side never drops under 2.
for (const [width, height, size] of [
  [1920, 1080, { width: 720, height: 404 }],
  [1080, 1920, { width: 404, height: 720 }],
  [500, 300, { width: 500, height: 300 }],
  [2000, 3, { width: 720, height: 2 }],
] as const) {
  test(`a picture of ${width} × ${height} becomes ${size.width} × ${size.height}`, () => {
    expect(canvasSize(width, height)).toEqual(size);
  });
}

// For 60 s, 82% of 15 MiB in bits is 103,179,878, which gives 1,719,664 bit/s; less 64,000 for
// sound, 1,655,664 remain. At 10 s the upper bound applies; at 3600 s the rest would be negative,
// so the lower bound does.
for (const [seconds, videoBitsPerSecond] of [
  [10, 1_800_000],
  [60, 1_655_664],
  [299.75, 280_219],
  [3600, 120_000],
] as const) {
  test(`${seconds} s are recorded with ${videoBitsPerSecond} bit/s`, () => {
    expect(videoBitRates(seconds)).toEqual({ videoBitsPerSecond, audioBitsPerSecond: 64_000 });
  });
}
