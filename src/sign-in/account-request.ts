import { demoOfflineRequest } from "../kit/demo-offline-request";
import type { Fetcher } from "../kit/request-json";
import * as offlineStore from "../store/offline-store";
import { followWrittenAccount } from "../worker/written-account";

export interface AccountRequestOptions {
  fetcher?: Fetcher;
  store?: Parameters<typeof followWrittenAccount>[0];
  hasWorker?: () => boolean;
}

/**
 * The requests of the pages on which people sign in, switch and leave. The service worker closes or deletes the device
 * data of the account that was left; a page that no worker controls has to do it itself.
 */
export function createAccountRequest({
  fetcher = demoOfflineRequest,
  store = offlineStore,
  hasWorker = () => !!navigator.serviceWorker?.controller,
}: AccountRequestOptions = {}): Fetcher {
  async function readIdentity() {
    try {
      return { epoch: await store.offlineEpoch(), owner: await store.offlineOwner() };
    } catch {
      return null; // a device that refuses its store has nothing saved
    }
  }

  return async (address, options) => {
    const identity = options?.method === "POST" && !hasWorker() ? await readIdentity() : null;
    const response = await fetcher(address, options);
    if (identity) {
      const network = { fetcher: (request: Request) => fetcher(request.url, { cache: "no-store" }), timeoutMs: 8_000 };
      const url = new URL(address, location.href);
      // the reply counts, whatever the device makes of it
      await followWrittenAccount(store, url, response, identity, network).catch(() => undefined);
    }
    return response;
  };
}
