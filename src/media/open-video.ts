import { withDeadline } from "../kit/deadline";
import type { Lifetime } from "../kit/lifetime";

/** A video file in an element of its own, which nobody sees. */

export const unplayable = "Этот формат не воспроизводится. Выберите MP4 или WebM.";

/** The next event of this kind; an error when the file turns out to be broken first. */
function next(video: HTMLVideoElement, type: string): Promise<void> {
  return new Promise((resolve, reject) => {
    video.addEventListener(type, () => resolve(), { once: true });
    video.addEventListener("error", () => reject(new Error(unplayable)), { once: true });
  });
}

export async function seek(video: HTMLVideoElement, seconds: number): Promise<void> {
  const arrived = next(video, "seeked");
  video.currentTime = seconds;
  await arrived;
}

/** Opens the file for as long as `life` lasts. */
export async function openVideo(file: Blob, life: Lifetime, timeoutMs = 15_000) {
  const video = document.createElement("video");
  const address = URL.createObjectURL(file);
  life.own(() => {
    video.pause();
    video.removeAttribute("src");
    video.load();
    URL.revokeObjectURL(address);
  });
  let late = "Не удалось прочитать видео";
  const unmeasured = "Не удалось определить длительность видео. Пересохраните его на устройстве.";

  async function measure(): Promise<number> {
    const metadata = next(video, "loadedmetadata");
    video.playsInline = true;
    video.preload = "auto";
    video.src = address;
    await metadata;
    late = unmeasured;
    if (video.duration === Infinity) {
      // a recording of a browser does not say how long it is: the element finds out when it reaches the end
      const measured = next(video, "durationchange");
      video.currentTime = Number.MAX_SAFE_INTEGER;
      await measured;
      await seek(video, 0);
    }
    return video.duration;
  }

  const duration = await withDeadline(timeoutMs, measure, () => new Error(late));
  if (!Number.isFinite(duration) || duration <= 0) throw new Error(unmeasured);
  return { video, duration };
}
