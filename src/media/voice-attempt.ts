import { withDeadline } from "../kit/deadline";
import { orElse, reportFault } from "../kit/faults";
import { createLifetime } from "../kit/lifetime";
import { messageOf } from "../kit/records";
import { voiceMessage } from "../model/attachment-names";
import { createCamera, isRefusal } from "./camera";
import type { CaptureRecoveryHandle } from "./capture-recovery";
import { keepScreenOn } from "./keep-screen-on";
import { MEDIA_BYTES } from "./media-policy";
import { type MediaRecording, recordMedia } from "./media-recording";
import { showVoiceControls } from "./voice-controls";
import { finalizeVoiceDuration } from "./voice-duration";

/** One voice message, from the press on the button until the recording is delivered. */

export interface VoiceAttempt {
  /** Ends the recording and delivers it. If nothing was recorded yet, it cancels. */
  finish(): void;
  /** Ends without delivering. The copy stays on the device. */
  cancel(): void;
  /** Never fails. */
  ended: Promise<void>;
}

/** Passed on together with a finished recording. */
export interface RecordedVoice {
  /** The id of the recording, if the device keeps a copy of it. */
  recording?: string;
  /** Settles when the last copy is written. */
  saved: Promise<void>;
  /** Whether the button is still on the page and the recording hasn't been cancelled. */
  isCurrent: () => boolean;
}

const formats = [
  { mimeType: "audio/webm;codecs=opus", name: `${voiceMessage}.webm` },
  { mimeType: "audio/mp4", name: `${voiceMessage}.m4a` },
  { mimeType: "audio/webm", name: `${voiceMessage}.webm` },
];

/** Undefined when the browser can't record sound. */
export const voiceFormat = () => formats.find(({ mimeType }) => MediaRecorder.isTypeSupported(mimeType));

/** Answers true when it has stored the recording. With any other answer the copy stays on the device. */
export type OnVoiceReady = (voice: File, recording: RecordedVoice) => Promise<boolean> | boolean;

export interface VoiceAttemptOptions {
  format: (typeof formats)[number];
  button: HTMLButtonElement;
  /** Shows the state of the recording. */
  status: HTMLElement;
  onReady: OnVoiceReady;
  notify: (text: string) => void;
  recovery: { start: () => Promise<CaptureRecoveryHandle> } | null;
}

const copyMs = 10_000;

async function prepareCopy(recovery: VoiceAttemptOptions["recovery"]): Promise<CaptureRecoveryHandle | null> {
  const failed = "Не удалось подготовить сохранение голосовой записи. Повторите запись; прежние черновики сохранены.";
  try {
    return recovery && (await withDeadline(copyMs, recovery.start, () => new Error(failed)));
  } catch (cause) {
    throw new Error(messageOf(cause, failed), { cause });
  }
}

function failureText(error: unknown): string {
  if (isRefusal(error)) return "Приложение не получило доступ к микрофону. Откройте проверку доступа.";
  return error instanceof DOMException ? "Микрофон недоступен." : messageOf(error, "Микрофон недоступен.");
}

function markButton(button: HTMLButtonElement, isRecording: boolean): void {
  button.ariaLabel = isRecording ? "Остановить запись" : "Записать голосовое сообщение";
  button.ariaPressed = String(isRecording);
  if (isRecording) button.dataset.recording = "1";
  else delete button.dataset.recording;
}

export function startVoiceAttempt(options: VoiceAttemptOptions): VoiceAttempt {
  const { format, button, status, onReady, notify, recovery } = options;
  /** Ends with the recording. */
  const life = createLifetime();
  const microphone = createCamera({
    late: "Разрешение микрофона не получено. Проверьте запрос доступа и повторите запись.",
  });
  let recording: MediaRecording | null = null;
  let fate: "deliver" | "keep" | "drop" = "deliver";
  const wasFocused = document.activeElement === button;
  const isCurrent = () => fate === "deliver" && button.isConnected;

  function end(as = fate): void {
    fate = as;
    if (fate === "drop") recording?.drop();
    else recording?.stop();
    life.end();
  }
  const finish = () => end(recording ? fate : "keep");

  /** Opens the microphone and prepares the copy; null when the recording was cancelled meanwhile. */
  async function openMicrophone() {
    button.disabled = true;
    status.textContent = "Разрешите доступ к микрофону";
    life.own(() => {
      const hadFocus = status.contains(document.activeElement);
      status.replaceChildren();
      markButton(button, false);
      button.disabled = false;
      if (hadFocus) button.focus();
    });
    life.own(microphone.stop);
    life.listen(window, "quilba-call-starting", finish);
    life.listen(window, "pagehide", finish);
    life.listen(document, "visibilitychange", () => document.hidden && finish());
    const stream = await microphone.open({ audio: { echoCancellation: true, noiseSuppression: true } });
    const copy = stream && (await prepareCopy(recovery));
    return stream && isCurrent() ? { stream, copy } : null;
  }

  function beginRecording(stream: MediaStream, copy: CaptureRecoveryHandle | null): MediaRecording {
    let isWarned = false;
    const onUnsaved = () => {
      if (!isWarned) notify("Часть записи пока не сохранена. Не закрывайте приложение.");
      isWarned = true;
    };
    const started = recordMedia(stream, { ...format, recovery: copy, onUnsaved });
    const { recorder } = started;
    recorder.onerror = () => {
      notify("Не удалось записать голосовое сообщение.");
      end("keep");
    };
    markButton(button, true);
    button.disabled = false;
    // the disabled button had lost the focus
    if (wasFocused && document.activeElement === document.body) button.focus();
    showVoiceControls({ status, stream, recorder, life, notify, onFinish: finish, onDrop: () => end("drop") });
    void keepScreenOn(life);
    return started;
  }

  /** Answers whether the recording is safe. */
  async function deliver(
    { file: voice, seconds, saved }: Awaited<MediaRecording["ended"]>,
    copy: CaptureRecoveryHandle | null,
  ): Promise<boolean> {
    if (voice.size === 0) notify("Не удалось получить аудиоданные. Повторите запись. Прежний черновик не изменён.");
    else if (voice.size > MEDIA_BYTES) notify("Запись слишком большая. Максимум 15 МБ.");
    else {
      notify("Запись остановлена. Подготавливаем к отправке…");
      const finished = await finalizeVoiceDuration(voice, { seconds });
      return isCurrent() && (await onReady(finished, { recording: copy?.token, saved, isCurrent }));
    }
    return false;
  }

  /** Removes the copy when it isn't needed any more, else keeps it for recovery. */
  async function settle(copy: CaptureRecoveryHandle | null, saved: Promise<void>, isSafe: boolean): Promise<void> {
    await saved;
    try {
      await (isSafe || fate === "drop" ? copy?.discard() : copy?.finish());
    } catch (error) {
      reportFault(error);
      notify("Не удалось обновить голосовой черновик.");
    }
  }

  async function record(): Promise<void> {
    const prepared = await openMicrophone();
    if (!prepared) return;
    const { stream, copy } = prepared;
    recording = beginRecording(stream, copy);
    const recorded = await recording.ended;
    end();
    // a new recording would replace this one before it is delivered
    button.ariaDisabled = "true";
    let isSafe = false;
    try {
      isSafe = isCurrent() && (await deliver(recorded, copy)) === true;
    } catch (error) {
      reportFault(error);
      notify("Проверьте сохранение голосового черновика перед закрытием приложения.");
    }
    button.ariaDisabled = null;
    void settle(copy, recorded.saved, isSafe);
  }

  async function explain(error: unknown): Promise<void> {
    notify(failureText(error));
    if (!isRefusal(error)) return;
    const help = await import("./permission-help").catch(orElse(null));
    if (isCurrent()) help?.permissionHelp("микрофону", error);
  }

  async function run(): Promise<void> {
    try {
      await record();
    } catch (error) {
      if (isCurrent()) void explain(error);
    } finally {
      life.end();
    }
  }

  return {
    finish,
    cancel: () => end("keep"),
    ended: run(),
  };
}
