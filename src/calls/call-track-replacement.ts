import { withDeadline } from "../kit/deadline";
import { unheard } from "../kit/faults";
import { isRecord } from "../kit/records";
import { releaseStream } from "../media/camera";
import type { CallJob } from "./call-job";
import { requestCallMedia } from "./call-media-request";

export interface TrackReplacement {
  job: CallJob;
  /** What is sent now. */
  old: MediaStreamTrack;
  sender: RTCRtpSender;
  wanted: MediaStreamConstraints;
  getUserMedia?: (wanted: MediaStreamConstraints) => Promise<MediaStream>;
  timeoutMs: number;
  /** Gives the attempt up. */
  signal?: AbortSignal;
  /** The old track is still the one to replace. */
  isCurrent: () => boolean;
  /** Finds the new track, or fails: the device has given something else. */
  choose: (capture: MediaStream) => MediaStreamTrack;
  /** Another attempt has to wait until this has settled. */
  onLate: (settled: Promise<void>) => void;
  texts: { cancelled: string; silent: string; late: string };
}

const isNamed = (error: unknown, name: string) => isRecord(error) && error.name === name;

/**
 * Sends another microphone or camera while the call goes on. The old one stays until the new one has proven itself: some
 * web views ignore a change of a track that is in use, without a word.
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

  async function send(track: MediaStreamTrack): Promise<void> {
    const sent = sender.replaceTrack(track);
    try {
      await withDeadline(
        timeoutMs,
        () => sent,
        () => Object.assign(new Error(texts.late), { name: "TimeoutError" }),
      );
    } catch (error) {
      // nobody can call it back: what comes of it later is undone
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
    await send(track);
    needCurrent();
    // who was muted stays muted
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
