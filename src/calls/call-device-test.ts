/*
 * Shows a dialog in which camera and microphone are tried together or alone. One lifetime spans
 * the dialog and another the latest test; whatever a test acquires is handed to its lifetime, so
 * ending that releases it. A new choice, closing, a hidden page or a starting call ends the
 * running test. Code that resumes after a wait therefore checks whether its test has ended before
 * it changes what the user sees.
 */
import { withDeadline } from "../kit/deadline";
import { openDialog } from "../kit/dialogs";
import { reportFault, unheard } from "../kit/faults";
import { html } from "../kit/html";
import { createLifetime, type Lifetime } from "../kit/lifetime";
import { isCallInProgress } from "../kit/media-in-use";
import { partsOf } from "../kit/parts";
import { isRecord, messageOf } from "../kit/records";
import { releaseStream } from "../media/camera";
import { type MediaKind, mediaPermissionMessage } from "../media/media-access";
import { openAppPermissionSettings } from "../media/phone-permissions";
import { requestCallMedia } from "./call-media-request";

type Devices = "both" | "audio" | "video";

const kinds: Record<Devices, MediaKind> = { both: "микрофону и камере", audio: "микрофону", video: "камере" };

const speak = "Произнесите несколько слов: индикатор микрофона должен двигаться.";
const working: Record<Devices, string> = {
  both: `Камера включена. ${speak}`,
  audio: speak,
  video: "Камера включена.",
};

const startMs = 8000;
const late = (text: string) => () => Object.assign(new Error(text), { name: "TimeoutError" });

/**
 * A refused permission gets its own advice. Other browser errors are put into words for the
 * devices asked for, and errors made here, such as a missed deadline, bring their own message.
 */
function failureText(devices: Devices, error: unknown): string {
  const name = isRecord(error) ? error.name : "";
  if (name === "NotAllowedError" || name === "PermissionDeniedError")
    return "Приложение не получило доступ. Нажмите «Настройки разрешений». Можно проверить микрофон и камеру отдельно.";
  const why = error instanceof DOMException ? mediaPermissionMessage(kinds[devices], error) : messageOf(error);
  return `Проверка не завершена: ${why}`;
}

async function openSettings(): Promise<string> {
  try {
    return (await openAppPermissionSettings()) === "browser"
      ? "Откройте разрешения сайта в настройках браузера. Если вы используете Android-приложение, его системный модуль не определился."
      : "В настройках QUILBA откройте «Разрешения» → «Микрофон» и «Камера».";
  } catch (error) {
    reportFault(error);
    return "Не удалось открыть настройки Android. Зажмите иконку QUILBA → О приложении → Разрешения.";
  }
}

/** Moves the level meter with the sound of the microphone. The sound isn't played back. */
async function measure(stream: MediaStream, meter: HTMLMeterElement, test: Lifetime): Promise<void> {
  const context = new AudioContext();
  // Registered before the wait below, so the context is closed even if it never starts.
  test.own(() => void context.close().catch(unheard));
  await withDeadline(startMs, () => context.resume(), late("Звук не включился. Повторите проверку микрофона."));
  // The test may have ended during the wait, and its context is then closed already.
  if (test.ended) return;
  const ear = new AnalyserNode(context, { fftSize: 256 });
  new MediaStreamAudioSourceNode(context, { mediaStream: stream }).connect(ear);
  // An fftSize of 256 gives 128 frequency bands, one byte each.
  const strengths = new Uint8Array(ear.frequencyBinCount);
  let frame = 0;
  const showLevel = () => {
    ear.getByteFrequencyData(strengths);
    // The loudest band sets the level: bytes run from 0 to 255, so 51 shows as 51 * 100 / 255 =
    // 20.
    meter.value = (Math.max(...strengths) * 100) / 255;
    frame = requestAnimationFrame(showLevel);
  };
  // The variable is read when the test ends, so the frame requested last is the one cancelled.
  test.own(() => cancelAnimationFrame(frame));
  showLevel();
}

/**
 * Lets people check camera and microphone before a call. Nothing leaves the device, and a starting call takes both
 * devices over at once.
 */
export async function callDeviceTest(): Promise<void> {
  const dialog = openDialog(html`<dialog class="sheet call-test" aria-label="Микрофон и камера">
    <h2>Микрофон и камера</h2>
    <p>Проверка остаётся на устройстве. Ничего не записывается и не отправляется.</p>
    <div class="dialog-actions"><button class="secondary" type="button" data-audio>Только микрофон</button><button class="secondary" type="button" data-video>Только камера</button></div>
    <video autoplay muted playsinline></video>
    <p data-status role="status">Запрос доступа…</p>
    <meter min="0" max="100" value="0" aria-label="Уровень микрофона"></meter>
    <button class="secondary" type="button" data-settings>Настройки разрешений</button>
    <button type="button" data-close aria-label="Закрыть">Закрыть</button>
  </dialog>`);
  const part = partsOf(dialog);
  const [video, meter] = [part<HTMLVideoElement>("video"), part<HTMLMeterElement>("meter")];
  const [status, settings] = [part("[data-status]"), part<HTMLButtonElement>("[data-settings]")];
  // markup alone doesn't silence a video that is made by a script
  video.muted = true;
  const opened = createLifetime();
  // An empty lifetime to begin with, so that the first check can end it like any other.
  let current = createLifetime();

  function close(): void {
    opened.end();
    // When the user closes the dialog with Escape, its close event leads here and it is no longer
    // open.
    if (dialog.open) dialog.close();
  }

  async function start(devices: Devices, test: Lifetime): Promise<void> {
    // Ending the test while the permission prompt is still open aborts the request.
    const request = new AbortController();
    test.own(() => request.abort());
    // A device that isn't tested becomes false, which leaves it out of the request.
    const audio = devices !== "video" && { echoCancellation: true };
    const picture = devices !== "audio" && { facingMode: "user" };
    const stream = await requestCallMedia({ audio, video: picture }, { signal: request.signal });
    // The stream is handed over before the checks below, so that ending the test there also stops
    // its tracks.
    test.own(() => releaseStream(stream));
    // A call may have begun while the user was answering the prompt, and it goes first.
    if (isCallInProgress()) test.end();
    if (test.ended) return;
    if (picture) {
      video.srcObject = stream;
      test.own(() => {
        video.srcObject = null;
      });
      const slow = late("Камера не начала показ. Повторите проверку камеры.");
      await withDeadline(startMs, () => video.play(), slow);
    }
    // With both devices the level starts only after the picture plays, and the wait for the
    // picture may have outlived the test.
    if (audio && !test.ended) await measure(stream, meter, test);
  }

  /** Releases the devices of the test before, then starts this one. */
  async function check(devices: Devices): Promise<void> {
    // The old test ends before the new one asks, so two tests don't hold devices at once, and a
    // call in progress finds them free.
    current.end();
    if (isCallInProgress()) {
      status.textContent = "Проверка устройств доступна после завершения звонка.";
      return;
    }
    // Kept in a constant of its own, because a later press replaces the shared variable while this
    // test still waits.
    const test = createLifetime();
    current = test;
    test.own(() => {
      meter.value = 0;
    });
    status.textContent = "Разрешите доступ на телефоне…";
    video.hidden = devices === "audio";
    meter.hidden = devices === "video";
    try {
      await start(devices, test);
      if (!test.ended) status.textContent = working[devices];
    } catch (error) {
      // An ended test stays silent: its aborted request must not overwrite the text of the test
      // that followed it.
      if (test.ended) return;
      // After a failure everything acquired so far is released, for example a camera that opened
      // but never began to play.
      test.end();
      status.textContent = failureText(devices, error);
    }
  }

  // Looks up the test at the time of closing, not the empty lifetime from above.
  opened.own(() => current.end());
  opened.listen(dialog, "close", close);
  opened.listen(window, ["pagehide", "quilba-call-starting"], close);
  opened.listen(document, "visibilitychange", () => document.hidden && close());
  part("[data-audio]").onclick = () => check("audio");
  part("[data-video]").onclick = () => check("video");
  settings.onclick = async () => {
    // Stays disabled until the settings have answered, so a second press can't open them twice.
    settings.disabled = true;
    const text = await openSettings();
    if (opened.ended) return;
    status.textContent = text;
    settings.disabled = false;
  };
  // The listener only hears changes, so a page that is hidden already has to be checked once here.
  if (document.hidden) close();
  else await check("both");
}

/** Any button with `data-call-device-test` opens it. */
export const openSection = () => ({ actions: { callDeviceTest } });
