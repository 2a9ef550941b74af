import { reportFault } from "../kit/faults";
import { isCurrentIdentity } from "../store/device-record";
import * as offlineStore from "../store/offline-store";
import { offlineCacheKey, offlineMediaPath } from "../worker/offline-policy";

export type MediaElement = HTMLImageElement | HTMLAudioElement | HTMLVideoElement;

/** An element that shows a copy, and the account to which the copy belongs. */
interface Lease {
  owner: string;
  epoch: number;
  /** The local address of the copy. */
  url: string;
  /** The address that the element had before. */
  address: string;
}

export interface ParkedLease extends Omit<Lease, "url"> {
  element: MediaElement;
}

export interface NativeOfflineMediaOptions {
  store?: Pick<offlineStore.OfflineStore, "offlineEpoch" | "offlineIdentity" | "loadSnapshot">;
  origin?: string;
  native?: () => boolean;
  controlled?: () => boolean;
  createUrl?: (blob: Blob) => string;
  revokeUrl?: (url: string) => void;
}

export const isMedia = (value: unknown): value is MediaElement =>
  value instanceof HTMLImageElement || value instanceof HTMLAudioElement || value instanceof HTMLVideoElement;

const images = new Set(["image/jpeg", "image/png", "image/webp", "image/gif"]);

function fits(element: MediaElement, type: string): boolean {
  if (element instanceof HTMLImageElement) return images.has(type);
  return type.startsWith(element instanceof HTMLVideoElement ? "video/" : "audio/");
}

const sourceOf = (element: MediaElement): string => element.getAttribute("src") ?? "";

/**
 * Shows saved pictures and recordings in a page of the Android shell without a service worker. The opened copies are in
 * memory, and are released when the account changes.
 */
export function createNativeOfflineMedia({
  store = offlineStore,
  origin = location.origin,
  native = () => window.QuilbaDevice !== undefined,
  controlled = () => Boolean(navigator.serviceWorker?.controller),
  createUrl = URL.createObjectURL,
  revokeUrl = URL.revokeObjectURL,
}: NativeOfflineMediaOptions = {}) {
  const leases = new Map<MediaElement, Lease>();
  /** The newest run for each element. Older runs must not change it any more. */
  const newest = new WeakMap<MediaElement, object>();
  /** Grows when all running work has to end. */
  let generation = 0;

  function release(element: MediaElement): void {
    const lease = leases.get(element);
    if (!lease) return;
    leases.delete(element);
    revokeUrl(lease.url);
    if (sourceOf(element) !== lease.url) return;
    element.removeAttribute("src");
    // a media element keeps its data in memory until it loads anew
    if (!(element instanceof HTMLImageElement)) element.load();
  }

  function keyOf(address: string): string | null {
    try {
      const url = new URL(address, origin);
      return address !== "" && url.origin === origin && offlineMediaPath(url.pathname) ? offlineCacheKey(url) : null;
    } catch (error) {
      reportFault(error);
      return null;
    }
  }

  /** Shows the account's copy in an element that couldn't load. Answers whether it has. */
  async function resolve(element: MediaElement, owner: string | null): Promise<boolean> {
    if (!owner || !native() || controlled() || !isMedia(element) || !element.isConnected) return false;
    const address = sourceOf(element);
    const lease = leases.get(element);
    if (lease?.url === address) {
      if (lease.owner === owner && (await isCurrentIdentity(store, lease))) return true;
      if (leases.get(element) === lease) release(element);
      return false;
    }
    release(element);
    const key = keyOf(address);
    if (key === null) return false;

    const run = {};
    const begun = generation;
    newest.set(element, run);
    const epoch = await store.offlineEpoch();
    if (!(await isCurrentIdentity(store, { owner, epoch }))) return false;
    const saved = await store.loadSnapshot(owner, key);
    const isCurrent = saved?.epoch === epoch && (await isCurrentIdentity(store, { owner, epoch }));
    const isWanted = begun === generation && newest.get(element) === run;
    if (!isCurrent || !isWanted || !element.isConnected || sourceOf(element) !== address) return false;
    if (!(saved.value instanceof Blob) || !fits(element, saved.value.type.toLowerCase())) return false;
    const url = createUrl(saved.value);
    leases.set(element, { owner, epoch, url, address });
    element.setAttribute("src", url);
    return true;
  }

  function clear(): void {
    generation += 1;
    for (const element of [...leases.keys()]) release(element);
  }

  return {
    resolve,
    clear,
    hasActive: (): boolean => leases.size > 0,

    /** Releases the copies of removed elements, and those of another account. */
    async prune(owner: string | null): Promise<void> {
      const identity = await store.offlineIdentity();
      for (const [element, lease] of [...leases]) {
        const isShown = element.isConnected && sourceOf(element) === lease.url;
        const isOwn = lease.owner === owner && lease.owner === identity.owner && lease.epoch === identity.epoch;
        if (!isShown || !isOwn) release(element);
      }
    },

    /** Releases all copies when the page is hidden. Answers what `resume` needs to show them again. */
    suspend(): ParkedLease[] {
      const parked = [...leases].map(([element, { owner, epoch, address }]) => ({ element, owner, epoch, address }));
      clear();
      return parked;
    },

    async resume(parked: readonly ParkedLease[]): Promise<void> {
      const begun = generation;
      for (const { element, owner, epoch, address } of parked) {
        const isCurrent = await isCurrentIdentity(store, { owner, epoch });
        if (begun !== generation) return;
        if (!isCurrent || !element.isConnected || sourceOf(element) !== "") continue;
        element.setAttribute("src", address);
        await resolve(element, owner);
      }
    },
  };
}

export type NativeOfflineMedia = ReturnType<typeof createNativeOfflineMedia>;
