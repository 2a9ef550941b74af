import { orElse } from "../kit/faults";
import { isSavedCopy } from "../kit/fresh-read";
import type { Fetcher } from "../kit/request-json";
import * as offlineStore from "../store/offline-store";
import { offlineJsonPath } from "../worker/offline-policy";
import { signInEffect } from "../worker/sign-in-writes";
import { createPageHandlers, type PageHandlerOptions } from "./page-handlers";

export interface ReviewRequestOptions extends PageHandlerOptions {
  origin: string;
}

/**
 * The page's requests on a review origin: reads of saved data are answered here, and the device is closed before
 * sign-ins.
 */
export function createReviewRequests({
  origin,
  fetcher = (address, options) => fetch(address, options),
  store = offlineStore,
  ...more
}: ReviewRequestOptions): Fetcher {
  const saved = createPageHandlers({ ...more, fetcher, store });
  /** The epoch in which a write has reached the server. The next read in it must not be answered from a copy. */
  let freshReadEpoch: number | null = null;
  let freshReadRevision = 0;

  async function readSaved(url: URL, options?: RequestInit): Promise<Response> {
    const epoch = await store.offlineEpoch();
    const revision = freshReadRevision;
    const isForced = freshReadEpoch === epoch;
    const request = new Request(url, options);
    if (isForced) request.headers.set("x-quilba-connectivity-probe", "1");
    const reply = await saved.api(request, url);
    const isAnswer = reply.ok && !isSavedCopy(reply);
    if (isForced && isAnswer && freshReadEpoch === epoch && freshReadRevision === revision) freshReadEpoch = null;
    return reply;
  }

  return async (address, options) => {
    const url = new URL(address, origin);
    const method = options?.method?.toUpperCase() ?? "GET";
    if (method === "GET" && offlineJsonPath(url.pathname)) return readSaved(url, options);
    // after such a write another account may be signed in
    const effect = method === "POST" ? signInEffect(url.pathname) : undefined;
    if (effect && effect !== "nothing") await store.parkOfflineOwner(await store.offlineEpoch());

    const epoch = await store.offlineEpoch();
    const reply = await fetcher(address, options);
    if (reply.ok && url.pathname.startsWith("/api/") && !isSavedCopy(reply)) {
      await saved.confirmNetworkReachable(epoch).catch(orElse(false));
      if (!["GET", "HEAD"].includes(method) && (await store.offlineEpoch()) === epoch) {
        freshReadEpoch = epoch;
        freshReadRevision += 1;
      }
    }
    if (reply.status === 401) await store.suspendSnapshots(epoch);
    return reply;
  };
}
