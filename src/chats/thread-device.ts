import type { App } from "../shell/app";
import type { OfflineStore } from "../store/offline-store";

export type ThreadDevice = Pick<OfflineStore, "offlineIdentity" | "activateOfflineOwner">;

/** The epoch to write under. Fails unless the device belongs to this account, or to nobody until now. */
export async function claimDevice(device: ThreadDevice, app: Pick<App, "getOwner">, owner: string): Promise<number> {
  const { owner: active, epoch } = await device.offlineIdentity();
  const isOurs = active === owner || (active === null && (await device.activateOfflineOwner(owner, epoch)) === epoch);
  if (!isOurs || app.getOwner() !== owner) throw new Error("Аккаунт изменился. Обновите экран.");
  return epoch;
}
