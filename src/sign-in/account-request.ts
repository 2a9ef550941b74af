import { demoOfflineRequest } from "../kit/demo-offline-request";
import { orElse, unheard } from "../kit/faults";
import { isRecord } from "../kit/records";
import type { Fetcher } from "../kit/request-json";
import * as offlineStore from "../store/offline-store";
import { followWrittenAccount } from "../worker/written-account";

export interface AccountRequestOptions {
  fetcher?: Fetcher;
  store?: Parameters<typeof followWrittenAccount>[0] & Pick<offlineStore.OfflineStore, "offlineIdentity">;
  hasWorker?: () => boolean;
}

/** Whether the server considers nobody signed in: it refuses the request, or none of the saved accounts is in use. */
async function isSignedOut(url: URL, response: Response): Promise<boolean> {
  if (!response.ok || url.pathname !== "/auth/accounts") return response.status === 401;
  const reply: unknown = await response.clone().json();
  const items = isRecord(reply) && Array.isArray(reply.items) ? reply.items : null;
  return items !== null && !items.some((item) => isRecord(item) && item.current === true);
}

/**
 * Sends the requests of the pages for signing in, switching and leaving, and updates the device's record of the
 * signed-in account. Reads are always followed here, because the service worker doesn't see them; writes only when
 * there is no worker.
 */
export function createAccountRequest({
  fetcher = demoOfflineRequest,
  store = offlineStore,
  hasWorker = () => !!navigator.serviceWorker?.controller,
}: AccountRequestOptions = {}): Fetcher {
  const network = { fetcher: (request: Request) => fetcher(request.url, { cache: "no-store" }), timeoutMs: 8_000 };

  return async (address, options) => {
    const isRead = options?.method !== "POST";
    // without a device store, there is nothing to update
    const identity = isRead || !hasWorker() ? await store.offlineIdentity().catch(orElse(null)) : null;
    const response = await fetcher(address, options);
    if (!identity) return response;
    const { owner, epoch } = identity;
    const url = new URL(address, location.href);
    const followAccount = async () => {
      if (!isRead) await followWrittenAccount(store, url, response, identity, network);
      // the session has ended by itself: the data are locked, but nothing is deleted
      else if (owner && (await isSignedOut(url, response))) await store.suspendSnapshots(epoch);
    };
    // the reply is valid even if the device can't follow it
    await followAccount().catch(unheard);
    return response;
  };
}
