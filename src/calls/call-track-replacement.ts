import { withDeadline } from "../kit/deadline";
import { unheard } from "../kit/faults";
import { isRecord } from "../kit/records";
import { releaseStream } from "../media/camera";
import type { CallJob } from "./call-job";
import { requestCallMedia } from "./call-media-request";

export interface TrackReplacement {
  job: CallJob;
  /** The track that is being sent now. */
  old: MediaStreamTrack;
  sender: RTCRtpSender;
  wanted: MediaStreamConstraints;
  getUserMedia?: (wanted: MediaStreamConstraints) => Promise<MediaStream>;
  timeoutMs: number;
  /** Cancels the attempt. */
  signal?: AbortSignal;
  /** Whether `old` is still the track to replace. */
  isCurrent: () => boolean;
  /** Picks the new track, or fails when the device has opened something else. */
  choose: (capture: MediaStream) => MediaStreamTrack;
  /** Called when the replacement takes too long. The next attempt has to wait for this promise. */
  onLate: (settled: Promise<void>) => void;
  texts: { cancelled: string; silent: string; late: string };
}

const isNamed = (error: unknown, name: string) => isRecord(error) && error.name === name;

/**
 * Changes the microphone or camera during a call. The old track is kept until the new one has proven to work,
 * because some web views silently ignore a change of a track in use.
 */
export async function replaceCallTrack({
  job,
  old,
  sender,
  wanted,
  getUserMedia,
  timeoutMs,
  signal,
  isCurrent,
  choose,
  onLate,
  texts,
}: TrackReplacement): Promise<void> {
  const needCurrent = () => {
    if (signal?.aborted) throw new Error(texts.cancelled);
    if (!isCurrent()) throw new Error("Звонок завершён");
  };
  const putBack = async () => {
    if (isCurrent()) await sender.replaceTrack(old);
  };

  async function capture(): Promise<MediaStream> {
    try {
      return await requestCallMedia(wanted, { signal, getUserMedia, timeoutMs });
    } catch (error) {
      if (signal?.aborted) throw new Error(texts.cancelled);
      throw isNamed(error, "TimeoutError") ? new Error(texts.silent) : error;
    }
  }

  async function sendTrack(track: MediaStreamTrack): Promise<void> {
    const sent = sender.replaceTrack(track);
    try {
      await withDeadline(
        timeoutMs,
        () => sent,
        () => Object.assign(new Error(texts.late), { name: "TimeoutError" }),
      );
    } catch (error) {
      // a running replacement can't be cancelled: when it finishes late, it is undone
      if (isNamed(error, "TimeoutError")) onLate(sent.then(putBack).catch(unheard));
      throw error;
    }
  }

  const stream = await capture();
  let isSent = false;
  try {
    needCurrent();
    const track = choose(stream);
    track.enabled = false;
    await sendTrack(track);
    needCurrent();
    // somebody who was muted stays muted
    track.enabled = old.enabled;
    job.stream?.removeTrack(old);
    job.stream?.addTrack(track);
    isSent = true;
    old.stop();
    for (const other of stream.getTracks()) if (other !== track) other.stop();
  } finally {
    if (!isSent) releaseStream(stream);
  }
}
