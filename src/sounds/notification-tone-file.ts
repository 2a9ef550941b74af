/*
 * Checks a chosen file by size, type and name, then lets an audio element read its metadata to
 * learn the duration. The first problem found is thrown as a message for the user. The element and
 * the object URL belong to one lifetime, which ends with the reading.
 */
import { withDeadline } from "../kit/deadline";
import { createLifetime } from "../kit/lifetime";

/** A chosen file that may become a sound. */
export interface ToneCandidate {
  blob: Blob;
  name: string;
  /** In seconds. */
  duration: number;
}

const longestToneS = 60;
export const largestTone = 8 * 1024 * 1024;
export const tooLarge = "Выберите аудиофайл до 8 МБ";
export const tooLong = "Выберите аудиозапись длительностью до 60 секунд";
export const unreadable = "Этот аудиофайл не открывается на устройстве. Выберите другой.";
export const cancelled = "Выбор мелодии отменён";

/**
 * Exactly 60 passes. NaN and Infinity, which an audio element gives for an unknown or endless
 * length, don't.
 */
export const isToneDuration = (seconds: number): boolean => seconds > 0 && seconds <= longestToneS;

export interface InspectionOptions {
  timeoutMs?: number;
  signal?: AbortSignal;
}

/** Checks a chosen file without decoding its sound. */
export async function inspectNotificationTone(
  file: File,
  { timeoutMs = 8000, signal }: InspectionOptions = {},
): Promise<ToneCandidate> {
  if (!(file instanceof File) || file.size === 0 || file.size > largestTone) throw new Error(tooLarge);
  const { name, type } = file;
  // The type is only what the browser reports for the file; content that isn't sound shows up
  // later, through the "error" event.
  if (!/^audio\//i.test(type) || name.length === 0 || name.length > 200)
    throw new Error("Выберите аудиофайл с устройства");
  if (signal?.aborted) throw new Error(cancelled);

  const life = createLifetime();
  const address = URL.createObjectURL(file);
  life.own(() => URL.revokeObjectURL(address));
  const audio = new Audio();
  audio.preload = "metadata";
  life.own(() => {
    // releases the file
    audio.removeAttribute("src");
    audio.load();
  });
  const readDuration = () =>
    new Promise<number>((resolve, reject) => {
      life.listen(audio, "loadedmetadata", () => resolve(audio.duration));
      life.listen(audio, "error", () => reject(new Error(unreadable)));
      if (signal) life.listen(signal, "abort", () => reject(new Error(cancelled)));
      // Set last, when the listeners are in place, because this starts the loading.
      audio.src = address;
    });
  try {
    const late = () => new Error("Не удалось прочитать аудиофайл. Выберите другой.");
    const duration = await withDeadline(timeoutMs, readDuration, late);
    if (!isToneDuration(duration)) throw new Error(tooLong);
    return { blob: file, name, duration };
  } finally {
    // Runs after success, failure, cancellation and timeout alike, since the object URL would
    // otherwise keep the file in memory.
    life.end();
  }
}
