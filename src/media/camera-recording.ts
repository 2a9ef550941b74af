import type { CaptureRecoveryHandle } from "./capture-recovery";
import { MEDIA_BYTES, MediaLimits } from "./media-policy";
import { supportedVideoType, videoBitRates } from "./video-recording";

const sliceMs = 1000;
const copyMs = 5000;

export interface CameraRecordingOptions {
  stream: MediaStream;
  /** Takes what has been filmed so far, every few seconds and at the end. */
  recovery: Pick<CaptureRecoveryHandle, "checkpoint">;
  onUnsaved: () => void;
}

/** Films until somebody stops it, or no message could carry more. */
export function recordCamera({ stream, recovery, onUnsaved }: CameraRecordingOptions) {
  const mimeType = supportedVideoType();
  const recorder = new MediaRecorder(stream, { mimeType, ...videoBitRates(MediaLimits.cameraSeconds) });
  const slices: Blob[] = [];
  let size = 0;
  let copiedAt = Number.NEGATIVE_INFINITY;

  const film = () => new File(slices, "video.webm", { type: recorder.mimeType });

  function stop(): void {
    if (recorder.state !== "inactive") recorder.stop();
  }

  async function copy(): Promise<void> {
    if (size === 0 || size > MEDIA_BYTES) return;
    copiedAt = performance.now();
    const isSaved = await recovery.checkpoint(film()).catch(() => false);
    if (!isSaved) onUnsaved();
  }

  recorder.ondataavailable = ({ data }) => {
    if (data.size === 0) return;
    slices.push(data);
    size += data.size;
    if (size > MEDIA_BYTES) stop();
    else if (performance.now() - copiedAt >= copyMs) void copy();
  };
  const begun = new Promise((resolve) => {
    recorder.addEventListener("dataavailable", resolve, { once: true });
  });
  const ended = new Promise<File>((resolve) => {
    recorder.onstop = async () => {
      await copy();
      resolve(film());
    };
  });
  recorder.start(sliceMs);

  return {
    recorder,
    stop,
    /** There is something that can be sent. */
    begun,
    /** The whole film, as soon as the device has its last copy. Larger than MEDIA_BYTES, it can't be sent. */
    ended,
  };
}

export type CameraRecording = ReturnType<typeof recordCamera>;
