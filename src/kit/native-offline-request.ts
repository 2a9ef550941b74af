import type { NativeRequestOptions } from "../offline/native-requests";
import type { Fetcher } from "./request-json";

/**
 * Inside the Android shell a page can run before any service worker stands before it. Then the page answers saved reads
 * itself. Everywhere else each request goes on untouched, and nothing of that is loaded.
 */

export interface NativeOfflineRequestOptions extends Partial<NativeRequestOptions> {
  native?: () => boolean;
  controlled?: () => boolean;
}

/** The service worker has no page, and so no shell. */
const hasBridge = () => typeof document !== "undefined" && window.QuilbaDevice !== undefined;

export function createNativeOfflineRequest({
  native = hasBridge,
  controlled = () => Boolean(navigator.serviceWorker?.controller),
  fetcher = (address, options) => fetch(address, options),
  ...layer
}: NativeOfflineRequestOptions = {}): Fetcher {
  let requests: Promise<Fetcher> | undefined;

  async function load(): Promise<Fetcher> {
    const { createNativeRequests } = await import("../offline/native-requests");
    return createNativeRequests({ origin: location.origin, ...layer, fetcher });
  }

  return async (address, options) => {
    if (!native() || controlled()) return fetcher(address, options);
    requests ??= load().catch(() => {
      requests = undefined;
      return fetcher;
    });
    return (await requests)(address, options);
  };
}

export const nativeOfflineRequest = createNativeOfflineRequest();
