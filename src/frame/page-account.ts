import type { Api } from "../app/app";
import { demoOfflineRequest } from "../kit/demo-offline-request";
import { orElse, unheard } from "../kit/faults";
import { readFresh } from "../kit/fresh-read";
import { statusOf } from "../kit/records";
import { createAccountDeparture } from "../offline/account-departure";
import { isPageOffline } from "../offline/connectivity";
import * as offlineStore from "../store/offline-store";
import { createAccountApi } from "./account-api";

export interface PageAccount {
  /** The id of the account. */
  owner: string;
  /** Names this account in every request, even if another one has signed in since. */
  api: Api;
  /** Leaves the page if `error` says that the account is gone. For requests that don't use `api`. */
  leaveIfSignedOut: (error: unknown) => void;
}

/** Finds the account of the page. When it signs out, the page closes, so that the next user sees nothing of it. */
export async function openPageAccount(): Promise<PageAccount> {
  // the device remembers the last account; if it has signed out, the server refuses the first request
  const known = await offlineStore.offlineOwner().catch(orElse(null));
  const request = createAccountApi({ fetcher: demoOfflineRequest, known });
  const worker = navigator.serviceWorker?.controller;
  const id = known ?? (await request.identity()).id;
  const departure = createAccountDeparture({ getOwner: () => id });
  // The service worker opens the device store for the signed-in account. On the first visit there is none yet.
  if (known === null && !worker) await offlineStore.activateOfflineOwner(id, undefined, true).catch(orElse(null));

  document.addEventListener("visibilitychange", departure.check);
  for (const event of ["focus", "pageshow"]) window.addEventListener(event, departure.check);
  // Another window signs out or in. The check waits a moment, because the same account may sign in again.
  new BroadcastChannel("quilba-offline-owner").onmessage = () => setTimeout(departure.check, 500);

  function leaveIfSignedOut(error: unknown): void {
    if (statusOf(error) === 401) void departure.signedOut();
    if (statusOf(error) === 409) void departure.otherAccount();
  }
  /** After a lost connection the service worker refuses all writes until a read through it has succeeded. */
  let mustReadFirst = false;
  window.addEventListener("quilba-online", () => {
    mustReadFirst = true;
  });
  async function readBeforeWrite(): Promise<void> {
    if (!mustReadFirst && !isPageOffline()) return;
    await readFresh("me", id, { timeoutMs: 3_000 }).then(() => {
      mustReadFirst = false;
    }, unheard);
  }

  const api: Api = async (path, body, _, options) => {
    try {
      if (body !== undefined) await readBeforeWrite();
      return await request(path, body, options);
    } catch (error) {
      leaveIfSignedOut(error);
      throw error;
    }
  };
  return { owner: id, api, leaveIfSignedOut };
}
