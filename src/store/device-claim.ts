import { orElse } from "../kit/faults";
import { readFresh } from "../kit/fresh-read";
import { isRecord } from "../kit/records";
import type { Fetcher } from "../kit/request-json";
import type { OfflineStore } from "./offline-store";

/**
 * Takes an unused device for an account. The first screen may be drawn before that has happened, so a write can do it,
 * too.
 */

export type ClaimedDevice = Pick<OfflineStore, "offlineIdentity" | "activateOfflineOwner">;

/**
 * Answers the epoch to write under, or null when the device belongs to another account or is closed until a sign-in.
 * With `isConfirmed`, when the server has just named this account, it takes the device even then.
 */
export async function claimDevice(device: ClaimedDevice, owner: string, isConfirmed = false): Promise<number | null> {
  const { owner: active, epoch } = await device.offlineIdentity();
  return active === owner ? epoch : device.activateOfflineOwner(owner, epoch, isConfirmed);
}

/** Does the same for the account that the page shows. */
export async function claimDeviceOfPage(
  device: ClaimedDevice,
  { getOwner }: { getOwner: () => string | null },
  owner: string,
): Promise<number> {
  const epoch = await claimDevice(device, owner);
  if (epoch === null || getOwner() !== owner) throw new Error("Аккаунт изменился. Обновите экран.");
  return epoch;
}

/**
 * Does the same for a form. Its text may stay for weeks, so an unused device is taken only after the server has named
 * the account.
 */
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
  // the worker has seen the same answer, and may have taken the device first
  if (now.owner !== null) return now.owner === owner ? now.epoch : null;
  if (!isRecord(account) || account.id !== owner || !isCurrent() || now.epoch !== epoch)
    throw new Error("Не удалось подтвердить аккаунт для черновика. Повторите после восстановления связи");
  if ((await device.activateOfflineOwner(owner, epoch)) !== epoch)
    throw new Error("Локальное хранилище закрыто. Подтвердите вход заново");
  return epoch;
}
