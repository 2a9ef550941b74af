import { withDeadline } from "../kit/deadline";
import type { Lifetime } from "../kit/lifetime";
import { releaseMedia } from "../kit/release-media";

/** Opens a video file, either in the element that plays it or in a hidden one. */

export const unplayable = "Этот формат не воспроизводится. Выберите MP4 или WebM.";

/** Waits for the next event of this kind; fails when the file turns out to be broken. */
function next(video: HTMLVideoElement, type: string, broken = unplayable): Promise<void> {
  return new Promise((resolve, reject) => {
    video.addEventListener(type, () => resolve(), { once: true });
    video.addEventListener("error", () => reject(new Error(broken)), { once: true });
  });
}

export async function seek(video: HTMLVideoElement, seconds: number): Promise<void> {
  const arrived = next(video, "seeked");
  video.currentTime = seconds;
  await arrived;
}

interface Words {
  late: string;
  unmeasured: string;
  unplayable: string;
}

const words: Words = {
  late: "Не удалось прочитать видео",
  unmeasured: "Не удалось определить длительность видео. Пересохраните его на устройстве.",
  unplayable,
};

/** Shows the file in `video` until `life` ends. Returns its duration in seconds. */
export async function showVideo(
  video: HTMLVideoElement,
  file: Blob,
  life: Lifetime,
  { late, unmeasured, unplayable, timeoutMs = 15_000 }: Words & { timeoutMs?: number },
): Promise<number> {
  const address = URL.createObjectURL(file);
  life.own(() => {
    releaseMedia(video);
    URL.revokeObjectURL(address);
  });
  let failure = late;

  async function measure(): Promise<number> {
    const metadata = next(video, "loadedmetadata", unplayable);
    video.src = address;
    await metadata;
    failure = unmeasured;
    if (video.duration === Infinity) {
      // a browser's own recording doesn't state its duration: the element learns it by seeking to the end
      const measured = next(video, "durationchange", unplayable);
      video.currentTime = Number.MAX_SAFE_INTEGER;
      await measured;
      await seek(video, 0);
    }
    return video.duration;
  }

  const duration = await withDeadline(timeoutMs, measure, () => new Error(failure));
  if (!Number.isFinite(duration) || duration <= 0) throw new Error(unmeasured);
  return duration;
}

/** Opens the file in a hidden element until `life` ends. */
export async function openVideo(file: Blob, life: Lifetime, timeoutMs?: number) {
  const video = document.createElement("video");
  video.playsInline = true;
  video.preload = "auto";
  return { video, duration: await showVideo(video, file, life, { ...words, timeoutMs }) };
}
