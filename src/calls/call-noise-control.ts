/*
 * Switches noise suppression by replacing the microphone track of a running call with one captured
 * under the new setting. `microphoneOf` picks the track and decides whether the device can be
 * controlled at all; `set` refuses a second change of the same track while `changeMicrophone` is
 * at work. The replacement itself is left to `replaceCallTrack`, which gets the checks from here.
 */
import type { CallJob } from "./call-job";
import { replaceCallTrack } from "./call-track-replacement";

export interface NoiseControlOptions {
  current: (job: CallJob) => boolean;
  getUserMedia?: (wanted: MediaStreamConstraints) => Promise<MediaStream>;
  timeoutMs?: number;
}

const texts = {
  cancelled: "Звонок завершён",
  silent: "Микрофон не подтвердил новую настройку",
  late: "Устройство не завершило настройку микрофона. Дождитесь окончания операции.",
};

/** Settings that must stay as they are while noise suppression changes. */
const kept = ["echoCancellation", "autoGainControl"] as const;

/** Switches noise suppression of the microphone, on devices that report whether it is on. */
export function createCallNoiseControl({ current, getUserMedia, timeoutMs = 5000 }: NoiseControlOptions) {
  // Tracks whose change is still running. Held weakly, so a track that is dropped doesn't stay in
  // memory.
  const changing = new WeakSet<MediaStreamTrack>();

  // Null if the call is no longer current, no audio track is live, or the device doesn't report
  // the setting as true or false.
  function microphoneOf(job: CallJob): MediaStreamTrack | null {
    const track = current(job) && job.stream?.getAudioTracks().find(({ readyState }) => readyState === "live");
    return track && typeof track.getSettings().noiseSuppression === "boolean" ? track : null;
  }

  async function changeMicrophone(job: CallJob, old: MediaStreamTrack, isOn: boolean): Promise<void> {
    const sender = job.pc?.getSenders().find(({ track }) => track === old);
    if (!sender) throw new Error("Звонок не готов к изменению микрофона");
    const before = old.getSettings();
    // Only what the device reports can be demanded. If echo cancellation is true and gain control
    // is missing, just `echoCancellation: { exact: true }` is added.
    const settings = kept.filter((name) => typeof before[name] === "boolean");
    const exact = Object.fromEntries(settings.map((name) => [name, { exact: before[name] }]));
    let settling: Promise<void> | undefined;
    changing.add(old);
    try {
      await replaceCallTrack({
        job,
        old,
        sender,
        wanted: { audio: { ...old.getConstraints(), ...exact, noiseSuppression: { exact: isOn } }, video: false },
        getUserMedia,
        timeoutMs,
        // Stops counting as current when the call ends or another track becomes its microphone.
        isCurrent: () => microphoneOf(job) === old,
        choose(capture) {
          const [track] = capture.getAudioTracks();
          const now = track?.getSettings();
          // The new track must itself report the wanted value and the kept settings unchanged;
          // otherwise it is refused.
          if (!track || now?.noiseSuppression !== isOn || settings.some((name) => now[name] !== before[name]))
            throw new Error("Микрофон не подтвердил изменение шумоподавления с сохранением защиты от эха");
          return track;
        },
        onLate(settled) {
          settling = settled;
        },
        texts,
      });
    } finally {
      const release = () => changing.delete(old);
      // After a timeout the device may still be busy, so the track stays locked until that late
      // work has settled.
      if (settling) void settling.then(release);
      else release();
    }
  }

  return {
    /** Null when the device doesn't report it. */
    read: (job: CallJob): boolean | null => microphoneOf(job)?.getSettings().noiseSuppression ?? null,

    /** Answers whether noise suppression is on now. */
    async set(job: CallJob, isOn: boolean): Promise<boolean> {
      const old = microphoneOf(job);
      if (!old) throw new Error("Устройство не подтверждает управление шумоподавлением");
      if (changing.has(old)) throw new Error("Дождитесь завершения настройки микрофона");
      // Nothing is captured when the microphone already reports the wanted value.
      if (old.getSettings().noiseSuppression !== isOn) await changeMicrophone(job, old, isOn);
      return isOn;
    },
  };
}
