/*
 * Prepares the media of a call, builds its peer connection and follows that connection until the
 * call ends. `peer` must run first: it stores the stream and the relay configuration in the job,
 * and `preparePeer` refuses to work without that configuration. `preparePeer` then lets the relay
 * helper create connections through `attachTurnPeer`, one per attempt. The job is the shared
 * state, and `job.pc` names the attempt that counts; events of any other connection are ignored.
 */
import { releaseStream } from "../media/camera";
import type { CallConfig, CallDescription } from "../model/call-records";
import { connectingMs } from "../model/call-times";
import { waitForCallIce } from "./call-ice";
import type { CallContext, CallExtras, CallJob } from "./call-job";
import { requestCallMedia } from "./call-media-request";
import { receiveCallTrack } from "./call-remote-media";
import type { CallScreen } from "./call-screen";
import { keepPicturePlace } from "./call-video-transition";
import { prepareTurnPeer } from "./turn-peer-fallback";

export interface CallPeersOptions extends CallContext, Pick<CallExtras, "lease"> {
  screen: CallScreen;
  allowIceRestart: boolean;
  connectMs?: number;
}

const isSupported = () =>
  window.isSecureContext &&
  typeof navigator.mediaDevices?.getUserMedia === "function" &&
  typeof RTCPeerConnection === "function";

/**
 * Undefined when there is no video track or the camera reports another value or none, as many
 * desktop cameras do.
 */
const cameraOf = (stream: MediaStream): CallJob["facingMode"] => {
  const facing = stream.getVideoTracks()[0]?.getSettings().facingMode;
  return facing === "user" || facing === "environment" ? facing : undefined;
};

/** Opens the connection of a call: microphone and camera on this side, a relay on the way to the other side. */
export function createCallPeers({
  active,
  phase,
  finish,
  notice,
  settings,
  screen,
  lease,
  allowIceRestart,
  connectMs = connectingMs,
}: CallPeersOptions) {
  // Called again after each wait in `peer`, because the call may end while a permission prompt or
  // a request is open.
  const needActive = (job: CallJob) => {
    if (!active(job)) throw new Error("Звонок отменён");
  };

  /**
   * Opens the microphone, and for a video call the camera, but only when the service allows calls. `asked` is a
   * request for the settings that is already on its way.
   */
  async function peer(job: CallJob, asked?: Promise<CallConfig>): Promise<CallJob> {
    if (!isSupported()) throw new Error("Для звонка нужны HTTPS и доступ к микрофону");
    const isVideo = job.mode === "video";
    phase(job, "Проверяем доступность связи…");
    const config = await (asked ?? settings(job.owner));
    needActive(job);
    job.presenceProtocol = config.presenceProtocol === 1;
    job.videoUpgradeProtocol = config.videoUpgradeProtocol;
    // Anything but 2 on both conditions gives 0, and then `followState` treats a failed connection
    // as the end of the call.
    job.iceRestartProtocol = allowIceRestart && config.iceRestartProtocol === 2 ? 2 : 0;

    phase(job, `Подключаем микрофон${isVideo ? " и камеру" : ""}…`);
    // The same signal is handed to the relay attempts in `preparePeer`, so one abort reaches both
    // stages.
    job.mediaAbort = new AbortController();
    const wanted: MediaStreamConstraints = { audio: { echoCancellation: true, noiseSuppression: false } };
    // `ideal` is a wish: a device without such a camera opens another one, where `exact` would
    // fail.
    if (isVideo) wanted.video = { facingMode: { ideal: job.facingMode ?? "user" } };
    const stream = await requestCallMedia(wanted, { signal: job.mediaAbort.signal });
    // The stream isn't in the job yet, so it has to be released here; otherwise the microphone
    // would stay on after a cancelled call.
    if (!active(job)) releaseStream(stream);
    needActive(job);
    job.stream = stream;
    // What the camera reports wins over what was asked for: asked "user" but given "environment",
    // the job keeps "environment".
    if (isVideo) job.facingMode = cameraOf(stream) ?? job.facingMode ?? "user";

    const isLeased = !lease || (await lease.begin(job));
    needActive(job);
    if (!isLeased) throw new Error("Android не подтвердил безопасный вывод звука. Повторите звонок.");
    screen.preview(job);
    job.turnConfiguration = config;
    return job;
  }

  function followState(job: CallJob, pc: RTCPeerConnection): void {
    const state = pc.connectionState;
    // a failed attempt is closed before the next relay is tried: that isn't the end of the call
    if (!active(job) || job.pc !== pc || (job.preparingTurn && state !== "connected")) return;
    // Before the answer is set there is no agreed session to restart, so a failure then is final.
    const mayRecover = job.iceRestartProtocol === 2 && job.answer;
    if (state === "connected") {
      job.disconnectedAt = undefined;
      clearTimeout(job.timer);
      screen.controls(job);
      phase(job, "Разговор · запись не ведётся");
    } else if (state === "disconnected" || (state === "failed" && mayRecover)) {
      // Keeps the first moment of the loss: "disconnected" at 1000 and "failed" at 6000 leave
      // 1000. The call poll measures the outage from it on its default clock, also
      // `performance.now()`.
      job.disconnectedAt ??= performance.now();
      phase(job, "Восстанавливаем звук и видео…");
    } else if (state === "closed" || state === "failed") {
      notice("Звонок завершён");
      void finish();
    }
  }

  function attachTurnPeer(job: CallJob, configuration: RTCConfiguration): RTCPeerConnection {
    const pc = new RTCPeerConnection(configuration);
    job.pc = pc;
    // A new connection has no answer yet, even if an earlier attempt had one.
    job.answer = false;
    const { stream } = job;
    for (const track of stream?.getTracks() ?? []) pc.addTrack(track, stream as MediaStream);
    const isCurrent = () => active(job) && job.pc === pc;
    pc.ontrack = (event) => {
      const onPlaybackBlocked = () => {
        if (!isCurrent()) return;
        job.playbackBlocked = true;
        screen.playback(job);
      };
      receiveCallTrack({ event, job, element: screen.remoteElement(), isCurrent, onPlaybackBlocked });
    };
    pc.onconnectionstatechange = () => followState(job, pc);
    // Each attempt gets the full `connectMs`; a timer left from the one before would end the call
    // too early.
    clearTimeout(job.timer);
    job.timer = setTimeout(() => {
      if (!active(job)) return;
      notice("Не удалось соединиться");
      void finish();
    }, connectMs);
    return pc;
  }

  /** Makes the connection with a complete description: an answer to `remoteOffer`, or an offer. */
  async function preparePeer(job: CallJob, remoteOffer?: CallDescription): Promise<RTCPeerConnection> {
    const { turnConfiguration, mediaAbort } = job;
    if (!turnConfiguration) throw new Error("Звонок отменён");
    job.preparingTurn = true;
    try {
      const { pc, plan } = await prepareTurnPeer({
        configuration: turnConfiguration,
        signal: mediaAbort?.signal,
        isCurrent: () => active(job),
        createPeer: (configuration) => attachTurnPeer(job, configuration),
        onRetire(retired) {
          // A newer connection may already have taken the place, and its timer must go on running.
          if (job.pc !== retired) return;
          job.pc = undefined;
          clearTimeout(job.timer);
        },
        async prepare(pc) {
          // The offer of the other side has to be set before `createAnswer`, which replies to it.
          if (remoteOffer) await pc.setRemoteDescription(remoteOffer);
          else if (job.mode === "audio") keepPicturePlace(pc);
          await pc.setLocalDescription(await (remoteOffer ? pc.createAnswer() : pc.createOffer()));
        },
        gather: (pc, { signal }) =>
          waitForCallIce(pc, { timeoutMs: 5000, signal, isCurrent: () => active(job) && job.pc === pc }),
      });
      job.turnRoutes = plan;
      return pc;
    } finally {
      // Also reset after a failure, or `followState` would go on ignoring lost connections.
      job.preparingTurn = false;
    }
  }

  return { peer, attachTurnPeer, preparePeer };
}

export type CallPeers = ReturnType<typeof createCallPeers>;
