import { MEDIA_BYTES } from "./media-policy";

/**
 * What a video is recorded as, the first that the browser can do. MP4 is not among them: a recorder writes it in
 * fragments, which nobody takes afterwards.
 */
const videoRecorderTypes = ["video/webm;codecs=vp8,opus", "video/webm"];

/** Undefined where no video can be recorded. */
export const supportedVideoType = (): string | undefined =>
  globalThis.MediaRecorder && videoRecorderTypes.find((type) => MediaRecorder.isTypeSupported(type));

/** A recorder hits its rates only roughly. */
const usableShare = 0.82;

/** With these rates a video of this length stays a small file. */
export function videoBitRates(seconds: number) {
  const audioBitsPerSecond = 64_000;
  const total = Math.floor((MEDIA_BYTES * 8 * usableShare) / seconds);
  const videoBitsPerSecond = Math.min(1_800_000, Math.max(120_000, total - audioBitsPerSecond));
  return { audioBitsPerSecond, videoBitsPerSecond };
}
