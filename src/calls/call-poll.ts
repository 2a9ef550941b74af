import { reportFault, unheard } from "../kit/faults";
import { messageOf, statusOf } from "../kit/records";
import type { CallConfig, CallRecord } from "../model/call-records";
import { outageMs } from "../model/call-times";
import { isPageOffline } from "../offline/connectivity";
import type { CallCore } from "./call-core";
import { type CallJob, isOnlyRinging } from "./call-job";
import { isCallRecoveryBusy } from "./call-recovery-media-gate";
import { resumeCallRinging } from "./call-ring-recovery";
import type { IncomingCall } from "./incoming-call";
import { callsOf } from "./incoming-call-check";

export interface CallPollOptions {
  core: CallCore;
  calls: IncomingCall;
  /** The last call settings that were read; `readAt` is a time of `now`. */
  getSettings: () => { config: CallConfig; owner: string; readAt: number } | null;
  /** A clock in ms that never jumps back: otherwise the page would miss calls until it has caught up. */
  now?: () => number;
}

const tickMs = 250;
const unansweredMs = 500;
const restMs = 2000;
const disabledMs = 30_000;
const refusals = [401, 403, 404, 409];

const mediaLost = "Звук и видео не восстановились. Повторите звонок.";
const talking = "Разговор · запись не ведётся";

/** Ends a pass early: the call is over, or the page or the account has changed. */
class PassOver extends Error {}

/**
 * Asks the service for calls again and again, and moves the call of this page to the state of the other side. One
 * pass runs at a time. A pass ends quietly when the page, the account or the call has changed meanwhile.
 */
export function createCallPoll({ core, calls, getSettings, now = () => performance.now() }: CallPollOptions) {
  const { api, getOwner, getJob, active, phase, finish, notice, ring } = core;
  let timer: ReturnType<typeof setInterval> | undefined;
  let isPageActive = true;
  let generation = 0;
  let lastAt = Number.NEGATIVE_INFINITY;
  let isPolling = false;

  async function end(text: string, send: boolean): Promise<never> {
    notice(text);
    await finish(send);
    throw new PassOver();
  }

  async function applyAnswer(job: CallJob, pc: RTCPeerConnection, answer: RTCSessionDescriptionInit): Promise<void> {
    ring.stop();
    job.applyingAnswer = true;
    try {
      if (!active(job)) return;
      await pc.setRemoteDescription(answer);
      job.answer = true;
    } catch (error) {
      reportFault(error);
      if (!active(job)) return;
      notice("Не удалось установить звук и видео. Повторите звонок.");
      await finish();
    } finally {
      job.applyingAnswer = false;
    }
  }

  function endOutage(job: CallJob): void {
    if (!job.signalFailure) return;
    job.resumeRingback = true;
    job.signalFailure = undefined;
    phase(job, job.pc?.connectionState === "connected" ? talking : "Соединяем…");
  }

  function resumeRing(job: CallJob, record: CallRecord | undefined): void {
    if (!job.resumeRingback) return;
    job.resumeRingback = !resumeCallRinging(job, record, {
      outgoing: ring.startRingback,
      incoming() {
        ring.start(job);
        phase(job, "Входящий звонок");
      },
    });
  }

  /** The service has ended the call, for whatever reason. */
  async function endWithRecord(job: CallJob, status: CallRecord["status"] | undefined): Promise<never> {
    const isRejected = status === "rejected";
    notice(isRejected ? "Звонок отклонён" : "Звонок завершён");
    await finish(false);
    if (isRejected && job.outgoing && !getJob() && getOwner() === job.owner) ring.busy();
    throw new PassOver();
  }

  async function repair(job: CallJob, needCurrent: () => void): Promise<void> {
    const recovery = core.recoveryFor?.(job);
    if (!recovery) return;
    const state = await recovery.tick();
    if (!active(job)) throw new PassOver();
    needCurrent();
    // one failure may only mean that the other side has hung up: then the next pass finds the call gone
    const isLost = state.status === "failed" && job.recoveryState?.status === "failed";
    job.recoveryNegotiated = state.negotiated;
    job.recoveryState = state;
    if (isLost) await end(mediaLost, true);
    if (state.status === "waiting-media" && job.disconnectedAt) {
      // repairing the sound comes first: an invitation to video can stay open as long as the whole repair may take
      void job.videoUpgrade?.cancel();
      job.videoPromptCancel?.();
    }
    if (job.disconnectedAt)
      phase(job, state.negotiated ? "Восстанавливаем звук и видео…" : "Проверяем поддержку восстановления…");
  }

  function followVideo(job: CallJob, record: CallRecord): void {
    if (job.videoUpgradeProtocol !== 1 || isCallRecoveryBusy(job) || !core.videoController) return;
    const canShow = core.videoSupported?.(job) ?? true;
    const { videoUpgrade: asked } = record;
    if (!canShow && asked?.status === "pending" && asked.from !== job.owner) {
      void api("calls", { action: "video_reject", id: job.id, upgrade: asked.id }, job.owner).catch(unheard);
      return;
    }
    if (!canShow && !job.videoUpgrade) return;
    const controller = core.videoController(job);
    const showPending = () => {
      const button = core.screen.dialog.querySelector<HTMLButtonElement>("[data-upgrade-video]");
      if (button && active(job)) button.disabled = controller.pending;
    };
    controller
      .update(record)
      .catch((error: unknown) => {
        if (active(job)) notice(messageOf(error, "Не удалось переключить видео"));
      })
      .finally(showPending);
    showPending();
  }

  async function followRecord(job: CallJob, items: CallRecord[], needCurrent: () => void): Promise<void> {
    const record = items.find(({ id }) => id === job.id);
    resumeRing(job, record);
    if (record?.status !== "ringing" && record?.status !== "active") return endWithRecord(job, record?.status);
    const { pc } = job;
    const isActive = record.status === "active";
    if (isActive && !job.outgoing && !pc && !job.accepting) await end("На звонок ответили на другом устройстве", false);
    if (job.outgoing && record.answer && pc && !job.answer && !job.applyingAnswer)
      void applyAnswer(job, pc, record.answer);
    if (!isActive || !pc || !job.answer || !active(job)) return;
    await repair(job, needCurrent);
    if (active(job)) followVideo(job, record);
  }

  /**
   * The id of the call whose connection this page holds. The service takes it as a sign that the user is still
   * there.
   */
  function liveCall({ id, pc, iceRestartProtocol, answer }: CallJob): string | undefined {
    const state = pc?.connectionState;
    const isAlive = state === "failed" ? iceRestartProtocol === 2 && answer : pc && state !== "closed";
    return isAlive ? id : undefined;
  }

  /** Handles a press on the phone's own notification. Answers whether this pass has nothing else to do. */
  async function takeNativeAction(isFresh: () => boolean): Promise<boolean> {
    const job = getJob();
    const isFree = !job || (!job.pc && !job.accepting && !job.replying);
    if (!core.nativeActions || document.hidden || !isFree) return false;
    const taken = await core.nativeActions.read({ isCurrent: isFresh });
    if (!isFresh()) throw new PassOver();
    if (!taken) return false;
    const { action, call } = taken;
    if (action === "answer" && !getJob()) calls.incoming(call);
    const meant = getJob();
    if (meant?.id !== call.id) return true;
    if (action === "reject") await finish(false);
    else if (!meant.pc && !meant.accepting) await calls.accept(meant);
    return true;
  }

  async function pass(job: CallJob | null, owner: string, isFresh: () => boolean): Promise<void> {
    const needCurrent = () => {
      if (!isFresh()) throw new PassOver();
    };
    if (job && job.owner !== owner) return finish(false);
    const limitMs = job?.recoveryNegotiated ? 2 * outageMs : outageMs;
    if (job?.disconnectedAt && now() - job.disconnectedAt >= limitMs) await end(mediaLost, true);
    if (await takeNativeAction(isFresh)) return;

    const known = getSettings();
    const isStale = known?.owner !== owner || (!known.config.enabled && now() - known.readAt >= disabledMs);
    if (isStale) await core.settings(owner);
    needCurrent();
    if (!getSettings()?.config.enabled) return;

    if (job) void core.announcePresence?.(job);
    const items = callsOf(await core.readSignal(owner, job ? liveCall(job) : undefined));
    needCurrent();
    if (getJob() !== job) return;
    if (job) endOutage(job);
    if (job?.id) return followRecord(job, items, needCurrent);
    const isNew = ({ id, callee, status }: CallRecord) =>
      callee === owner && status === "ringing" && !core.ends.isOver(id);
    const call = items.find(isNew);
    if (!job && call) calls.incoming(call);
  }

  async function fail(job: CallJob, error: unknown): Promise<void> {
    const isRefused = refusals.includes(statusOf(error));
    if (!isRefused) {
      if (!job.signalFailure) {
        ring.stop();
        job.signalFailure = { since: now() };
        phase(job, "Восстанавливаем связь…");
      }
      if (now() - job.signalFailure.since < outageMs) return;
    }
    notice("Связь со звонком потеряна");
    // what the user hasn't decided is left to his other devices, and to this one when the line is back
    await finish(!isOnlyRinging(job));
  }

  async function poll(): Promise<void> {
    const own = generation;
    const owner = getOwner();
    const job = getJob();
    if (!isPageActive || !owner || isPolling || (!job && (document.hidden || isPageOffline()))) return;
    const earlyMs = lastAt + (job?.outgoing && !job.answer ? unansweredMs : restMs) - now();
    if (earlyMs > 0) {
      // somebody has just answered and hears nothing yet: don't wait for the next regular pass
      if (earlyMs < tickMs) setTimeout(poll, earlyMs);
      return;
    }
    lastAt = now();
    isPolling = true;
    const isHere = () => isPageActive && own === generation;
    try {
      await pass(job, owner, () => isHere() && getOwner() === owner);
    } catch (error) {
      if (!(error instanceof PassOver) && job && isHere() && getJob() === job) await fail(job, error);
    } finally {
      isPolling = false;
      if (isPageActive && own !== generation) queueMicrotask(poll);
    }
  }

  return {
    poll,

    start(): void {
      isPageActive = true;
      generation += 1;
      timer ??= setInterval(poll, tickMs);
      void poll();
    },
    stop(): void {
      isPageActive = false;
      generation += 1;
      clearInterval(timer);
      timer = undefined;
    },
  };
}
