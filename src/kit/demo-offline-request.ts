import type { ReviewRequestOptions } from "../offline/review-requests";
import { nativeOfflineRequest } from "./native-offline-request";
import type { Fetcher } from "./request-json";

/**
 * The review addresses have no service worker, so there the page itself answers reads from saved copies. At any other
 * address requests pass through unchanged, and that code isn't loaded.
 */

const localOrigins = ["127.0.0.1", "localhost"].flatMap((host) => [`http://${host}:8769`, `http://${host}:8871`]);

export interface DemoOfflineRequestOptions extends Partial<Omit<ReviewRequestOptions, "origin">> {
  origin?: () => string;
  /** Sends the requests that this layer doesn't handle. */
  fallback?: Fetcher;
}

/** Empty in the service worker, which also uses this module and needs no review layer. */
const pageOrigin = () => (typeof document === "undefined" ? "" : location.origin);

const isReviewOrigin = (origin: string) =>
  localOrigins.includes(origin) || (origin !== "" && origin === __OPERATOR__.reviewOrigin);

function isOwnAddress(address: string, origin: string): boolean {
  try {
    return new URL(address, origin).origin === origin;
  } catch {
    return false;
  }
}

export function createDemoOfflineRequest({
  origin = pageOrigin,
  fallback = nativeOfflineRequest,
  ...layer
}: DemoOfflineRequestOptions = {}): Fetcher {
  let requests: Promise<Fetcher> | undefined;

  async function load(own: string): Promise<Fetcher> {
    const { createReviewRequests } = await import("../offline/review-requests");
    return createReviewRequests({ ...layer, origin: own });
  }

  return async (address, options) => {
    const own = origin();
    if (!isReviewOrigin(own) || !isOwnAddress(address, own)) return fallback(address, options);
    requests ??= load(own).catch((error: unknown) => {
      requests = undefined;
      throw error;
    });
    return (await requests)(address, options);
  };
}

export const demoOfflineRequest = createDemoOfflineRequest();
