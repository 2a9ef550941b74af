import { reportFault } from "../kit/faults";
import type { CallJob } from "./call-job";
import { playCallMedia } from "./call-playback";

export interface CallTrackOptions {
  event: Pick<RTCTrackEvent, "track" | "streams">;
  job: CallJob;
  element: HTMLVideoElement | null;
  isCurrent: () => boolean;
  onPlaybackBlocked: () => void;
  createStream?: () => MediaStream;
  playbackOptions?: { timeoutMs?: number };
}

/**
 * Plays what the other side sends. The whole call uses one stream with one track of each kind, so a picture that
 * joins later never replaces the voice. Answers whether the track was taken.
 */
export function receiveCallTrack({
  event: { track, streams },
  job,
  element,
  isCurrent,
  onPlaybackBlocked,
  createStream = () => new MediaStream(),
  playbackOptions,
}: CallTrackOptions): boolean {
  if (!isCurrent() || !element || track.readyState === "ended") return false;
  const stream = job.remoteStream ?? streams[0] ?? createStream();
  // old tracks are only removed from this stream: they still belong to the connection
  for (const old of stream.getTracks())
    if (old.id !== track.id && (old.kind === track.kind || old.readyState === "ended")) stream.removeTrack(old);
  if (!stream.getTrackById(track.id)) stream.addTrack(track);
  job.remoteStream = stream;
  if (element.srcObject !== stream) element.srcObject = stream;
  element.hidden = job.mode !== "video" || stream.getVideoTracks().length === 0;

  const revision = (job.remotePlaybackRevision ?? 0) + 1;
  job.remotePlaybackRevision = revision;
  const isPlayed = () => isCurrent() && job.remotePlaybackRevision === revision && element.srcObject === stream;
  setTimeout(async () => {
    if (!isPlayed()) return;
    try {
      await playCallMedia(element, playbackOptions);
    } catch (error) {
      reportFault(error);
      if (isPlayed()) onPlaybackBlocked();
    }
  });
  return true;
}
