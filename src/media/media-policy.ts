import { largestFile, largestUpload } from "../model/largest-files";
import { ebml } from "./ebml";
import { inspectMp4 } from "./mp4-inspection";
import { inspectWebm } from "./webm-inspection";

/**
 * Decides from the content of a file, not from its name or declared type, whether it is a video and how long it
 * lasts.
 */

const mebibyte = 1024 * 1024;

/** The size limit for a photo, a voice message or a small video. */
export const MEDIA_BYTES = largestUpload;

export const MediaLimits = {
  largeBytes: largestFile,
  /** The largest video that can be cut or shrunk on the device. */
  sourceBytes: 500 * mebibyte,
  cameraSeconds: 60,
  storySeconds: 90,
  videoSeconds: 300,
  voiceSeconds: 120,
  /** The longest duration that can be written into a recording. */
  recordedSeconds: 180,
} as const;

export const tooLarge = "Файл должен быть не больше 15 МиБ";

export interface MediaInspection {
  video: boolean;
  /** A finite number above 0. */
  seconds: number;
  mime: string;
}

export type MediaContainer = "mp4" | "webm";

/** Needs only the first 8 bytes. */
export function containerOf(bytes: Uint8Array): MediaContainer | null {
  if (bytes.length < 4) return null;
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  if (bytes.length >= 8 && view.getUint32(4) === 0x66747970) return "mp4"; // "ftyp"
  return view.getUint32(0) === ebml.header ? "webm" : null;
}

/** Null for files that are neither MP4 nor WebM. */
export function inspectMedia(data: Uint8Array | ArrayBuffer): MediaInspection | null {
  const bytes = data instanceof ArrayBuffer ? new Uint8Array(data) : data;
  const container = containerOf(bytes);
  if (!container) return null;
  try {
    const { video, seconds } = container === "mp4" ? inspectMp4(bytes) : inspectWebm(bytes);
    if (!Number.isFinite(seconds) || seconds <= 0) throw new Error("no duration");
    return { video, seconds, mime: `${video ? "video" : "audio"}/${container}` };
  } catch (cause) {
    throw new Error("Не удалось проверить длительность. Сохраните видео как обычный MP4 или WebM и повторите.", {
      cause,
    });
  }
}

const limitWords: Record<number, string> = { 60: "60 секунд", 90: "1 минуты 30 секунд" };

/** Refuses files that are too large and videos that are too long. Sound may have any length. */
export function enforceMedia(
  data: Uint8Array | ArrayBuffer,
  limitSeconds: number = MediaLimits.videoSeconds,
): MediaInspection | null {
  if (data.byteLength > MEDIA_BYTES) throw new Error(tooLarge);
  const media = inspectMedia(data);
  if (media?.video && media.seconds > limitSeconds)
    throw new Error(`Видео должно быть не длиннее ${limitWords[limitSeconds] ?? "5 минут"} и не больше 15 МиБ`);
  return media;
}
