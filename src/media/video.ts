import { ask } from "../kit/dialogs";
import { reportFault } from "../kit/faults";
import { createLifetime } from "../kit/lifetime";
import { containerOf, enforceMedia, inspectMedia, MEDIA_BYTES, MediaLimits, tooLarge } from "./media-policy";
import { openVideo, unplayable } from "./open-video";
import { encodeFragment } from "./video-encoding";
import { webmWithDuration } from "./voice-duration";

/**
 * Turns a chosen video into a file that can be sent in one piece. Nothing is sent here, and the source isn't
 * changed.
 */

/** A part of the source, in seconds. */
export interface Clip {
  start?: number;
  end?: number;
}

export interface PreparedFile extends File {
  /** Where the part ends in the source; only set for a video that was encoded again. */
  readonly quilbaClipEnd?: number;
}

/** Pictures whose files are built like an MP4. */
const pictureBrands = ["heic", "heix", "mif1", "msf1", "avif", "avis"];

async function readStart(file: File): Promise<ArrayBuffer> {
  try {
    return await file.slice(0, 16).arrayBuffer();
  } catch (cause) {
    // the file was changed or removed after it had been chosen
    throw new Error("Файл изменился. Выберите его снова.", { cause });
  }
}

async function countsAsVideo(file: File): Promise<boolean> {
  if (file.type.startsWith("image/")) return false;
  const start = new Uint8Array(await readStart(file));
  const container = containerOf(start);
  if (container === "mp4") return !pictureBrands.includes(String.fromCharCode(...start.subarray(8, 12)));
  return container !== null || file.type.startsWith("video/") || /\.(mp4|mov|webm|mkv|avi|m4v)$/i.test(file.name);
}

/** Whether a file that is called a sound is a film. What can't be measured isn't: a sound may have any length. */
function showsPicture(bytes: ArrayBuffer): boolean {
  try {
    return inspectMedia(bytes)?.video === true;
  } catch (error) {
    reportFault(error);
    return false;
  }
}

const limitWords = (limit: number) => (limit === MediaLimits.videoSeconds ? "5 минут" : `${limit} секунд`);

const agreeToCut = (words: string): Promise<boolean> =>
  ask({
    title: "Подготовка видео",
    text: `Видео длиннее ${words}. Подготовить первые ${words}? Исходный файл сохранится.`,
    yes: "Подготовить",
  });

/**
 * Returns the file with the type of its content; null when it is too large, too long or unreadable. The duration is
 * written into a browser's recording, because players could neither show it nor seek otherwise.
 */
async function takeWhole(file: File, limit: number, seconds: number): Promise<File | null> {
  if (file.size > MEDIA_BYTES) return null;
  try {
    const bytes = new Uint8Array(await file.arrayBuffer());
    const media = enforceMedia(bytes, limit);
    const content = webmWithDuration(bytes, seconds) ?? file;
    return media && new File([content], file.name, { type: media.mime, lastModified: file.lastModified });
  } catch (error) {
    reportFault(error);
    return null;
  }
}

function chooseFragment(duration: number, limit: number, clip?: Clip | null): Required<Clip> {
  const start = clip?.start ?? 0;
  const end = clip?.end ?? Math.min(duration, limit);
  const isInside = start >= 0 && end > start && end <= duration + 0.01 && end - start <= limit + 0.01;
  if (!isInside) throw new Error("Проверьте начало и конец фрагмента");
  return { start, end };
}

/**
 * Returns a video of at most 15 MiB and `limit` seconds. One that fits stays as it is; any other is cut and encoded
 * again.
 */
export async function prepareVideo(
  file: File,
  limit: number = MediaLimits.videoSeconds,
  clip?: Clip | null,
): Promise<PreparedFile> {
  if (file.size > MediaLimits.sourceBytes)
    throw new Error("Для обработки выберите видео до 500 МиБ или уменьшите его на устройстве.");
  const life = createLifetime();
  try {
    const { video, duration } = await openVideo(file, life);
    const { start, end } = chooseFragment(duration, limit, clip);
    const isCut = start > 0 || end < duration || duration > limit;
    const hasPicture = video.videoWidth > 0;
    const whole = isCut && hasPicture ? null : await takeWhole(file, limit, duration);
    // a sound file can have the name of a video: there is nothing to cut then
    if (whole && (whole.type.startsWith("video/") ? !isCut : !hasPicture)) return whole;
    // the browser can play only the sound, so the new video would be black
    if (!hasPicture) throw new Error(unplayable);
    if (isCut && !clip && !(await agreeToCut(limitWords(limit))))
      throw new Error("Подготовка отменена. Выберите короткое видео.");

    const seconds = Math.min(end - start, limit - 0.25);
    const { data, endedAt } = await encodeFragment(video, start, seconds);
    const recorded = new Uint8Array(await data.arrayBuffer());
    const bytes = webmWithDuration(recorded, Math.min(seconds, endedAt - start)) ?? recorded;
    const media = enforceMedia(bytes, limit);
    if (!media?.video) throw new Error("Результат обработки не удалось проверить.");
    const prepared = new File([bytes], `${file.name.replace(/\.[^.]*$/, "")}-quilba.webm`, { type: media.mime });
    return Object.defineProperty(prepared, "quilbaClipEnd", { value: Math.min(duration, endedAt) });
  } finally {
    life.end();
  }
}

/** Returns the file to attach. Files that aren't videos stay as they are when they are small enough. */
export async function prepareAttachment(
  file: File,
  limit: number = MediaLimits.videoSeconds,
  clip?: Clip | null,
): Promise<PreparedFile> {
  const isSound = file.type.startsWith("audio/");
  const isVideo = await countsAsVideo(file);
  if (file.size > MEDIA_BYTES && (isSound || !isVideo)) throw new Error(tooLarge);
  if (!isVideo) return file;
  if (isSound && !showsPicture(await file.arrayBuffer())) return file;
  return prepareVideo(file, limit, clip);
}
