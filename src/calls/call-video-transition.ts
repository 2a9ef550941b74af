import { unheard } from "../kit/faults";
import { isRecord } from "../kit/records";
import { releaseStream } from "../media/camera";
import { waitForCallIce } from "./call-ice";
import { requestCallMedia } from "./call-media-request";
import type { CallDescription } from "./call-records";

export interface VideoTransitionOptions {
  /** The connection of a call that goes on. */
  pc: RTCPeerConnection;
  /** The own microphone: the camera joins it. */
  stream: MediaStream;
  isCurrent?: () => boolean;
  getVideo?: () => Promise<MediaStream>;
  gather?: (pc: RTCPeerConnection) => Promise<void>;
  timeoutMs?: number;
}

type Phase = "new" | "preparing" | "offered" | "answered" | "committed" | "closed";

const frontCamera = { audio: false, video: { facingMode: "user" } };

/**
 * Every audio call keeps a place for a picture from its first description on. Without it a question that one side has
 * answered and the other given up would leave them with different descriptions, and no later one would fit.
 */
export function keepPicturePlace(pc: RTCPeerConnection): void {
  pc.addTransceiver("video", { direction: "inactive" });
}

/** The camera's way into one call. It opens its own camera and lets it go; the sound is never touched. */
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
  /** A description that nobody has answered is of this transition, and not of a connection that is being found anew. */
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

  async function send(track: MediaStreamTrack): Promise<void> {
    const isFree = (place: RTCRtpTransceiver) => place.receiver.track.kind === "video" && !place.sender.track;
    const place = pc.getTransceivers().find(isFree) ?? pc.addTransceiver("video");
    sender = place.sender;
    place.direction = "sendrecv";
    await sender.replaceTrack(track);
    needCurrent();
  }

  /** Sets an offer and its answer. */
  async function agree(work: () => Promise<void>): Promise<void> {
    isAgreeing = true;
    await work();
    needCurrent();
    isAgreeing = false;
    phase = "answered";
  }

  /** What is open of it ends: the camera, its place, and a description that nobody has answered. */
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
     * The offer comes into force only with its answer. Chromium loses the sound of a call when the side that was called takes
     * back an offer of its own.
     */
    offer: () =>
      begin(async (track) => {
        await send(track);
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
          await send(track);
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

    /** It counts for both: the call has a picture from now on. */
    commit(): void {
      if (phase !== "answered") throw new Error("Собеседник ещё не подтвердил видео");
      needCurrent();
      for (const track of camera?.getTracks() ?? []) stream.addTrack(track);
      phase = "committed";
    },

    /** Only this takes a picture back that counts already. */
    async fallback(): Promise<void> {
      for (const track of camera?.getTracks() ?? []) stream.removeTrack(track);
      if (phase === "committed") phase = "answered";
      await cleanUp();
    },

    rollback: cleanUp,
  };
}

export type CallVideoTransition = ReturnType<typeof createCallVideoTransition>;
