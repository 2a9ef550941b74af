/*
 * Publishes a `bench` object that makes a test film, times the app's media code on it, and times a
 * cut made by playing and recording instead. The film stays in this page's memory and goes before
 * a file from the input, so one of the two must exist before save, inspect or cut is called. Both
 * film and the plain cut share one recording function. Apart from that, an observer keeps the
 * longest event duration until slowestPress fetches it.
 */
import { inspectMedia, MEDIA_BYTES } from "../src/media/media-policy";
import { prepareAttachment } from "../src/media/video";
import { supportedVideoType } from "../src/media/video-recording";
import { webmWithDuration } from "../src/media/voice-duration";

/** Runs in the page of `media.ts`: our media code, and the browser's recorder alone. */

export interface MediaBench {
  /** Records moving noise until the file has nearly 15 MiB. The next functions use this file. */
  film(): Promise<void>;
  save(): void;
  /** Returns how many ms it takes to inspect the file. */
  inspect(): Promise<number>;
  /** Cuts a part out of the file, and returns how many ms that took. */
  cut: Record<"ours" | "plain", (start: number, end: number) => Promise<number>>;
  /** The longest time from a press to the next frame since the last call. */
  slowestPress(): number;
}

const input = document.body.appendChild(Object.assign(document.createElement("input"), { type: "file" }));
let filmed: File | undefined;
const chosen = () => filmed ?? (input.files?.[0] as File);

async function film(): Promise<void> {
  const canvas = Object.assign(document.createElement("canvas"), { width: 640, height: 360 });
  const picture = canvas.getContext("2d", { alpha: false }) as CanvasRenderingContext2D;
  const noise = picture.createImageData(canvas.width, canvas.height);
  const timer = setInterval(() => {
    // getRandomValues fills at most 65,536 bytes per call. A frame has 640 × 360 × 4 = 921,600
    // bytes, so it takes 15 calls, the last for 4,096 bytes.
    for (let at = 0; at < noise.data.length; at += 65_536) crypto.getRandomValues(noise.data.subarray(at, at + 65_536));
    picture.putImageData(noise, 0, 0);
  }, 40);
  const started = performance.now();
  // Stopping at 90% leaves room for the data that still arrives after the check. Noise hardly
  // compresses, so the file grows fast.
  const data = await record(canvas.captureStream(25), (size) => size > 0.9 * MEDIA_BYTES, 30_000_000);
  clearInterval(timer);
  const seconds = (performance.now() - started) / 1000;
  const bytes = webmWithDuration(new Uint8Array(await data.arrayBuffer()), seconds);
  // If webmWithDuration returns nothing, the recording is used as it came.
  filmed = new File([bytes ?? data], "film.webm", { type: "video/webm" });
}

function record(stream: MediaStream, isEnough: (size: number) => boolean, videoBitsPerSecond?: number): Promise<Blob> {
  const recorder = new MediaRecorder(stream, { mimeType: supportedVideoType(), videoBitsPerSecond });
  const slices: Blob[] = [];
  let size = 0;
  return new Promise((resolve) => {
    recorder.ondataavailable = ({ data }) => {
      slices.push(data);
      size += data.size;
      // A last piece arrives after stop(), when the state is no longer "recording"; without this
      // check it would ask to stop again.
      if (recorder.state === "recording" && isEnough(size)) recorder.stop();
    };
    recorder.onstop = () => resolve(new Blob(slices));
    // Data comes about every 100 ms, and `isEnough` is asked only then, so a recording runs a
    // little past its limit.
    recorder.start(100);
  });
}

async function timed(work: () => Promise<unknown>): Promise<number> {
  const started = performance.now();
  await work();
  return performance.now() - started;
}

/**
 * Plays the part at normal speed while recording it, so a cut from 2 to 5 seconds takes at least
 * about 3 seconds.
 */
async function recordPlainly(start: number, end: number): Promise<void> {
  const video = Object.assign(document.createElement("video"), { src: URL.createObjectURL(chosen()) });
  // Listens before the position changes, so that the event can't be missed.
  const arrived = new Promise((resolve) => video.addEventListener("seeked", resolve));
  video.currentTime = start;
  await arrived;
  await video.play();
  const { captureStream } = video as HTMLVideoElement & { captureStream(): MediaStream };
  // Taken out of the element, the method has lost its `this`, so `call` gives it back.
  await record(captureStream.call(video), () => video.currentTime >= end || video.ended);
  video.pause();
}

let slowest = 0;
new PerformanceObserver((list) => {
  slowest = Math.max(slowest, ...list.getEntries().map(({ duration }) => duration));
}).observe({ type: "event", durationThreshold: 16 } as PerformanceObserverInit);

const bench: MediaBench = {
  film,
  save() {
    const href = URL.createObjectURL(chosen());
    Object.assign(document.createElement("a"), { href, download: chosen().name }).click();
  },
  async inspect() {
    // The file is read before the clock starts, so only the inspection counts.
    const bytes = await chosen().arrayBuffer();
    return timed(async () => inspectMedia(bytes));
  },
  cut: {
    ours: (start, end) => timed(() => prepareAttachment(chosen(), 90, { start, end })),
    plain: (start, end) => timed(() => recordPlainly(start, end)),
  },
  slowestPress() {
    // Reading starts a new period. A result of 0 means that no event of 16 ms or more was reported
    // in it.
    const result = slowest;
    slowest = 0;
    return result;
  },
};
Object.assign(globalThis, { bench });
