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

/** The server knows nobody here: it refuses, or none of the saved accounts is in use. */
async function isSignedOut(url: URL, response: Response): Promise<boolean> {
  if (!response.ok || url.pathname !== "/auth/accounts") return response.status === 401;
  const reply: unknown = await response.clone().json();
  const items = isRecord(reply) && Array.isArray(reply.items) ? reply.items : null;
  return items !== null && !items.some((item) => isRecord(item) && item.current === true);
}

/**
 * The requests of the pages on which people sign in, switch and leave. The device follows each answer about who is
 * there: after reads here, since the service worker sees none of them, and after writes where no worker does it.
 */
export function createAccountRequest({
  fetcher = demoOfflineRequest,
  store = offlineStore,
  hasWorker = () => !!navigator.serviceWorker?.controller,
}: AccountRequestOptions = {}): Fetcher {
  const network = { fetcher: (request: Request) => fetcher(request.url, { cache: "no-store" }), timeoutMs: 8_000 };

  return async (address, options) => {
    const isRead = options?.method !== "POST";
    // a device that refuses its store has nothing saved
    const identity = isRead || !hasWorker() ? await store.offlineIdentity().catch(orElse(null)) : null;
    const response = await fetcher(address, options);
    if (!identity) return response;
    const { owner, epoch } = identity;
    const url = new URL(address, location.href);
    const follow = async () => {
      if (!isRead) await followWrittenAccount(store, url, response, identity, network);
      // the session has ended by itself: nobody may read on without a network, and nothing is lost
      else if (owner && (await isSignedOut(url, response))) await store.suspendSnapshots(epoch);
    };
    // the reply counts, whatever the device makes of it
    await follow().catch(unheard);
    return response;
  };
}
