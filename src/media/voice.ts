import { isCallInProgress } from "../kit/media-in-use";
import {
  type OnVoiceReady,
  startVoiceAttempt,
  type VoiceAttempt,
  type VoiceAttemptOptions,
  voiceFormat,
} from "./voice-attempt";

/** Voice messages: one recording at a time in the whole page, whichever button has begun it. */

let active: { attempt: VoiceAttempt; button: HTMLButtonElement } | null = null;

/** The recording that runs; with a `button` only the one that it has begun. */
const running = (button?: HTMLButtonElement): VoiceAttempt | null =>
  active && (!button || active.button === button) ? active.attempt : null;

/** Another conversation, another screen: nobody waits for the recording any more. Its copy on the device stays. */
export function stopVoice(button?: HTMLButtonElement): void {
  const attempt = running(button);
  if (!attempt) return;
  attempt.cancel();
  active = null;
}

/** What was said until now is delivered: a call begins, or it is being sent. Done when it has found its place. */
export async function pauseVoice(button?: HTMLButtonElement): Promise<void> {
  const attempt = running(button);
  attempt?.finish();
  await attempt?.ended;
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
