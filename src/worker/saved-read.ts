import type { OfflineStore } from "../store/offline-store";

/** A read of saved data, with the account and the epoch that it was begun under. */
export interface SavedRead {
  request: Request;
  url: URL;
  /** The name of its saved copy. */
  key: string;
  owner: string | null;
  epoch: number;
}

/** Whether the account or its epoch has changed since the read began. */
export const hasMoved = async (
  store: Pick<OfflineStore, "offlineEpoch" | "offlineOwner">,
  { owner, epoch }: Pick<SavedRead, "owner" | "epoch">,
): Promise<boolean> => (await store.offlineEpoch()) !== epoch || (await store.offlineOwner()) !== owner;

/** A refusal that the device makes itself. */
export const refuse = (status: 403 | 409, error: string): Response =>
  new Response(JSON.stringify({ error }), { status, headers: { "content-type": "application/json" } });
