import { reportFault, unheard } from "../kit/faults";
import { messageOf, statusOf } from "../kit/records";
import { serverNow } from "../kit/server-time";
import type { CallDescription, CallRecord, CallVideoUpgrade } from "../model/call-records";
import { videoQuestionMs } from "../model/call-times";
import type { CallJob, CallVideoPhase } from "./call-job";
import { type CallVideoTransition, createCallVideoTransition } from "./call-video-transition";

export interface VideoControllerOptions {
  job: CallJob;
  isCurrent: () => boolean;
  /** Sends a request to the service; answers with the new record of the call. */
  send: (body: Record<string, unknown>) => Promise<CallRecord>;
  /** Asks the user whether the camera may be opened. */
  prompt: (question: { isCurrent: () => boolean; expires: number }) => Promise<boolean>;
  onStatus: (text: string) => void;
  onCommitted: () => void;
  onFallback: () => void;
  /** Prepares the phone for video; fails when the phone refuses. */
  nativeVideoPhase?: (upgrade: string, phase: CallVideoPhase) => Promise<void>;
  makeId?: () => string;
  clock?: () => number;
  createTransition?: typeof createCallVideoTransition;
}

/** One invitation to video, from either side. */
interface Operation {
  readonly id: string;
  readonly kind: "local" | "remote";
  expires: number;
  /** Missing until the user here has agreed. */
  media?: CallVideoTransition;
  /** This side's offer or answer, and whether the service has it. */
  own?: CallDescription;
  isKnown?: boolean;
  /** This side has applied both descriptions. */
  applied?: boolean;
  /** The service has made it a video call. From now on only a return to audio can undo that. */
  serverCommitted?: boolean;
  nativeAttempted?: boolean;
  nativeReady?: boolean;
  nativeFailures: number;
  fallbackRequested?: boolean;
}

/** The phone refuses to switch to video. */
class NativeRefusal extends Error {}
/** The call or the invitation has changed while a step was waiting. */
class Outdated extends Error {}

const mostNativeFailures = 3;
const refused: CallVideoUpgrade["status"][] = ["rejected", "cancelled", "aborted", "expired"];

/**
 * Adds video to an audio call when both people agree. Every step can be undone until the service has made it a video
 * call; after that, a side that can't show video returns the call to audio. Each new record of the call moves this
 * on, so a lost reply only costs one round.
 */
export function createCallVideoController({
  job,
  isCurrent,
  send,
  prompt,
  onStatus,
  onCommitted,
  onFallback,
  nativeVideoPhase = async () => undefined,
  makeId = () => crypto.randomUUID(),
  clock = serverNow,
  createTransition = createCallVideoTransition,
}: VideoControllerOptions) {
  let current: Operation | null = null;
  /** The invitation that made this a video call. */
  let completed: Operation | null = null;
  let isBusy = false;
  let isClosed = false;
  const handled = new Set<string>();

  const isOpen = () => !isClosed && isCurrent();
  const isValid = (operation: Operation) => isOpen() && current === operation;

  async function awaitStep<Result>(operation: Operation, work: Promise<Result>): Promise<Result> {
    const result = await work;
    if (!isValid(operation)) throw new Outdated();
    return result;
  }

  /**
   * When the invitation lapses. The service has just called it open, so a time in the past only means that this
   * device's clock is wrong.
   */
  function deadlineOf(expires: number): number {
    const left = expires - clock();
    return clock() + (left > 0 && left < videoQuestionMs ? left : videoQuestionMs);
  }

  function beginOperation(id: string, kind: Operation["kind"], expires: number): Operation {
    handled.add(id);
    current = { id, kind, expires, nativeFailures: 0 };
    return current;
  }

  function openMedia(): CallVideoTransition {
    const { pc, stream } = job;
    if (!pc || !stream) throw new Outdated();
    return createTransition({ pc, stream, isCurrent: isOpen });
  }

  const post = ({ id }: Operation, action: string, more = {}) => send({ action, id: job.id, upgrade: id, ...more });

  /** Sends this side's description. If nobody knows whether it has arrived, the same one is sent again. */
  async function publish(operation: Operation): Promise<CallRecord> {
    const { kind, own } = operation;
    const isAsking = kind === "local";
    const said = post(
      operation,
      isAsking ? "video_offer" : "video_answer",
      isAsking ? { offer: own } : { answer: own },
    );
    const record = await awaitStep(operation, said);
    operation.isKnown = true;
    return record;
  }

  async function tellPhone(operation: Operation, phase: CallVideoPhase): Promise<void> {
    try {
      await nativeVideoPhase(operation.id, phase);
    } catch (error) {
      reportFault(error);
      throw new NativeRefusal();
    }
  }

  async function preparePhone(operation: Operation): Promise<void> {
    if (operation.nativeReady) return;
    operation.nativeAttempted = true;
    await awaitStep(operation, tellPhone(operation, "prepare"));
    operation.nativeReady = true;
  }

  async function rollBack(operation: Operation): Promise<void> {
    if (current === operation) current = null;
    await operation.media?.rollback();
    if (operation.nativeAttempted) await tellPhone(operation, "abort").catch(unheard);
  }

  async function giveUp(operation: Operation, text: string): Promise<void> {
    await rollBack(operation);
    onStatus(text);
    await post(operation, "video_abort").catch(unheard);
  }

  async function restoreAudio(operation: Operation): Promise<void> {
    await operation.media?.fallback();
    if (!isOpen()) return;
    if (operation.nativeAttempted) await tellPhone(operation, "fallback");
    if (!isOpen()) return;
    if (current === operation) current = null;
    if (completed === operation) completed = null;
    job.mode = "audio";
    onFallback();
    onStatus("Видео отключено. Аудиозвонок продолжается.");
  }

  async function recoverAudio(operation: Operation): Promise<void> {
    const { mode } = await post(operation, "video_fallback");
    if (mode !== "audio") throw new Error("Возврат к аудио не подтверждён");
    await restoreAudio(operation);
  }

  async function apply(operation: Operation, { answer }: CallVideoUpgrade): Promise<void> {
    if (operation.applied || operation.kind === "remote" || !operation.media || !answer) return;
    await awaitStep(operation, operation.media.applyAnswer(answer));
    operation.applied = true;
  }

  async function commit(operation: Operation, upgrade: CallVideoUpgrade): Promise<void> {
    operation.serverCommitted = true;
    await apply(operation, upgrade);
    if (!operation.applied) return;
    try {
      await preparePhone(operation);
      await awaitStep(operation, tellPhone(operation, "commit"));
    } catch (error) {
      if (error instanceof NativeRefusal) operation.nativeFailures += 1;
      throw error;
    }
    operation.media?.commit();
    completed = operation;
    current = null;
    job.mode = "video";
    onCommitted();
  }

  /** Moves the invitation on to the state that the service reports. */
  async function progress(operation: Operation, { videoUpgrade: upgrade }: CallRecord): Promise<void> {
    if (upgrade?.id !== operation.id) return;
    if (refused.includes(upgrade.status)) {
      await rollBack(operation);
      onStatus("Видео не включено. Аудиозвонок продолжается.");
    } else if (operation.fallbackRequested) {
      await recoverAudio(operation);
    } else if (upgrade.status === "committed") {
      await commit(operation, upgrade);
    } else if (upgrade.status === "answered") {
      await apply(operation, upgrade);
      if (!operation.applied) return;
      await preparePhone(operation);
      const { videoUpgrade: next } = await awaitStep(operation, post(operation, "video_commit"));
      if (next?.id === operation.id && next.status === "committed") await commit(operation, next);
    }
  }

  async function failCommitted(operation: Operation): Promise<void> {
    const isHopeless = operation.nativeFailures >= mostNativeFailures || operation.media?.phase === "closed";
    if (operation.fallbackRequested) return onStatus("Восстанавливаем аудио…");
    if (!isHopeless) return onStatus("Восстанавливаем включение видео…");
    operation.fallbackRequested = true;
    try {
      await operation.media?.fallback();
      await recoverAudio(operation);
    } catch (error) {
      reportFault(error);
      onStatus("Видео недоступно. Восстанавливаем аудио…");
    }
  }

  async function fail(operation: Operation, error: unknown): Promise<void> {
    if (!isValid(operation)) return operation.media?.rollback();
    if (operation.serverCommitted) return failCommitted(operation);
    if (error instanceof NativeRefusal || operation.media?.phase === "closed")
      return giveUp(operation, "Камера не подключена. Аудиозвонок продолжается.");
    const status = statusOf(error);
    if (status < 400 || status >= 500) return onStatus("Восстанавливаем запрос видео…");
    await rollBack(operation);
    onStatus(messageOf(error, "Переключение не выполнено. Аудиозвонок продолжается."));
  }

  /**
   * Answers an invitation of the other side. Returns the new record of the call, or null when the user has declined.
   */
  async function answer({ id, expires }: CallVideoUpgrade, offer: CallDescription): Promise<CallRecord | null> {
    const operation = beginOperation(id, "remote", deadlineOf(expires));
    const question = { isCurrent: () => isValid(operation), expires: operation.expires };
    if (!(await awaitStep(operation, prompt(question)))) {
      await post(operation, "video_reject");
      await rollBack(operation);
      return null;
    }
    onStatus("Подготавливаем камеру…");
    operation.media = openMedia();
    operation.own = await awaitStep(operation, operation.media.answer(offer));
    operation.applied = true;
    return publish(operation);
  }

  /**
   * Whether the service has returned the call to audio. A record from before the switch to video also says "audio",
   * but it names this invitation in an older state, or an earlier one.
   */
  function isTakenBack({ id, serverCommitted }: Operation, { mode, videoUpgrade: upgrade }: CallRecord): boolean {
    if (mode !== "audio" || !upgrade) return false;
    if (upgrade.id === id) return upgrade.status === "audio_fallback";
    return serverCommitted === true && !handled.has(upgrade.id);
  }

  async function followRecord(record: CallRecord): Promise<void> {
    const { videoUpgrade: upgrade } = record;
    if (record.status !== "active") {
      if (current) await rollBack(current);
      return;
    }
    const shown = current ?? completed;
    if (shown && isTakenBack(shown, record)) {
      await restoreAudio(shown).catch(() => onStatus("Восстанавливаем аудиорежим Android…"));
      return;
    }
    const isCommitted = upgrade?.id === current?.id && upgrade?.status === "committed";
    if (current && clock() >= current.expires && !current.serverCommitted && !isCommitted)
      return giveUp(current, "Время ожидания видео истекло. Аудиозвонок продолжается.");

    let latest: CallRecord | null = record;
    const isAsked = upgrade?.status === "pending" && upgrade.from !== job.owner && !handled.has(upgrade.id);
    if (!current && isAsked && upgrade.offer) latest = await answer(upgrade, upgrade.offer);
    const operation = current;
    if (!operation || !latest) return;
    if (operation.kind === "local" && upgrade?.id === operation.id) operation.isKnown = true;
    if (operation.own && !operation.isKnown) latest = await publish(operation);
    await progress(operation, latest);
  }

  return {
    get pending(): boolean {
      return current !== null;
    },

    /** Invites the other side to video. Answers whether the invitation was sent. */
    async request(): Promise<boolean> {
      if (!isOpen() || current || isBusy || job.mode !== "audio") return false;
      isBusy = true;
      const operation = beginOperation(makeId(), "local", clock() + videoQuestionMs);
      try {
        onStatus("Подготавливаем камеру…");
        operation.media = openMedia();
        operation.own = await awaitStep(operation, operation.media.offer());
        // the time that the camera took to open doesn't count
        operation.expires = clock() + videoQuestionMs;
        const record = await publish(operation);
        operation.expires = deadlineOf(record.videoUpgrade?.expires ?? operation.expires);
        onStatus("Ожидаем согласия собеседника на видео…");
        await progress(operation, record);
        return true;
      } catch (error) {
        await fail(operation, error);
        return false;
      } finally {
        isBusy = false;
      }
    },

    /** Takes a new record of the call. One that arrives during a step is ignored: the next will be more recent. */
    async update(record: CallRecord): Promise<void> {
      if (!isOpen() || isBusy) return;
      isBusy = true;
      try {
        await followRecord(record);
      } catch (error) {
        if (current) await fail(current, error);
      } finally {
        isBusy = false;
      }
    },

    /** Withdraws the invitation while that is still possible, because something else needs the connection. */
    async cancel(): Promise<boolean> {
      if (!current || current.serverCommitted) return false;
      const operation = current;
      await rollBack(operation);
      await post(operation, "video_abort").catch(unheard);
      return true;
    },

    close(): void {
      isClosed = true;
      if (current) void rollBack(current);
    },
  };
}
