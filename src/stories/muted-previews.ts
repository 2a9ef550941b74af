import { unheard } from "../kit/faults";
import type { Lifetime } from "../kit/lifetime";
import { isCallInProgress } from "../kit/media-in-use";

const shownShare = 0.6;

/**
 * Plays the videos of a list without sound while they are in view: one at a time, and none behind a dialog or a call.
 */
export function playMutedPreviews(list: HTMLElement, life: Lifetime): void {
  const isBlocked = () => document.hidden || document.querySelector("dialog[open]") !== null || isCallInProgress();
  let wasBlocked = isBlocked();
  let playing: HTMLVideoElement | null = null;

  function play(next: HTMLVideoElement | null): void {
    if (playing === next) return;
    playing?.pause();
    playing = next;
    if (!next) return;
    next.muted = true;
    // a phone in power-saving mode refuses to play
    next.play().catch(unheard);
  }

  const sight = new IntersectionObserver(
    (entries) => {
      for (const { target, intersectionRatio } of entries) {
        const video = target as HTMLVideoElement;
        if (intersectionRatio >= shownShare) play(isBlocked() ? null : video);
        else if (playing === video) play(null);
      }
    },
    { threshold: [0, shownShare] },
  );

  /** Observing the same video again has no effect. */
  function watch(): void {
    for (const video of list.querySelectorAll("video")) sight.observe(video);
  }

  function checkPlayback(): void {
    const isNow = isBlocked();
    if (isNow) play(null);
    else if (wasBlocked) sight.disconnect();
    wasBlocked = isNow;
    watch();
  }

  // dialogs, calls and new videos all change the page
  const changes = new MutationObserver(checkPlayback);
  changes.observe(document.body, { childList: true, subtree: true, attributeFilter: ["open"] });
  life.listen(document, "visibilitychange", checkPlayback);
  watch();
  life.own(() => {
    changes.disconnect();
    sight.disconnect();
    play(null);
  });
}
