export interface VideoMetadata {
  readonly duration: number;
  readonly width: number;
  readonly height: number;
}

const known = new WeakMap<Blob, VideoMetadata>();

/** Remembers the size and duration of playing videos as long as their file is in use. Nothing reads this yet. */
export function rememberVideoMetadata(
  file: Blob | null | undefined,
  {
    duration,
    videoWidth: width,
    videoHeight: height,
  }: Pick<HTMLVideoElement, "duration" | "videoWidth" | "videoHeight">,
): boolean {
  if (!file || !Number.isFinite(duration) || !(duration > 0 && width > 0 && height > 0)) return false;
  known.set(file, Object.freeze({ duration, width, height }));
  return true;
}

export const readVideoMetadata = (file: Blob): VideoMetadata | null => known.get(file) ?? null;
