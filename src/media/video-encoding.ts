import { withDeadline } from "../kit/deadline";
import { unheard } from "../kit/faults";
import { createLifetime, type Lifetime } from "../kit/lifetime";
import { keepScreenOn } from "./keep-screen-on";
import { MEDIA_BYTES } from "./media-policy";
import { seek } from "./open-video";
import { openVideoProgress } from "./video-progress";
import { supportedVideoType, videoBitRates } from "./video-recording";
import { wakeSound } from "./wake-sound";

/**
 * Encodes a part of a video again, by playing it into a canvas that is recorded. This takes as long as the part
 * lasts.
 */

const longSide = 720;
const framesPerSecond = 24;
const sliceMs = 500;
const seekMs = 10_000;
const spareMs = 45_000;

/** Video encoders need even numbers. */
export function canvasSize(width: number, height: number): { width: number; height: number } {
  const ratio = Math.min(1, longSide / Math.max(width, height));
  const even = (side: number) => Math.max(2, Math.floor((side * ratio) / 2) * 2);
  return { width: even(width), height: even(height) };
}

function chooseType(): string {
  if (!globalThis.MediaRecorder || !HTMLCanvasElement.prototype.captureStream)
    throw new Error("Этот браузер не поддерживает сжатие. Уменьшите видео до 15 МиБ в редакторе устройства.");
  const type = supportedVideoType();
  if (!type) throw new Error("Сжатие недоступно. Выберите готовое видео до 15 МиБ.");
  return type;
}

/** The picture and sound of the video as one stream. The sound isn't played meanwhile. */
function openStream(video: HTMLVideoElement, life: Lifetime): { stream: MediaStream; draw: () => void } {
  const canvas = document.createElement("canvas");
  const { width, height } = Object.assign(canvas, canvasSize(video.videoWidth, video.videoHeight));
  const picture = canvas.getContext("2d");
  const stream = canvas.captureStream(framesPerSecond);
  life.own(() => {
    for (const track of stream.getTracks()) track.stop();
  });
  const context = new AudioContext();
  life.own(() => void context.close().catch(unheard));
  const sound = context.createMediaStreamDestination();
  context.createMediaElementSource(video).connect(sound);
  for (const track of sound.stream.getAudioTracks()) stream.addTrack(track);
  return { stream, draw: () => picture?.drawImage(video, 0, 0, width, height) };
}

/** Collects the recording until it ends, and fails as soon as it becomes too large. */
const collect = (recorder: MediaRecorder): Promise<Blob> =>
  new Promise((resolve, reject) => {
    const slices: Blob[] = [];
    let size = 0;
    recorder.ondataavailable = ({ data }) => {
      slices.push(data);
      size += data.size;
      if (size > MEDIA_BYTES) reject(new Error("Не удалось сжать до 15 МиБ. Выберите более короткий фрагмент."));
    };
    recorder.onstop = () => resolve(new Blob(slices));
    recorder.onerror = () => reject(new Error("Ошибка сжатия. Попробуйте подготовить видео в редакторе устройства."));
  });

/** Plays up to `end`, and answers where it has stopped. */
const playUntil = (end: number, video: HTMLVideoElement, onFrame: () => void, life: Lifetime): Promise<number> =>
  new Promise((resolve, reject) => {
    let frame = 0;
    life.own(() => cancelAnimationFrame(frame));
    function next() {
      onFrame();
      if (video.currentTime >= end || video.ended) resolve(video.currentTime);
      else frame = requestAnimationFrame(next);
    }
    next();
    video.play().catch(reject);
  });

/** Fails when the page is hidden, because no frames are drawn then. */
const pageHidden = (life: Lifetime): Promise<never> =>
  new Promise((_, reject) => {
    const check = () => {
      if (document.hidden) reject(new Error("Обработка остановлена: вернитесь в приложение и повторите."));
    };
    life.listen(document, "visibilitychange", check);
    check();
  });

/** Returns the part as a new file, and where it ends in the source. */
export async function encodeFragment(
  video: HTMLVideoElement,
  start: number,
  seconds: number,
): Promise<{ data: Blob; endedAt: number }> {
  const mimeType = chooseType();
  const life = createLifetime();
  try {
    const cantSeek = () => new Error("Не удалось перейти к фрагменту");
    if (start > 0) await withDeadline(seekMs, () => seek(video, start), cantSeek);
    void keepScreenOn(life);
    const { show, cancelled } = openVideoProgress(life);

    async function encode() {
      await wakeSound();
      const { stream, draw } = openStream(video, life);
      const recorder = new MediaRecorder(stream, { mimeType, ...videoBitRates(seconds) });
      const stop = () => {
        if (recorder.state !== "inactive") recorder.stop();
      };
      life.own(stop);
      recorder.start(sliceMs);
      const onFrame = () => {
        draw();
        show((video.currentTime - start) / seconds);
      };
      const played = playUntil(start + seconds, video, onFrame, life).then((endedAt) => {
        video.pause();
        stop();
        return endedAt;
      });
      const [data, endedAt] = await Promise.all([collect(recorder), played]);
      return { data, endedAt };
    }

    const tooLong = () => new Error("Обработка заняла слишком много времени. Повторите с коротким видео.");
    const first = () => Promise.race([cancelled, pageHidden(life), encode()]);
    return await withDeadline(seconds * 1000 + spareMs, first, tooLong);
  } catch (error) {
    // errors of the platform have no text for users
    if (error instanceof DOMException) throw new Error("Не удалось запустить обработку видео.", { cause: error });
    throw error;
  } finally {
    life.end();
  }
}
