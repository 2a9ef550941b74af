import { orElse } from "../kit/faults";
import type { CaptureRecoveryHandle } from "./capture-recovery";
import { MEDIA_BYTES } from "./media-policy";

const sliceMs = 1000;
const copyMs = 5000;
/**
 * The first chunk may be only part of the header, even a single byte, when the browser is busy. Nothing shorter than
 * this can be played.
 */
const headerBytes = 300;

export interface MediaRecordingOptions extends MediaRecorderOptions {
  /** The name for the recorded file. */
  name: string;
  /** Stores what has been recorded so far, every few seconds and at the end. */
  recovery: Pick<CaptureRecoveryHandle, "checkpoint"> | null;
  onUnsaved: () => void;
}

/** Records until `stop` is called, the device is lost, or the recording has reached the size limit of a message. */
export function recordMedia(stream: MediaStream, { name, recovery, onUnsaved, ...options }: MediaRecordingOptions) {
  const recorder = new MediaRecorder(stream, options);
  const slices: Blob[] = [];
  let size = 0;
  let copiedAt = Number.NEGATIVE_INFINITY;
  let isWanted = true;

  const file = () => new File(slices, name, { type: recorder.mimeType.split(";", 1)[0] });

  function stop(): void {
    if (recorder.state !== "inactive") recorder.stop();
  }

  async function copy(): Promise<void> {
    if (!recovery || !isWanted || size <= headerBytes || size > MEDIA_BYTES) return;
    copiedAt = performance.now();
    const isSaved = await recovery.checkpoint(file()).catch(orElse(false));
    if (!isSaved) onUnsaved();
  }

  let begin = () => {};
  const begun = new Promise<void>((resolve) => {
    begin = resolve;
  });
  recorder.ondataavailable = ({ data }) => {
    if (data.size === 0) return;
    slices.push(data);
    size += data.size;
    if (size > headerBytes) begin();
    if (size > MEDIA_BYTES) stop();
    else if (performance.now() - copiedAt >= copyMs) void copy();
  };
  let recordedMs = 0;
  let runsSince: number | null = null;
  const goOn = () => {
    runsSince = performance.now();
  };
  const pause = () => {
    if (runsSince !== null) recordedMs += performance.now() - runsSince;
    runsSince = null;
  };
  recorder.onstart = goOn;
  recorder.onresume = goOn;
  recorder.onpause = pause;
  const ended = new Promise<{ file: File; seconds: number; saved: Promise<void> }>((resolve) => {
    recorder.onstop = () => {
      begin();
      pause();
      resolve({ file: file(), seconds: recordedMs / 1000, saved: copy() });
    };
  });
  recorder.start(sliceMs);

  return {
    recorder,
    stop,
    /** Discards the recording, and makes no further copy. */
    drop(): void {
      isWanted = false;
      stop();
    },
    /** Settles when there is something to send, or when the recording has ended without that. */
    begun,
    /**
     * Settles with the whole recording, which can't be sent when it is larger than MEDIA_BYTES. `seconds` is its length
     * by the clock, without pauses; `saved` settles after its last copy.
     */
    ended,
  };
}

export type MediaRecording = ReturnType<typeof recordMedia>;
