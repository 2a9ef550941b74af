import { isCallInProgress } from "../kit/media-in-use";
import {
  type OnVoiceReady,
  startVoiceAttempt,
  type VoiceAttempt,
  type VoiceAttemptOptions,
  voiceFormat,
} from "./voice-attempt";

/** Voice messages: one recording at a time in the whole page, whichever button has begun it. */

let active: VoiceAttempt | null = null;

/** Another conversation, another screen: nobody waits for the recording any more. Its copy on the device stays. */
export function stopVoice(): void {
  active?.cancel();
  active = null;
}

/** A call begins, or the page gets out of sight: what was said until now is delivered. */
export function pauseVoice(): void {
  active?.finish();
}

/**
 * Makes a voice recorder of a button. `status` shows the recording, `onReady` takes it. `recovery` keeps a copy on the
 * device while somebody speaks.
 */
export function bindVoice(
  button: HTMLButtonElement,
  status: HTMLElement,
  onReady: OnVoiceReady,
  notify: VoiceAttemptOptions["notify"],
  recovery: VoiceAttemptOptions["recovery"] = null,
): void {
  button.onclick = ({ detail }) => {
    // the second press of a quick hand would end what has just begun, or was meant for the arrow that stood here
    if (detail > 1) return;
    if (isCallInProgress())
      return notify("Во время звонка можно отправить текст. Запишите голосовое после завершения разговора.");
    if (active) return active.finish();
    if (!navigator.mediaDevices || !globalThis.MediaRecorder)
      return notify("Этот браузер не поддерживает запись. Можно прикрепить готовый аудиофайл.");
    const format = voiceFormat();
    if (!format) return notify("Формат записи не поддерживается этим браузером.");
    const attempt = startVoiceAttempt({ format, button, status, onReady, notify, recovery });
    active = attempt;
    void attempt.ended.then(() => {
      if (active === attempt) active = null;
    });
  };
}
