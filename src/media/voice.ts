import { isCallInProgress } from "../kit/media-in-use";
import {
  type OnVoiceReady,
  startVoiceAttempt,
  type VoiceAttempt,
  type VoiceAttemptOptions,
  voiceFormat,
} from "./voice-attempt";

/** Voice messages. The whole page has at most one recording, whichever button has started it. */

let active: { attempt: VoiceAttempt; button: HTMLButtonElement } | null = null;

/** The running recording; with a `button`, only if that button has started it. */
const running = (button?: HTMLButtonElement): VoiceAttempt | null =>
  active && (!button || active.button === button) ? active.attempt : null;

/**
 * Stops the recording without delivering it, when the user goes to another conversation or screen. Its copy stays on
 * the device.
 */
export function stopVoice(button?: HTMLButtonElement): void {
  const attempt = running(button);
  if (!attempt) return;
  attempt.cancel();
  active = null;
}

/**
 * Delivers what was recorded so far, because a call begins or the message is being sent. Settles when the recording
 * is delivered.
 */
export async function pauseVoice(button?: HTMLButtonElement): Promise<void> {
  const attempt = running(button);
  attempt?.finish();
  await attempt?.ended;
}

/**
 * Turns a button into a voice recorder. `status` shows the recording, `onReady` takes it, and `recovery` keeps a
 * copy on the device meanwhile.
 */
export function bindVoice(
  button: HTMLButtonElement,
  status: HTMLElement,
  onReady: OnVoiceReady,
  notify: VoiceAttemptOptions["notify"],
  recovery: VoiceAttemptOptions["recovery"] = null,
): void {
  button.onclick = ({ detail }) => {
    // a double tap must not end the recording it has started; it may also have begun on the send button, which was
    // at this place
    if (detail > 1) return;
    if (isCallInProgress())
      return notify("Во время звонка можно отправить текст. Запишите голосовое после завершения разговора.");
    if (active) return active.attempt.finish();
    if (!navigator.mediaDevices || !globalThis.MediaRecorder)
      return notify("Этот браузер не поддерживает запись. Можно прикрепить готовый аудиофайл.");
    const format = voiceFormat();
    if (!format) return notify("Формат записи не поддерживается этим браузером.");
    const attempt = startVoiceAttempt({ format, button, status, onReady, notify, recovery });
    active = { attempt, button };
    void attempt.ended.then(() => {
      if (active?.attempt === attempt) active = null;
    });
  };
}
