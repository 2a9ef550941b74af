import { hasKeys } from "../forms/writing-line";
import type { Lifetime } from "../kit/lifetime";
import { isCallInProgress } from "../kit/media-in-use";
import { releaseMedia } from "../kit/release-media";

export interface StatusPlaybackOptions {
  dialog: HTMLDialogElement;
  /** The photo, the film or the text that the dialog shows. */
  content: HTMLElement;
  /** How long a photo or a text is shown. */
  durationMs: number;
  /** Ends with this status, not with the dialog. */
  life: Lifetime;
  onLoaded: () => void;
  /** From 0 to 100. */
  onProgress: (percent: number) => void;
  onEnd: () => void;
}

/** After the page has stood still, the next frame comes late and must not skip the status. */
const longestStepMs = 100;

/** Plays one status to its end. Time stops while the viewer holds the status, answers it or can't see it. */
export function playStatus(options: StatusPlaybackOptions): void {
  const { dialog, content, durationMs, life, onLoaded, onProgress, onEnd } = options;
  const pauseButton = dialog.querySelector(".viewer-pause") as HTMLButtonElement;
  const soundButton = dialog.querySelector(".viewer-sound") as HTMLButtonElement;
  const video = content instanceof HTMLVideoElement ? content : null;
  let isLoaded = false;
  let isPaused = false;
  let isHeld = false;
  /** The film was paused by this module, not by the viewer. */
  let isStopped = false;
  let elapsedMs = 0;
  let lastFrame: number | null = null;

  function pause(next: boolean, isCalling = false): void {
    isPaused = next;
    pauseButton.disabled = isCalling;
    pauseButton.ariaPressed = String(next);
    pauseButton.textContent = isCalling ? "Пауза во время звонка" : next ? "Продолжить просмотр" : "Пауза просмотра";
  }

  function isAnswering(): boolean {
    const form = dialog.querySelector("form");
    if (!form) return false;
    const { replyBusy, replyAttachment } = form.dataset;
    return replyBusy === "1" || replyAttachment === "1" || form.contains(document.activeElement);
  }

  /**
   * The next status replaces the buttons, so it waits for a press on one of them, and for whoever goes through them by
   * keyboard. The dialog itself has put the focus on the first one, also for somebody who uses a finger or a mouse.
   */
  let isPointing = !hasKeys();
  life.listen(dialog, "pointermove", () => {
    isPointing = true;
  });
  const isPressing = () =>
    dialog.querySelector(`button:active, :focus-visible${isPointing ? ":not(.viewer-close)" : ""}`) !== null;

  async function start(): Promise<void> {
    soundButton.hidden = true;
    try {
      await video?.play();
    } catch (error) {
      // only this error asks for a press; others come from a new pause or a broken file
      soundButton.hidden = life.ended || !(error instanceof DOMException && error.name === "NotAllowedError");
    }
  }

  function stop(): void {
    if (!video || video.paused) return;
    video.pause();
    isStopped = !video.ended;
  }

  function loaded(): void {
    isLoaded = true;
    onLoaded();
  }

  /** How much of the status was shown, from 0 to 1. */
  function share(): number {
    if (!video) return elapsedMs / durationMs;
    if (video.ended) return 1;
    return Number.isFinite(video.duration) && video.duration > 0
      ? Math.min(0.999, video.currentTime / video.duration)
      : 0;
  }

  function frame(at: number): void {
    if (life.ended) return;
    const stepMs = Math.min(Math.max(at - (lastFrame ?? at), 0), longestStepMs);
    lastFrame = at;
    const isCalling = isCallInProgress();
    // after a call the viewer goes on by pressing the button
    if (isCalling !== pauseButton.disabled) pause(true, isCalling);
    const isCovered = document.querySelector("dialog[open]:not(.viewer)") !== null;
    const stands = isPaused || isHeld || isCovered || document.hidden || isAnswering() || isPressing();
    if (stands) stop();
    else if (isStopped) {
      isStopped = false;
      void start();
    }
    if (!stands && isLoaded) elapsedMs += stepMs;
    onProgress(Math.min(100, share() * 100));
    if (!stands && isLoaded && share() >= 1) onEnd();
    else requestAnimationFrame(frame);
  }

  pause(false);
  soundButton.hidden = true;
  pauseButton.onclick = () => pause(!isPaused);
  soundButton.onclick = () => void start();
  // whoever scrolls in a long text reads at his own speed; back to its top it also goes by itself, for the next status
  const reading = ({ target }: Event) => {
    const isText = target instanceof Element && target.matches(".viewer-content, .viewer-caption");
    if (isText && target.scrollTop > 0 && !isPaused) pause(true);
  };
  life.listen(dialog, "scroll", reading, { capture: true });
  // a hidden page gets no frames, so the film is stopped here
  life.listen(document, "visibilitychange", () => document.hidden && stop());

  if (video) {
    life.listen(video, "loadeddata", loaded);
    life.listen(video, "play", () => isCallInProgress() && stop());
    life.own(() => releaseMedia(video));
    if (!isCallInProgress()) void start();
  } else {
    life.listen(content, "pointerdown", ({ button, target, pointerId }) => {
      if (button !== 0 || (target as Element).closest("a")) return;
      isHeld = true;
      content.setPointerCapture(pointerId);
    });
    const release = () => {
      isHeld = false;
    };
    life.listen(dialog, ["pointerup", "pointercancel"], release);
    // a long press would open the phone's menu, and the hold would never end
    life.listen(content, "contextmenu", (event) => isHeld && event.preventDefault());
    if (content instanceof HTMLImageElement) life.listen(content, "load", loaded);
    else loaded();
  }
  requestAnimationFrame(frame);
}
