import { isCallInProgress } from "../kit/media-in-use";
import { releaseMedia } from "../kit/release-media";

export interface FeedMediaOptions {
  root: HTMLElement;
  isCurrent?: () => boolean;
  document?: Document;
  events?: Window;
  Observer?: typeof MutationObserver;
}

/**
 * Lets the videos of a screen play one at a time and only after a press, never on a hidden page or during a call. When
 * the screen is left, their decoders and downloads are released.
 */
export function bindFeedMedia({
  root,
  isCurrent = () => true,
  document = root.ownerDocument,
  events = window,
  Observer = MutationObserver,
}: FeedMediaOptions): { destroy(): void } {
  const stop = new AbortController();
  const { signal } = stop;
  const videos = () => root.querySelectorAll<HTMLVideoElement>("video[data-feed-media]");
  const isBlocked = () => document.hidden || isCallInProgress(document, events);

  function pauseAll(but?: EventTarget | null): void {
    for (const video of videos()) if (video !== but) video.pause();
  }

  function destroy(): void {
    if (signal.aborted) return;
    stop.abort();
    watch.disconnect();
    for (const video of videos()) releaseMedia(video);
  }

  function checkPlayback(): void {
    if (!root.isConnected || !isCurrent()) destroy();
    else if (isBlocked()) pauseAll();
  }

  const watch = new Observer(checkPlayback);

  root.addEventListener(
    "play",
    ({ target }) => {
      if (!(target instanceof HTMLVideoElement) || !target.matches("[data-feed-media]")) return;
      if (!isCurrent() || isBlocked()) return target.pause();
      pauseAll(target);
      // a call appears in the page; while nothing plays, there is no need to watch for one
      watch.observe(document.body, { childList: true, subtree: true, attributeFilter: ["open"] });
    },
    { capture: true, signal },
  );
  root.addEventListener(
    "pause",
    () => {
      if ([...videos()].every(({ paused }) => paused)) watch.disconnect();
    },
    { capture: true, signal },
  );
  document.addEventListener("visibilitychange", checkPlayback, { signal });
  events.addEventListener("pagehide", () => pauseAll(), { signal });
  return { destroy };
}
