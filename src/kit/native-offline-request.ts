import type { NativeRequestOptions } from "../offline/native-requests";
import type { Fetcher } from "./request-json";

/**
 * In the Android shell a page can run without a service worker at first. Then the page itself answers reads from saved
 * copies. In a browser requests pass through unchanged, and that code isn't loaded.
 */

export interface NativeOfflineRequestOptions extends Partial<NativeRequestOptions> {
  native?: () => boolean;
  controlled?: () => boolean;
}

/** False in the service worker, which also uses this module and can't reach the shell. */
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
