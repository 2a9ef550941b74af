import { elementOf, fill, html, type Markup } from "../kit/html";
import type { CallJob } from "./call-job";
import { attachCallPreview } from "./call-local-preview";
import { bindCallPlayback } from "./call-playback";
import type { CallMode } from "./call-records";
import { bindCallTrackControl } from "./call-track-control";
import { callControl } from "./demo-call-controls";

export interface CallScreenOptions {
  getJob: () => CallJob | null;
  active: (job: CallJob) => boolean;
  finish: (send?: boolean) => Promise<void>;
  /** Both sides hear each other: nothing rings any more. */
  stopRing: () => void;
}

export const callTitle = (mode: CallMode): string => (mode === "video" ? "Видеозвонок" : "Аудиозвонок");

const isConnected = (job: CallJob | null): boolean => job?.pc?.connectionState === "connected";

const content = (name: string, title: string, buttons: Markup, end: Markup | false) =>
  html`<small>QUILBA · защищённое соединение</small>
    <div data-call-avatar role="img" aria-label="Аватар собеседника">${[...name.trim()][0] ?? ""}</div>
    <h2 dir="auto">${name}</h2>
    <p>${title}</p>
    <p data-state role="status" data-connection-waiting="1">Подготовка звонка…</p>
    <video data-remote autoplay playsinline hidden></video>
    <video data-local-preview aria-label="Ваша камера" autoplay muted playsinline hidden></video>
    <button class="secondary" type="button" data-enable-sound hidden>Включить звук</button>
    <div class="actions call-screen-actions">${buttons}</div>
    ${end && html`<div class="demo-call-end-row">${end}</div>`}`;

/** The whole screen belongs to the call while there is one. Each stage draws it anew; the sound goes on meanwhile. */
export function createCallScreen({ getJob, active, finish, stopRing }: CallScreenOptions) {
  // the dialog takes the focus itself: who is just writing must not answer with the space bar
  const dialog = elementOf(
    html`<dialog class="quilba-call-screen" data-theme="night" aria-label="Звонок" autofocus><div class="call-screen-content"></div></dialog>`,
  ) as HTMLDialogElement;
  document.body.append(dialog);
  const part = <Kind extends HTMLElement>(selector: string) => dialog.querySelector<Kind>(selector);
  const remoteElement = () => part<HTMLVideoElement>("[data-remote]");

  dialog.addEventListener("cancel", (event) => {
    event.preventDefault();
    if (!isConnected(getJob())) void finish();
  });
  // a browser lets the key Escape close a dialog the second time, whatever the page says
  dialog.addEventListener("close", () => {
    const job = getJob();
    if (isConnected(job)) dialog.showModal();
    else if (job) void finish();
  });

  function phase(job: CallJob, text: string): void {
    const status = part("[data-state]");
    if (!status || !active(job) || status.textContent === text) return;
    status.textContent = text;
    status.dataset.connectionWaiting = text.startsWith("Разговор") ? "0" : "1";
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

  /** The photo lies over the letter once it is there. */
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

  /** `end` stands in a row of its own, where the thumb finds it at every stage. */
  function render(title: string, buttons: Markup, end: Markup | false = false): void {
    const job = getJob();
    job?.videoPromptCancel?.();
    const remote = remoteElement();
    const box = part(".call-screen-content") as HTMLElement;
    fill(box, content(job?.name || title, title, buttons, end));
    if (remote) remoteElement()?.replaceWith(remote);
    dialog.dataset.callStage = part("[data-accept]") ? "incoming" : title === "Разговор" ? "active" : "outgoing";
    if (!dialog.open) dialog.showModal();
    if (!job) return;
    loadCallAvatar(job);
    playback(job);
    preview(job);
  }

  function bindEnd(job: CallJob): void {
    const button = part<HTMLButtonElement>("[data-end]");
    if (button)
      button.onclick = () => {
        if (getJob() === job) void finish();
      };
  }

  /** The buttons of a call that both know of. */
  function controls(job: CallJob): void {
    const connected = isConnected(job);
    if (connected) stopRing();
    const buttons = html`${callControl("mute", "Выключить микрофон")}${
      job.mode === "video" && callControl("camera", "Выключить камеру")
    }`;
    render(connected ? "Разговор" : callTitle(job.mode), buttons, callControl("end", "Завершить"));
    phase(job, connected ? "Разговор · запись не ведётся" : "Соединяем звук и видео…");
    bindEnd(job);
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

    /** Before the service knows of the call: it can only be given up. */
    showPreparation(job: CallJob): void {
      render(callTitle(job.mode), html``, callControl("end", "Завершить"));
      bindEnd(job);
    },

    close(): void {
      if (dialog.open) dialog.close();
    },
  };
}

export type CallScreen = ReturnType<typeof createCallScreen>;
