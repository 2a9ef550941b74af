/*
 * Wires the offline handlers from the worker folder to a page, with a replaceable browser default
 * for every dependency.
 */
import { announce } from "../kit/announce";
import * as offlineStore from "../store/offline-store";
import type { NetworkStateDetail } from "../worker/offline-policy";
import { createOfflineHandlers, type OfflineHandlerOptions } from "../worker/offline-sw-handlers";

export interface PageHandlerOptions {
  fetcher?: (address: string | Request, options?: RequestInit) => Promise<Response>;
  store?: OfflineHandlerOptions["store"];
  online?: () => boolean;
  /**
   * The default spreads the detail first, so the offline and saved arguments win over fields of
   * the same name in it, even when saved is undefined.
   */
  notify?: (offline: boolean, saved?: number, detail?: Partial<NetworkStateDetail>) => void;
  /**
   * By default 8000 ms, against 50 ms for cachedReadTimeoutMs.
   */
  readTimeoutMs?: number;
  cachedReadTimeoutMs?: number;
}

/** Makes the answers from saved data for a page without a service worker. They wait only briefly for the network. */
export const createPageHandlers = ({
  fetcher = (address, options) => fetch(address, options),
  store = offlineStore,
  online = () => navigator.onLine,
  notify = (offline, saved, detail) => announce(window, "quilba-local-network", { ...detail, offline, saved }),
  readTimeoutMs = 8000,
  cachedReadTimeoutMs = 50,
}: PageHandlerOptions) =>
  createOfflineHandlers({ fetcher, store, isOnline: online, notify, readTimeoutMs, cachedReadTimeoutMs });
