import { orElse } from "../kit/faults";
import type { CaptureRecoveryHandle } from "./capture-recovery";
import { MEDIA_BYTES } from "./media-policy";

const sliceMs = 1000;
const copyMs = 5000;
/** A busy browser first hands over a piece of the header, a single byte even: nothing that plays. */
const headerBytes = 300;

export interface MediaRecordingOptions extends MediaRecorderOptions {
  /** Of the recorded file. */
  name: string;
  /** Takes what has been recorded so far, every few seconds and at the end. */
  recovery: Pick<CaptureRecoveryHandle, "checkpoint"> | null;
  onUnsaved: () => void;
}

/** Records until somebody stops it, the device lets go of it, or no message could carry more. */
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
  const ended = new Promise<{ file: File; saved: Promise<void> }>((resolve) => {
    recorder.onstop = () => {
      begin();
      resolve({ file: file(), saved: copy() });
    };
  });
  recorder.start(sliceMs);

  return {
    recorder,
    stop,
    /** Nobody wants it: not even a copy is made any more. */
    drop(): void {
      isWanted = false;
      stop();
    },
    /** There is something that can be sent, or nothing more will come. */
    begun,
    /** The whole recording; larger than MEDIA_BYTES, it can't be sent. `saved`: its last copy has been made. */
    ended,
  };
}

export type MediaRecording = ReturnType<typeof recordMedia>;
