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
  /** Its id. */
  owner: string;
  /** Names the account in every request, whoever has signed in since. */
  api: Api;
  /** For a failure that came another way: when it tells that the account has gone, the page goes, too. */
  follow: (error: unknown) => void;
}

/** The account that the page was opened for. The page ends with it: no name of it is left for whoever comes next. */
export async function openPageAccount(): Promise<PageAccount> {
  // who uses the device is signed in; if not any more, the server refuses the first read
  const known = await offlineStore.offlineOwner().catch(orElse(null));
  const request = createAccountApi({ fetcher: demoOfflineRequest, known });
  const worker = navigator.serviceWorker?.controller;
  const id = known ?? (await request.identity()).id;
  const departure = createAccountDeparture({ getOwner: () => id });
  // The worker opens the device for the account that the server names. Until there is one, the page does.
  if (known === null && !worker) await offlineStore.activateOfflineOwner(id, undefined, true).catch(orElse(null));

  document.addEventListener("visibilitychange", departure.check);
  for (const event of ["focus", "pageshow"]) window.addEventListener(event, departure.check);
  // Another window has changed the account, and this one is still in view. A sign-in may end with the same one.
  new BroadcastChannel("quilba-offline-owner").onmessage = () => setTimeout(departure.check, 500);

  function follow(error: unknown): void {
    if (statusOf(error) === 401) void departure.signedOut();
    if (statusOf(error) === 409) void departure.otherAccount();
  }
  /** After a lost request the service worker refuses every write, until the server has answered a read that it handles. */
  let isHeldUp = false;
  window.addEventListener("quilba-online", () => {
    isHeldUp = true;
  });
  async function openWay(): Promise<void> {
    if (!isHeldUp && !isPageOffline()) return;
    await readFresh("me", id, { timeoutMs: 3_000 }).then(() => {
      isHeldUp = false;
    }, unheard);
  }

  const api: Api = async (path, body, _, options) => {
    try {
      if (body !== undefined) await openWay();
      return await request(path, body, options);
    } catch (error) {
      follow(error);
      throw error;
    }
  };
  return { owner: id, api, follow };
}
