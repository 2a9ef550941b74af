/*
 * Shows why access to the microphone or camera failed and lets the person ask for it again. A
 * press on the button goes to the phone in the native app and to the browser elsewhere; both
 * return an `Outcome`, whose text the handler puts in the dialog. `kind` runs through all of it
 * and decides which devices are asked for and named. A request that throws changes the explanation
 * instead, and the button works again either way.
 */
import { openDialog } from "../kit/dialogs";
import { html } from "../kit/html";
import { partsOf } from "../kit/parts";
import { releaseStream } from "./camera";
import {
  isGranted,
  type MediaKind,
  mediaDiagnostic,
  mediaPermissionMessage,
  needsCamera,
  needsMicrophone,
} from "./media-access";
import { askPhoneForMedia, canAskPhone, isNativeApp, openAppPermissionSettings } from "./phone-permissions";

/** The text after a press on the button; `isDone` means that nothing is left to ask for. */
interface Outcome {
  guide: string;
  isDone?: boolean;
}

async function askOnPhone(kind: MediaKind): Promise<Outcome> {
  if (canAskPhone()) {
    const answer = await askPhoneForMedia();
    // This comes before the look at `settings`: once the needed devices are granted, nobody has to
    // be sent there.
    if (isGranted(kind, answer))
      return { guide: "Микрофон и камера разрешены. Закройте окно и повторите звонок.", isDone: true };
    // With `settings` set, the code goes on to the instructions below, the same as for a shell
    // that can't ask.
    if (answer.settings !== true) return { guide: "Разрешения не выданы. Можно повторить по этой кнопке." };
  } else {
    await openAppPermissionSettings();
  }
  // A wish for the camera alone names both devices too.
  const devices = needsCamera(kind) ? "микрофон и камеру" : "микрофон";
  return {
    guide: `На телефоне откройте «Разрешения» и разрешите ${devices}. Затем вернитесь в QUILBA и повторите звонок.`,
  };
}

async function askInBrowser(kind: MediaKind): Promise<Outcome> {
  const wanted = { audio: needsMicrophone(kind), video: needsCamera(kind) };
  // Asking for a stream is what makes the browser show its question. The stream itself isn't
  // needed and is released at once, or the device would stay in use.
  releaseStream(await navigator.mediaDevices.getUserMedia(wanted));
  return { guide: "Разрешение получено. Закройте окно и повторите звонок или запись." };
}

/**
 * Explains why the microphone or camera didn't open, and offers to ask again. Only one such dialog is open at a
 * time.
 */
export function permissionHelp(kind: MediaKind = "микрофону", failure?: unknown): HTMLDialogElement {
  // The open dialog keeps its first `kind` and explanation; the new arguments are ignored.
  const open = document.querySelector<HTMLDialogElement>("dialog[data-quilba-permission]");
  if (open) {
    open.focus();
    return open;
  }
  const dialog = openDialog(html`<dialog class="sheet" data-quilba-permission="1" aria-label="Доступ к ${kind}">
    <h2>Доступ к ${kind}</h2>
    <p data-explanation>${mediaPermissionMessage(kind, failure)}</p>
    <p role="status"></p>
    <button class="primary" type="button" data-allow>Разрешить на телефоне</button>
    <details><summary>Проверка доступа</summary><p class="hint">${mediaDiagnostic(failure)}</p></details>
    <button type="button" data-close aria-label="Закрыть">Закрыть</button>
  </dialog>`);
  const part = partsOf(dialog);
  const button = part<HTMLButtonElement>("[data-allow]");

  button.onclick = async () => {
    // Locked while the answer is awaited, so that a second press can't start another request.
    button.disabled = true;
    // Stays in place when the request throws, since only an outcome replaces it.
    let guide = "Разрешение пока не получено. Повторите действие после разрешения на телефоне.";
    try {
      const outcome = await (isNativeApp() ? askOnPhone(kind) : askInBrowser(kind));
      guide = outcome.guide;
      if (outcome.isDone) button.textContent = "Разрешено";
    } catch (error) {
      part("[data-explanation]").textContent = mediaPermissionMessage(kind, error);
    } finally {
      part("[role=status]").textContent = guide;
      // Read again after each attempt, as the permissions may have changed. No failure is passed,
      // so the name of an earlier error disappears from this line.
      part(".hint").textContent = mediaDiagnostic();
      button.disabled = false;
    }
  };
  return dialog;
}
