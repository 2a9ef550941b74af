/*
 * Checks how files leave the app for the device: the transfer to the shell in pieces, the choice
 * between shell, picker and download for large files, the names that files get, and the links that
 * lead to the viewer. A shell made by `documentSaver` is set up before each test and its saver is
 * removed afterwards; `documents()` gives its answers and what it has saved. Tests that need a
 * browser without a shell pass `noShell` as the device.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { documentSaver } from "../../tests/native-shell/document-saver";
import { bytesDigest } from "../kit/text-digest";
import { ChunkedUploadSource } from "../outbox/upload-source";
import { exportLargeSource } from "./large-source-export";
import { mediaExportName } from "./media-export-name";
import { bindNativeAttachmentDownloads, nativeAttachmentViewer } from "./message-download-route";
import { saveNativeDocument } from "./native-document-save";

/**
 * Saves files on the device in the three possible ways: through the shell of tests/native-shell, with a save-file
 * picker, or as a download.
 */

const piece = 192 * 1024;
/**
 * The pattern repeats every 251 bytes, which doesn't divide the size of a piece: the first piece
 * begins with 0, the second with 23. Pieces that are swapped or sent twice therefore change the
 * digest.
 */
const bytes = (size: number) => Uint8Array.from({ length: size }, (_, at) => (at * 7) % 251);
/**
 * A missing file gives the digest of no bytes, so that the comparison fails instead of the helper.
 */
const digest = async (file?: Blob) => bytesDigest((await file?.arrayBuffer()) ?? new ArrayBuffer());
/**
 * The capitals and the codec are there on purpose: the shell must receive plain "video/mp4".
 */
const clip = (size: number) => new File([bytes(size)], "клип.mp4", { type: "Video/MP4; codecs=avc1" });

/** A file that can be read only in ranges, as those that the device keeps in parts. */
const chunked = (size: number, name = "клип.mp4") =>
  new ChunkedUploadSource({
    size,
    name,
    type: "video/mp4",
    readRange: async (start, end) => bytes(size).slice(start, end).buffer,
  });

beforeEach(documentSaver);
afterEach(() => {
  delete window.QuilbaDocumentSave;
});
const documents = () => window.phone.documents;

// One byte more than a piece makes the smallest transfer of two pieces, so progress is reported at
// 196608 and at 196609.
test.each([
  ["a file", () => clip(piece + 1)],
  ["a file that is read in ranges", () => chunked(piece + 1)],
])("%s goes over piece by piece, whole and under its type", async (_, source) => {
  const progress: number[] = [];
  const saved = await saveNativeDocument(source(), "клип.mp4", { onProgress: (done) => progress.push(done) });
  expect(saved).toMatchObject({ saved: true, canOpen: true });
  expect(progress).toEqual([piece, piece + 1]);
  const [document] = documents().saved;
  expect(document).toMatchObject({ name: "клип.mp4", type: "video/mp4" });
  expect(await digest(new Blob([document?.bytes ?? ""]))).toBe(await digest(clip(piece + 1)));
});

test("an empty file without a name or a type is saved too", async () => {
  await saveNativeDocument(new Blob([]), "");
  expect(documents().saved).toMatchObject([{ name: "file", type: "application/octet-stream" }]);
});

test.each([
  ["cancelled", "Сохранение отменено"],
  ["failed", "Запись не завершена. В выбранном месте мог остаться неполный файл."],
] as const)("a choice that ends as %s is no save", async (answer, message) => {
  documents().answer = answer;
  await expect(saveNativeDocument(clip(5), "a")).rejects.toThrow(message);
  // the chooser is free again for the next file
  documents().answer = "saved";
  await saveNativeDocument(clip(5), "a");
});

test("one save at a time; an abort or a window that is left open for too long frees the place", async () => {
  // With null as the answer the chooser stays open, so the first save holds the place until it is
  // aborted.
  documents().answer = null;
  const request = new AbortController();
  const first = saveNativeDocument(clip(5), "a", { signal: request.signal });
  await expect(saveNativeDocument(clip(5), "b")).rejects.toThrow("Сохранение уже выполняется");
  request.abort();
  await expect(first).rejects.toMatchObject({ name: "AbortError", message: "Сохранение отменено" });
  // Nobody aborts this one: it ends after 100 ms, with the same message as a cancelled choice. The
  // save after it shows that the timeout has freed the place too.
  await expect(saveNativeDocument(clip(5), "c", { timeoutMs: 100 })).rejects.toThrow("Сохранение отменено");
  documents().answer = "saved";
  await saveNativeDocument(clip(5), "d");
});

test("an abort between two pieces ends the transfer", async () => {
  const request = new AbortController();
  const append = vi.spyOn(window.QuilbaDocumentSave as Required<QuilbaDocumentSave>, "append");
  const saving = saveNativeDocument(clip(3 * piece), "a", {
    signal: request.signal,
    // The abort comes from the progress report of the first piece, so the other two must never
    // reach `append`.
    onProgress: () => request.abort(),
  });
  await expect(saving).rejects.toThrow("Сохранение отменено");
  expect(append).toHaveBeenCalledTimes(1);
});

test("128 MiB are the most, and an older shell saves nothing", async () => {
  const most = 128 * 1024 * 1024;
  // A source that is read in ranges can claim this size without holding the bytes in memory.
  await expect(saveNativeDocument(chunked(most + 1), "a")).rejects.toThrow("Файл больше 128 МБ или недоступен");
  // A shell that has `begin` but not the other methods has to be refused as a whole.
  window.QuilbaDocumentSave = { begin: () => "1" };
  await expect(saveNativeDocument(clip(1), "a")).rejects.toThrow("Нативное сохранение недоступно");
});

/** A file in the page's private file system stands for the one that a user picks. */
async function pickedFile(): Promise<FileSystemFileHandle> {
  const folder = await navigator.storage.getDirectory();
  return folder.getFileHandle("picked", { create: true });
}
const noShell = {};
/**
 * One byte over 256 KiB.
 */
const large = 256 * 1024 + 1;

test("a large file is written where the person wants it, and nothing when the account changes on the way", async () => {
  const place = await pickedFile();
  const options = { device: noShell, picker: async () => place };
  expect(await exportLargeSource(chunked(large), "a", options)).toEqual({ method: "picker", saved: true });
  expect(await digest(await place.getFile())).toBe(await digest(new Blob([bytes(large)])));

  // The check passes three times and fails at the fourth call, when the export is already under
  // way.
  let checks = 0;
  const check = async () => {
    if (++checks > 3) throw new Error("Аккаунт изменился");
  };
  // Puts 5 bytes in the place first. The size is still 5 after the failed export, which proves
  // that a broken-off write leaves the earlier content alone.
  await expect(exportLargeSource(chunked(5), "a", options)).resolves.toBeTruthy();
  await expect(exportLargeSource(chunked(large), "a", { ...options, check })).rejects.toThrow("Аккаунт изменился");
  expect((await place.getFile()).size).toBe(5);
});

test("an abort ends the wait for a place", async () => {
  const request = new AbortController();
  // This picker never answers, so only the signal can end the wait.
  const picker = () => new Promise<never>(() => undefined);
  const saving = exportLargeSource(chunked(5), "a", { device: noShell, picker, signal: request.signal });
  request.abort();
  await expect(saving).rejects.toMatchObject({ name: "AbortError", message: "Сохранение отменено" });
});

test("without a shell and a picker a file is downloaded, unless it would fill the memory", async () => {
  const downloads: [Blob, string][] = [];
  const options = {
    device: noShell,
    picker: null,
    download: (blob: Blob, name: string) => downloads.push([blob, name]),
    maxBufferedBytes: large,
  };
  // The page can't see whether the browser finishes a download, so it is reported as requested and
  // not as saved.
  const requested = { method: "download", requested: true, saved: false };
  expect(await exportLargeSource(chunked(large), "a.mp4", options)).toEqual(requested);
  // The empty default lets a missing download fail in the comparison below and not while it is
  // unpacked.
  const [[blob, name] = []] = downloads;
  expect([blob?.type, name]).toEqual(["video/mp4", "a.mp4"]);
  expect(await digest(blob)).toBe(await digest(new Blob([bytes(large)])));
  // The limit itself is still allowed, as the export above shows; one byte more is refused.
  await expect(exportLargeSource(chunked(large + 1), "a", options)).rejects.toThrow("Для сохранения такого файла");
});

test("in the shell a large file goes to the shell", async () => {
  // No device is given here, so the export has to find the shell by itself.
  expect(await exportLargeSource(chunked(5), "a")).toMatchObject({ method: "native", saved: true });
});

// The type decides between sound and video: "clip.MP4" becomes "clip.m4a" as audio/mp4, while
// video/mp4 keeps its name. Slashes turn into underscores, so a name can't point to another
// folder.
test.each([
  ["voice.webm", "audio/webm; codecs=opus", "voice.weba"],
  ["Голосовое", "audio/webm", "Голосовое.weba"],
  ["clip.MP4", "audio/mp4", "clip.m4a"],
  ["clip.mp4", "video/mp4", "clip.mp4"],
  ["../a/b.txt", "", ".._a_b.txt"],
  ["", "image/png", "Вложение"],
])("%j of the type %j is saved as %s", (name, type, expected) => {
  expect(mediaExportName(name, type)).toBe(expected);
});

test("a save link of a message leads to the viewer in the shell, and stays a download elsewhere", () => {
  const file = "/api/chat-file?scope=chat&target=c&message=m";
  const viewer = `/file-viewer.html?source=${encodeURIComponent(file)}`;
  const saver = window.QuilbaDocumentSave;
  // Only an address of this origin that names a file and asks for a download has a viewer;
  // `download=1` is left out of the source that the viewer gets.
  for (const [address, expected] of [
    [`${file}&download=1`, viewer],
    ["/api/chat-file?scope=chat&target=c", null],
    ["/api/chat-file?note=1&download=1", `/file-viewer.html?source=${encodeURIComponent("/api/chat-file?note=1")}`],
    ["/api/chat-file?post=1", null],
    [`https://elsewhere.example${file}`, null],
    ["/api/me", null],
  ] as const)
    expect(nativeAttachmentViewer(address, location.origin, saver)).toBe(expected);

  const opened: string[] = [];
  const place = { origin: location.origin, assign: (address: string | URL) => opened.push(`${address}`) };
  let device = saver;
  // The device is asked for through a function, so the test can take the shell away while the
  // links stay bound.
  const unbind = bindNativeAttachmentDownloads({ locationObject: place, getDevice: () => device });
  const link = Object.assign(document.createElement("a"), { href: `${file}&download=1`, className: "media-download" });
  document.body.append(link);
  /** Presses the link; answers true when the browser continues with its own download. */
  const press = (keys: MouseEventInit = {}) => {
    const event = new MouseEvent("click", { bubbles: true, cancelable: true, ...keys });
    // These two listeners must be added in this order: the first notes whether the app has stopped
    // the click, the second then stops it in any case, so that the test page doesn't navigate.
    window.addEventListener("click", () => event.defaultPrevented || opened.push("browser"), { once: true });
    window.addEventListener("click", (last) => last.preventDefault(), { once: true });
    link.dispatchEvent(event);
  };
  press();
  press({ ctrlKey: true });
  device = noShell;
  press();
  unbind();
  device = saver;
  press();
  link.remove();
  // Only the first press goes to the viewer. The others have a modifier key, no shell, or no
  // binding any more.
  expect(opened).toEqual([viewer, "browser", "browser", "browser"]);
});
