import type { Fetcher } from "../kit/request-json";
import { offlineJsonPath } from "../worker/offline-policy";
import { isNativeOffline } from "./connectivity";
import { createPageHandlers, type PageHandlerOptions } from "./page-handlers";

export interface NativeRequestOptions extends PageHandlerOptions {
  origin: string;
  fetcher: (address: string | Request, options?: RequestInit) => Promise<Response>;
}

function urlOf(address: string, origin: string): URL | null {
  try {
    return new URL(address, origin);
  } catch {
    return null;
  }
}

/**
 * The page's requests inside the Android shell without a worker: reads of saved data are answered here, all others pass
 * unchanged.
 */
export function createNativeRequests({
  origin,
  fetcher,
  online = () => navigator.onLine && !isNativeOffline(window),
  // the worker waits as long. With less time most phones would show an old list, without the newest messages
  cachedReadTimeoutMs = 1200,
  ...more
}: NativeRequestOptions): Fetcher {
  const saved = createPageHandlers({ ...more, fetcher, online, cachedReadTimeoutMs });

  return async (address, options) => {
    const url = urlOf(address, origin);
    if (url?.origin !== origin) return fetcher(address, options);
    const isRead = (options?.method ?? "GET").toUpperCase() === "GET";
    if (isRead && offlineJsonPath(url.pathname)) return saved.api(new Request(url, options), url);
    const reply = await fetcher(address, options);
    if (!isRead) saved.written(url.pathname);
    return reply;
  };
}
