import { orElse } from "../kit/faults";
import { readFresh } from "../kit/fresh-read";
import { isRecord } from "../kit/records";
import type { Fetcher } from "../kit/request-json";
import type { OfflineStore } from "./offline-store";

/** The first screen may come before the device knows whose it is: whoever writes to it first takes it for his account. */

export type ClaimedDevice = Pick<OfflineStore, "offlineIdentity" | "activateOfflineOwner">;

/**
 * The epoch to write under. Null: the device belongs to somebody else, or is closed until a sign-in. With `isConfirmed`,
 * when the server has just named this account, it takes the device in both cases.
 */
export async function claimDevice(device: ClaimedDevice, owner: string, isConfirmed = false): Promise<number | null> {
  const { owner: active, epoch } = await device.offlineIdentity();
  return active === owner ? epoch : device.activateOfflineOwner(owner, epoch, isConfirmed);
}

/** For the account that the page shows. */
export async function claimDeviceOfPage(
  device: ClaimedDevice,
  { getOwner }: { getOwner: () => string | null },
  owner: string,
): Promise<number> {
  const epoch = await claimDevice(device, owner);
  if (epoch === null || getOwner() !== owner) throw new Error("Аккаунт изменился. Обновите экран.");
  return epoch;
}

/** For a form, which may keep its text for weeks: an empty device is given away by the server's own word only. */
export async function claimDeviceOfForm(
  device: ClaimedDevice,
  owner: string,
  isCurrent: () => boolean,
  fetcher?: Fetcher,
): Promise<number | null> {
  const { owner: active, epoch } = await device.offlineIdentity();
  if (active !== null) return active === owner ? epoch : null;
  if (!isCurrent()) return null;
  const account = await readFresh("me", owner, { fetcher }).catch(orElse(null));
  const now = await device.offlineIdentity();
  // the worker hears the answer too, and may have been faster
  if (now.owner !== null) return now.owner === owner ? now.epoch : null;
  if (!isRecord(account) || account.id !== owner || !isCurrent() || now.epoch !== epoch)
    throw new Error("Не удалось подтвердить аккаунт для черновика. Повторите после восстановления связи");
  if ((await device.activateOfflineOwner(owner, epoch)) !== epoch)
    throw new Error("Локальное хранилище закрыто. Подтвердите вход заново");
  return epoch;
}
