export interface VideoMetadata {
  readonly duration: number;
  readonly width: number;
  readonly height: number;
}

const known = new WeakMap<Blob, VideoMetadata>();

/** Keeps what a playing video tells of its file for as long as somebody holds the file. Nothing asks for it yet. */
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
