/*
 * Replaces the live camera track of a video call with one from the camera facing the other way.
 * One flag covers a running switch, the other the time from a missed deadline until the late
 * operation has finished; both make the connection count as busy. Closing aborts for good, and no
 * new switch starts after it.
 */
import type { CallJob } from "./call-job";
import { replaceCallTrack } from "./call-track-replacement";

export interface CameraSwitchOptions {
  job: CallJob;
  isCurrent: () => boolean;
  getMedia?: (wanted: MediaStreamConstraints) => Promise<MediaStream>;
  timeoutMs?: number;
}

const texts = {
  cancelled: "Переключение камеры отменено",
  silent: "Камера не ответила. Повторите переключение",
  late: "Устройство не завершило смену камеры. Прежняя камера сохранена; дождитесь завершения операции.",
};

const isLive = (track: MediaStreamTrack) => track.readyState === "live";

function chooseCamera(capture: MediaStream): MediaStreamTrack {
  // Exactly one live video track is accepted; an empty capture, a second track or an audio track
  // is refused.
  const [track, ...others] = capture.getTracks();
  if (!track || others.length > 0 || track.kind !== "video" || !isLive(track))
    throw new Error("Телефон не предоставил работающую другую камеру");
  return track;
}

/** Switches one call between the front and the rear camera. */
export function createCallCameraSwitch({ job, isCurrent, getMedia, timeoutMs = 15_000 }: CameraSwitchOptions) {
  const life = new AbortController();
  let isSwitching = false;
  let isSettling = false;
  const isOpen = () => !life.signal.aborted && isCurrent() && job.mode === "video";

  async function turn(): Promise<void> {
    const old = job.stream?.getVideoTracks().find(isLive);
    const sender = job.pc?.getSenders().find(({ track }) => track && track === old);
    if (!old || !sender) throw new Error("Сначала включите видео");
    // What the track reports goes before what the call remembers. If neither knows, "user" is
    // assumed and the target becomes "environment".
    const facing = old.getSettings().facingMode ?? job.facingMode ?? "user";
    const target = facing === "environment" ? "user" : "environment";
    await replaceCallTrack({
      job,
      old,
      sender,
      wanted: { audio: false, video: { facingMode: { exact: target } } },
      getUserMedia: getMedia,
      timeoutMs,
      signal: life.signal,
      // If the old track ends during the switch, there is no picture left to replace, so the
      // attempt no longer counts as current.
      isCurrent: () => isOpen() && isLive(old),
      choose: chooseCamera,
      async onLate(settled) {
        isSettling = true;
        await settled;
        isSettling = false;
      },
      texts,
    });
    // Reached only after a successful replacement; a failure leaves the old mode, and with it the
    // button's label, unchanged.
    job.facingMode = target;
  }

  return {
    /** While this is true, nothing else may change the connection. */
    get pending(): boolean {
      return isSwitching || isSettling;
    },

    /** Answers whether the other camera is in use now. */
    async switch(): Promise<boolean> {
      // A late operation is reported as an error, so the user learns why nothing happens; a second
      // press during a normal switch just gets false.
      if (isSettling) throw new Error("Предыдущее переключение камеры ещё завершается. Повторите позже");
      if (isSwitching || !isOpen() || job.pc?.connectionState === "closed") return false;
      isSwitching = true;
      try {
        await turn();
        return true;
      } finally {
        isSwitching = false;
      }
    },

    close: () => life.abort(),
  };
}
