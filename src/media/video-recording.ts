import { MEDIA_BYTES } from "./media-policy";

/**
 * The formats for recording video, in order of preference. MP4 is missing because recorders write it in fragments,
 * which other steps can't read.
 */
const videoRecorderTypes = ["video/webm;codecs=vp8,opus", "video/webm"];

/** Undefined when the browser can't record video. */
export const supportedVideoType = (): string | undefined =>
  globalThis.MediaRecorder && videoRecorderTypes.find((type) => MediaRecorder.isTypeSupported(type));

/** A recorder keeps to its bit rates only roughly. */
const usableShare = 0.82;

/** Bit rates with which a video of this length stays small enough. */
export function videoBitRates(seconds: number) {
  const audioBitsPerSecond = 64_000;
  const total = Math.floor((MEDIA_BYTES * 8 * usableShare) / seconds);
  const videoBitsPerSecond = Math.min(1_800_000, Math.max(120_000, total - audioBitsPerSecond));
  return { audioBitsPerSecond, videoBitsPerSecond };
}
