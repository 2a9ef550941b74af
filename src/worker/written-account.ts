import { isSavedCopy } from "../kit/fresh-read";
import { isRecord } from "../kit/records";
import type { OfflineStore } from "../store/offline-store";
import { type NetworkReadOptions, networkRead } from "./network-read";
import { keepAccount } from "./saved-copies";
import { signInEffect } from "./sign-in-writes";

/** Brings the device store into line with a write that has changed who is signed in. */

type AccountStore = Pick<
  OfflineStore,
  | "offlineEpoch"
  | "offlineOwner"
  | "activateOfflineOwner"
  | "saveSnapshot"
  | "parkOfflineOwner"
  | "suspendSnapshots"
  | "clearOfflineOwner"
>;

async function signOut(store: AccountStore, owner: string | null, epoch: number): Promise<void> {
  if (!owner) await store.parkOfflineOwner(epoch);
  else if (!(await store.clearOfflineOwner(owner, epoch)) && (await store.offlineOwner()) === null) {
    // a read may have noticed the end of the session first, and closed the store: the data has to be deleted all the
    // same
    await store.clearOfflineOwner(owner);
  }
}

async function signIn(store: AccountStore, url: URL, epoch: number, network: NetworkReadOptions): Promise<void> {
  if (!(await store.parkOfflineOwner(epoch))) return;
  const parked = await store.offlineEpoch();
  const request = new Request(new URL("/api/me", url), { credentials: "same-origin", cache: "no-store" });
  const account: unknown = await networkRead(request, {
    ...network,
    consume: async (reply: Response) => (reply.ok && !isSavedCopy(reply) ? reply.json() : null),
  });
  await keepAccount(store, "/api/me", account, parked);
}

export async function followWrittenAccount(
  store: AccountStore,
  url: URL,
  response: Response,
  { owner, epoch }: { owner: string | null; epoch: number },
  network: NetworkReadOptions,
): Promise<void> {
  if (response.status === 401) await store.suspendSnapshots(epoch);
  if (!response.ok) return;
  const effect = signInEffect(url.pathname);
  if (effect === "signs out") await signOut(store, owner, epoch);
  if (effect !== "signs in" && effect !== "may sign out") return;
  const reply: unknown = await response.clone().json();
  if (!isRecord(reply)) return;
  if (effect === "signs in" && reply.ok === true) await signIn(store, url, epoch, network);
  // the page deletes the data, too, but somebody may have closed it right after the press
  if (effect === "may sign out" && reply.current === true) await signOut(store, owner, epoch);
}
