import { unheard } from "../kit/faults";
import { isRecord } from "../kit/records";
import { releaseStream } from "../media/camera";
import type { CallDescription } from "../model/call-records";
import { waitForCallIce } from "./call-ice";
import { requestCallMedia } from "./call-media-request";

export interface VideoTransitionOptions {
  /** The connection of the running call. */
  pc: RTCPeerConnection;
  /** The user's microphone; the camera track is added to it. */
  stream: MediaStream;
  isCurrent?: () => boolean;
  getVideo?: () => Promise<MediaStream>;
  gather?: (pc: RTCPeerConnection) => Promise<void>;
  timeoutMs?: number;
}

type Phase = "new" | "preparing" | "offered" | "answered" | "committed" | "closed";

const frontCamera = { audio: false, video: { facingMode: "user" } };

/**
 * Every audio call reserves a place for video in its first description. If one side answers an invitation and the
 * other has given it up, both still have matching descriptions, and a later invitation works.
 */
export function keepPicturePlace(pc: RTCPeerConnection): void {
  pc.addTransceiver("video", { direction: "inactive" });
}

/**
 * Adds a camera to one call and removes it again. It opens and releases the camera itself, and never touches the
 * sound.
 */
export function createCallVideoTransition({
  pc,
  stream,
  isCurrent = () => true,
  getVideo,
  gather = waitForCallIce,
  timeoutMs = 20_000,
}: VideoTransitionOptions) {
  const life = new AbortController();
  let phase: Phase = "new";
  let camera: MediaStream | undefined;
  let sender: RTCRtpSender | undefined;
  let question: CallDescription | undefined;
  /** True while an unanswered description belongs to this switch to video, and not to a repair of the connection. */
  let isAgreeing = false;

  function needCurrent(): void {
    if (life.signal.aborted || !isCurrent() || pc.signalingState === "closed") throw new Error("Запрос видео отменён");
  }

  async function openCamera(): Promise<MediaStreamTrack> {
    try {
      camera = await requestCallMedia(frontCamera, { signal: life.signal, getUserMedia: getVideo, timeoutMs });
    } catch (error) {
      const isLate = isRecord(error) && error.name === "TimeoutError";
      throw isLate ? new Error("Камера не ответила. Аудиозвонок продолжается.") : error;
    }
    needCurrent();
    const [track, ...others] = camera.getTracks();
    if (track?.kind !== "video" || others.length > 0 || track.readyState !== "live")
      throw new Error("Камера не предоставила видеопоток");
    return track;
  }

  async function sendCamera(track: MediaStreamTrack): Promise<void> {
    const isFree = (place: RTCRtpTransceiver) => place.receiver.track.kind === "video" && !place.sender.track;
    const place = pc.getTransceivers().find(isFree) ?? pc.addTransceiver("video");
    sender = place.sender;
    place.direction = "sendrecv";
    await sender.replaceTrack(track);
    needCurrent();
  }

  /** Applies an offer together with its answer. */
  async function agree(work: () => Promise<void>): Promise<void> {
    isAgreeing = true;
    await work();
    needCurrent();
    isAgreeing = false;
    phase = "answered";
  }

  /** Undoes an unfinished switch to video: the camera, its place in the connection and an unanswered description. */
  async function cleanUp(): Promise<void> {
    if (phase === "committed") return;
    phase = "closed";
    life.abort();
    releaseStream(camera);
    if (pc.signalingState === "closed") return;
    if (sender) pc.removeTrack(sender);
    if (!isAgreeing) return;
    const isOffering = pc.signalingState === "have-local-offer";
    if (isOffering) await pc.setLocalDescription({ type: "rollback" }).catch(unheard);
    else if (pc.signalingState === "have-remote-offer")
      await pc.setRemoteDescription({ type: "rollback" }).catch(unheard);
  }

  async function attempt<Result>(work: () => Promise<Result>): Promise<Result> {
    try {
      needCurrent();
      return await work();
    } catch (error) {
      await cleanUp();
      throw error;
    }
  }

  async function begin(work: (track: MediaStreamTrack) => Promise<CallDescription>): Promise<CallDescription> {
    if (phase !== "new") throw new Error("Запрос видео уже начат");
    phase = "preparing";
    return attempt(async () => {
      if (pc.signalingState !== "stable") throw new Error("Предыдущее переключение ещё не завершено");
      return work(await openCamera());
    });
  }

  return {
    get phase(): Phase {
      return phase;
    },

    /**
     * The offer is applied only together with its answer: Chromium loses the sound of a call when the callee takes
     * an applied offer back.
     */
    offer: () =>
      begin(async (track) => {
        await sendCamera(track);
        await gather(pc);
        needCurrent();
        const { sdp = "" } = await pc.createOffer();
        needCurrent();
        question = { type: "offer", sdp };
        phase = "offered";
        return question;
      }),

    answer: (offer: CallDescription) =>
      begin(async (track) => {
        await agree(async () => {
          await pc.setRemoteDescription(offer);
          await sendCamera(track);
          await pc.setLocalDescription();
        });
        await gather(pc);
        needCurrent();
        return { type: "answer", sdp: pc.localDescription?.sdp ?? "" };
      }),

    async applyAnswer(answer: CallDescription): Promise<void> {
      if (phase !== "offered") throw new Error("Запрос видео не ожидает ответа");
      await attempt(() =>
        agree(async () => {
          await pc.setLocalDescription(question);
          await pc.setRemoteDescription(answer);
        }),
      );
    },

    /** The service has made it a video call. */
    commit(): void {
      if (phase !== "answered") throw new Error("Собеседник ещё не подтвердил видео");
      needCurrent();
      for (const track of camera?.getTracks() ?? []) stream.addTrack(track);
      phase = "committed";
    },

    /** Returns to audio after `commit`. */
    async fallback(): Promise<void> {
      for (const track of camera?.getTracks() ?? []) stream.removeTrack(track);
      if (phase === "committed") phase = "answered";
      await cleanUp();
    },

    rollback: cleanUp,
  };
}

export type CallVideoTransition = ReturnType<typeof createCallVideoTransition>;
