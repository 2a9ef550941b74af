import { reportFault, unheard } from "../kit/faults";
import * as offlineStore from "../store/offline-store";
import {
  createNativeOfflineMedia,
  isMedia,
  type MediaElement,
  type NativeOfflineMedia,
  type ParkedLease,
} from "./native-offline-media";

export interface NativeOfflineMediaBinding {
  root?: Document;
  windowTarget?: EventTarget;
  resolver?: NativeOfflineMedia;
  getOwner?: () => Promise<string | null>;
  /** Calls `onChange` when elements are added, removed or get another source. Answers the function that ends this. */
  observe?: (root: Document, onChange: () => void) => () => void;
  setTimer?: (work: () => void, ms: number) => unknown;
  clearTimer?: (timer: unknown) => void;
}

const pruneMs = 1500;

function observeSources(root: Document, onChange: () => void): () => void {
  const observer = new MutationObserver(onChange);
  observer.observe(root, { subtree: true, childList: true, attributes: true, attributeFilter: ["src"] });
  return () => observer.disconnect();
}

const hasFailed = (element: MediaElement): boolean =>
  element instanceof HTMLImageElement ? element.complete && element.naturalWidth === 0 : element.error !== null;

/** Shows the copy from this device in every picture or recording that fails to load. */
export function bindNativeOfflineMedia({
  root = document,
  windowTarget = window,
  resolver = createNativeOfflineMedia(),
  getOwner = offlineStore.offlineOwner,
  observe = observeSources,
  setTimer = (work, ms) => setInterval(work, ms),
  clearTimer = (timer) => clearInterval(timer as number),
}: NativeOfflineMediaBinding = {}) {
  const resolving = new Set<MediaElement>();
  /** Error events that this module has sent itself, because there is no copy. They go on to the page. */
  const final = new WeakSet<Event>();
  let parked: ParkedLease[] = [];
  let isDisposed = false;
  let isHidden = false;
  let isPruning = false;
  let generation = 0;
  /** Ends the observation of the shown copies; undefined while no copy is shown. */
  let endWatch: (() => void) | undefined;

  async function prune(): Promise<void> {
    if (isPruning) return;
    isPruning = true;
    try {
      if (resolver.hasActive()) await resolver.prune(await getOwner());
    } catch (error) {
      reportFault(error);
      // the next round tries again
    } finally {
      isPruning = false;
      watch();
    }
  }

  function watch(): void {
    const isNeeded = !isDisposed && resolver.hasActive();
    if (!isNeeded) {
      endWatch?.();
      endWatch = undefined;
    } else if (!endWatch) {
      const endObserving = observe(root, prune);
      const timer = setTimer(prune, pruneMs);
      endWatch = () => {
        endObserving();
        clearTimer(timer);
      };
    }
  }

  /** Shows the copy in an element. Answers false when there is none. */
  async function replace(element: MediaElement): Promise<boolean> {
    const begun = generation;
    resolving.add(element);
    try {
      const owner = await getOwner();
      return !isDisposed && !isHidden && begun === generation && (await resolver.resolve(element, owner));
    } catch (error) {
      reportFault(error);
      return false;
    } finally {
      resolving.delete(element);
      watch();
    }
  }

  const mayReplace = (element: unknown): element is MediaElement =>
    !isDisposed && !isHidden && isMedia(element) && !resolving.has(element);

  function scan(): void {
    for (const element of root.querySelectorAll("img, audio, video"))
      if (mayReplace(element) && hasFailed(element)) void replace(element);
  }

  const failed = async (event: Event) => {
    const { target } = event;
    if (final.has(event) || !mayReplace(target)) return;
    // on this event the page would remove the element, while its copy is still being opened
    event.stopImmediatePropagation();
    const address = target.getAttribute("src");
    if ((await replace(target)) || target.getAttribute("src") !== address) return;
    const missing = new Event("error");
    final.add(missing);
    target.dispatchEvent(missing);
  };
  const suspendMedia = () => {
    if (isHidden) return;
    isHidden = true;
    generation += 1;
    parked = resolver.suspend();
    watch();
  };
  const resumeMedia = async () => {
    isHidden = false;
    const waiting = parked;
    parked = [];
    await resolver.resume(waiting).catch(unheard);
    watch();
    if (!isDisposed) scan();
  };

  // the errors of media elements don't bubble
  root.addEventListener("error", failed, { capture: true });
  windowTarget.addEventListener("pagehide", suspendMedia);
  windowTarget.addEventListener("pageshow", resumeMedia);
  scan();

  return {
    dispose(): void {
      if (isDisposed) return;
      isDisposed = true;
      root.removeEventListener("error", failed, { capture: true });
      windowTarget.removeEventListener("pagehide", suspendMedia);
      windowTarget.removeEventListener("pageshow", resumeMedia);
      parked = [];
      resolver.clear();
      watch();
    },
  };
}
