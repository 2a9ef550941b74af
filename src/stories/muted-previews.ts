import type { Lifetime } from "../kit/lifetime";
import { isCallInProgress } from "../kit/media-in-use";

const shownShare = 0.6;

export interface MutedPreviewsOptions {
  videos: readonly HTMLVideoElement[];
  life: Lifetime;
}

/** Small films play by themselves while they can be seen: one at a time, and none while something else is looked at. */
export function playMutedPreviews({ videos, life }: MutedPreviewsOptions): void {
  if (videos.length === 0) return;
  const isBlocked = () => document.hidden || document.querySelector("dialog[open]") !== null || isCallInProgress();
  let wasBlocked = isBlocked();
  let playing: HTMLVideoElement | null = null;

  function play(next: HTMLVideoElement | null): void {
    if (playing === next) return;
    playing?.pause();
    playing = next;
    // a phone that saves power refuses
    next?.play().catch(() => undefined);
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

  function look(): void {
    sight.disconnect();
    for (const video of videos) sight.observe(video);
  }

  function follow(): void {
    const isNow = isBlocked();
    if (isNow === wasBlocked) return;
    wasBlocked = isNow;
    if (isNow) play(null);
    else look();
  }

  // dialogs and calls show themselves in the page
  const changes = new MutationObserver(follow);
  changes.observe(document.body, { childList: true, subtree: true, attributeFilter: ["open"] });
  life.listen(document, "visibilitychange", follow);
  look();
  life.own(() => {
    changes.disconnect();
    sight.disconnect();
    play(null);
  });
}
