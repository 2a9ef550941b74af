import { elementOf, fill, html, type Markup } from "../kit/html";
import { messageOf } from "../kit/records";
import { createVoice } from "../kit/say";
import type { CallMode } from "../model/call-records";
import { createCameraButton } from "./call-camera-button";
import type { CallExtras, CallJob } from "./call-job";
import { attachCallPreview } from "./call-local-preview";
import { createCallNoiseControl } from "./call-noise-control";
import { bindCallPlayback } from "./call-playback";
import { awaitCallRecovery } from "./call-recovery-media-gate";
import { createSpeakerButton } from "./call-speaker-button";
import { bindCallTrackControl } from "./call-track-control";
import { installCallVideoLayout } from "./call-video-layout";
import { callControl, labelControl, missingControls } from "./demo-call-controls";

export interface CallScreenOptions {
  getJob: () => CallJob | null;
  active: (job: CallJob) => boolean;
  finish: (send?: boolean) => Promise<void>;
  notice: (text: string) => void;
  /** Called when both sides are connected and nothing may ring any more. */
  stopRing: () => void;
  extras: Pick<CallExtras, "lease" | "videoSupported" | "videoController">;
}

export const callTitle = (mode: CallMode): string => (mode === "video" ? "Видеозвонок" : "Аудиозвонок");

const isConnected = (job: CallJob | null): boolean => job?.pc?.connectionState === "connected";

const content = (name: string, title: string, buttons: Markup, end: Markup | false) =>
  html`<small>QUILBA · защищённое соединение</small>
    <div data-call-avatar role="img" aria-label="Аватар собеседника">${[...name.trim()][0] ?? ""}</div>
    <h2 dir="auto">${name}</h2>
    <p>${title}</p>
    <p data-state role="status" aria-live="off" data-connection-waiting="1">Подготовка звонка…</p>
    <video data-remote autoplay playsinline hidden></video>
    <video data-local-preview aria-label="Ваша камера" autoplay muted playsinline hidden></video>
    <button class="secondary" type="button" data-enable-sound hidden>Включить звук</button>
    <div class="actions call-screen-actions">${buttons}</div>
    ${end && html`<div class="demo-call-end-row">${end}</div>`}`;

/** The call screen covers the app while there is a call. Each stage redraws it without interrupting the sound. */
export function createCallScreen({ getJob, active, finish, notice, stopRing, extras }: CallScreenOptions) {
  const dialog = elementOf(
    html`<dialog class="quilba-call-screen" data-theme="night" aria-label="Звонок" tabindex="-1"><div class="call-screen-content"></div></dialog>`,
  ) as HTMLDialogElement;
  document.body.append(dialog);
  const part = <Kind extends HTMLElement>(selector: string) => dialog.querySelector<Kind>(selector);
  const remoteElement = () => part<HTMLVideoElement>("[data-remote]");

  const resume = elementOf(html`<button type="button" data-resume-call></button>`);
  let isMinimized = false;
  const say = createVoice();

  installCallVideoLayout({
    dialog,
    readState() {
      const job = getJob();
      return { active: job !== null && active(job), mode: job?.mode, id: job?.id };
    },
  });

  /** Back during a conversation only puts the screen aside. Before that it ends the call. */
  function leave(): void {
    const job = getJob();
    if (job && isConnected(job)) minimize(job);
    else void finish();
  }

  dialog.addEventListener("cancel", (event) => {
    event.preventDefault();
    leave();
  });
  // a browser lets a page prevent the closing of an untouched dialog only once
  dialog.addEventListener("close", () => {
    if (getJob() && !isMinimized && !dialog.open) leave();
  });

  function open(): void {
    if (dialog.open || isMinimized) return;
    // Back closes the last dialog of the page, so this one has to come last. A dialog that plays sound stays where
    // it is: moving it would silence the call.
    if (!remoteElement()?.srcObject) document.body.append(dialog);
    dialog.showModal();
    // somebody who is just typing must not answer the call with the space bar
    dialog.focus();
  }

  const topPlace = () => [...document.querySelectorAll("dialog:modal")].at(-1) ?? document.body;

  /**
   * Puts the line that leads back to the call into the topmost dialog, because nothing below an open dialog can be
   * pressed. It waits until that dialog has finished its opening animation.
   */
  async function placeResume(): Promise<void> {
    const place = topPlace();
    await Promise.allSettled(place.getAnimations().map(({ finished }) => finished));
    if (isMinimized && place === topPlace() && resume.parentElement !== place) place.append(resume);
    document.body.classList.toggle("has-call-aside", resume.isConnected);
  }
  const dialogs = new MutationObserver(placeResume);

  function restore(): void {
    isMinimized = false;
    dialogs.disconnect();
    resume.remove();
    document.body.classList.remove("has-call-aside");
  }

  /** Hides the call screen while the conversation goes on; a line at the top of the app leads back. */
  function minimize(job: CallJob): void {
    if (!active(job) || !isConnected(job)) return;
    isMinimized = true;
    dialog.close();
    resume.textContent = `Вернуться к звонку · ${job.name}`;
    void placeResume();
    dialogs.observe(document, { attributeFilter: ["open"], subtree: true });
  }

  function comeBack(job: CallJob | null): void {
    if (!isMinimized) return;
    restore();
    if (!job || !active(job)) return;
    open();
    playback(job);
  }

  resume.onclick = () => comeBack(getJob());
  // a press on the line leaves the caret in the text field, so that typing can go on after the call
  resume.onmousedown = (event) => event.preventDefault();

  function phase(job: CallJob, text: string): void {
    const status = part("[data-state]");
    if (!status || !active(job) || status.textContent === text) return;
    status.textContent = text;
    // each stage draws a new line, which would be silent; "Входящий звонок" is the name of the screen
    if (!dialog.ariaLabel?.startsWith(text)) say(text);
    // texts that end with a full stop report a result; only the others mean that something is still being waited for
    status.dataset.connectionWaiting = /^Разговор|\.$/.test(text) ? "0" : "1";
    status.dataset.near = isConnected(job) && !job.signalFailure ? "1" : "0";
    // the screen can't be put aside while the connection is being repaired
    const minimizer = part("[data-minimize]");
    if (minimizer) minimizer.hidden = !isConnected(job);
  }

  function preview(job: CallJob): void {
    attachCallPreview({
      job,
      element: part<HTMLVideoElement>("[data-local-preview]"),
      isCurrent: () => active(job),
    });
  }

  function playback(job: CallJob): void {
    const button = part<HTMLButtonElement>("[data-enable-sound]");
    bindCallPlayback({ job, button, element: remoteElement(), isCurrent: () => active(job) });
  }

  /** Lays the photo over the initial once it has loaded. */
  function loadCallAvatar(job: CallJob): void {
    const avatar = part("[data-call-avatar]");
    if (!avatar || !job.id || !active(job) || avatar.dataset.call === job.id) return;
    avatar.dataset.call = job.id;
    const photo = new Image();
    photo.alt = "";
    photo.onload = () => {
      if (active(job) && avatar.isConnected) avatar.append(photo);
    };
    photo.src = `/api/call-avatar?call=${encodeURIComponent(job.id)}`;
  }

  /** Draws the screen. `end` gets a row of its own, so that the button to hang up is always in the same place. */
  function render(title: string, buttons: Markup, end: Markup | false = false): void {
    const job = getJob();
    job?.videoPromptCancel?.();
    const remote = remoteElement();
    const box = part(".call-screen-content") as HTMLElement;
    fill(box, content(job?.name || title, title, buttons, end));
    if (remote) remoteElement()?.replaceWith(remote);
    dialog.dataset.callStage = part("[data-accept]") ? "incoming" : title === "Разговор" ? "active" : "outgoing";
    // who calls is the first thing to be heard
    dialog.ariaLabel = `${part("[data-accept]") ? "Входящий звонок" : title}: ${job?.name || "собеседник"}`;
    open();
    if (!job) return;
    loadCallAvatar(job);
    playback(job);
    preview(job);
  }

  const noise = createCallNoiseControl({ current: active });

  const bindCameraSwitch = createCameraButton({
    dialog,
    active,
    notice,
    onSwitch(job) {
      bindTracks(job);
      preview(job);
    },
  });

  const { lease } = extras;
  const bindSpeaker = lease && createSpeakerButton({ lease, getButton: () => part("[data-speaker]"), active, notice });

  function bindNoise(job: CallJob): void {
    const button = part<HTMLButtonElement>("[data-noise]");
    if (!button) return;
    const drawNoise = () => {
      const isOn = noise.read(job);
      button.ariaPressed = isOn === null ? "mixed" : String(isOn);
      labelControl(button, `Шумоподавление ${isOn === null ? "не подтверждено" : isOn ? "включено" : "выключено"}`);
    };
    drawNoise();
    button.onclick = async () => {
      if (!active(job)) return;
      button.disabled = true;
      try {
        await noise.set(job, noise.read(job) !== true);
        if (active(job)) controls(job);
      } catch (error) {
        if (!active(job)) return;
        notice(messageOf(error));
        drawNoise();
        button.disabled = false;
      }
    };
  }

  function bindEnd(job: CallJob): void {
    const button = part<HTMLButtonElement>("[data-end]");
    if (button)
      button.onclick = () => {
        if (getJob() === job) void finish();
      };
  }

  function bindUpgrade(job: CallJob): void {
    const button = part<HTMLButtonElement>("[data-upgrade-video]");
    const upgrade = button && extras.videoController?.(job);
    if (!upgrade) return;
    button.disabled = upgrade.pending;
    button.onclick = async () => {
      if (!active(job)) return;
      button.disabled = true;
      if (await awaitCallRecovery(job)) await upgrade.request();
      else if (active(job)) notice("Сначала завершим восстановление соединения");
      if (active(job)) button.disabled = upgrade.pending;
    };
  }

  /** Draws the buttons of a call that the service knows. */
  function controls(job: CallJob): void {
    const connected = isConnected(job);
    if (connected) stopRing();
    const hasVideo = job.mode === "video";
    const hasSpeaker = lease?.speakerSupported() === true;
    const canUpgrade = connected && !hasVideo && extras.videoSupported?.(job) === true;
    const buttons = html`${connected && callControl("minimize", "Свернуть звонок")}${callControl("mute", "Выключить микрофон")}${
      hasVideo && callControl("camera", "Выключить камеру")
    }${noise.read(job) !== null && callControl("noise", "Шумоподавление")}${canUpgrade && callControl("upgrade-video", "Включить видео")}${hasSpeaker && callControl("speaker", "Громкая связь")}${missingControls({ hasVideo: hasVideo || canUpgrade, hasSpeaker })}`;
    render(connected ? "Разговор" : callTitle(job.mode), buttons, callControl("end", "Завершить"));
    phase(job, connected ? "Разговор · запись не ведётся" : "Соединяем звук и видео…");
    bindEnd(job);
    const minimizer = part<HTMLButtonElement>("[data-minimize]");
    if (minimizer) minimizer.onclick = () => minimize(job);
    bindCameraSwitch(job);
    bindNoise(job);
    bindSpeaker?.(job);
    bindUpgrade(job);
    bindTracks(job);
  }

  function bindTracks(job: CallJob): void {
    job.trackControlCleanup?.();
    const isCurrent = () => active(job);
    const releases = [
      bindCallTrackControl({
        button: part<HTMLButtonElement>("[data-mute]"),
        getTracks: () => job.stream?.getAudioTracks() ?? [],
        isCurrent,
        enabledLabel: "Выключить микрофон",
        disabledLabel: "Включить микрофон",
        unavailableLabel: "Микрофон недоступен",
      }),
      bindCallTrackControl({
        button: part<HTMLButtonElement>("[data-camera]"),
        getTracks: () => job.stream?.getVideoTracks() ?? [],
        isCurrent,
        enabledLabel: "Выключить камеру",
        disabledLabel: "Включить камеру",
        unavailableLabel: "Камера недоступна",
      }),
    ];
    job.trackControlCleanup = () => {
      for (const release of releases) release();
    };
  }

  return {
    dialog,
    remoteElement,
    render,
    controls,
    phase,
    preview,
    playback,
    loadCallAvatar,
    minimize,
    comeBack,
    bindCameraSwitch,

    /** Shows an outgoing call that the service doesn't know yet: it can only be cancelled. */
    showPreparation(job: CallJob): void {
      render(callTitle(job.mode), html``, callControl("end", "Завершить"));
      bindEnd(job);
    },

    close(): void {
      restore();
      // that a call is being declined is no news any more
      say("");
      if (dialog.open) dialog.close();
    },
  };
}

export type CallScreen = ReturnType<typeof createCallScreen>;
