import { isAdultAccount } from "../account/adult-age";
import { withDeadline } from "../kit/deadline";
import { orElse, unheard } from "../kit/faults";
import { isRecord } from "../kit/records";
import * as offlineStore from "../store/offline-store";
import { isRefusal } from "./dating-draft-copy";
import type { DatingDraftInfo } from "./dating-draft-records";
import type { DatingOpening } from "./dating-opening";

/** Whether an account may enter, and how its section is closed: the server says it, or the draft that the device has. */

/** With a draft on the device nobody waits longer for a silent server. */
const patienceMs = 1500;

interface DatingStatus {
  enabled: boolean;
  has_pin: boolean;
  pin_required: boolean;
  /** The id of the profile. After a deletion it is a new one. */
  profile?: string;
}

function readStatus(value: unknown): DatingStatus {
  if (!isRecord(value)) throw new Error("Сервер временно недоступен. Попробуйте позже.");
  const { enabled, has_pin, pin_required, profile } = value;
  return {
    enabled: enabled === true,
    has_pin: has_pin === true,
    pin_required: pin_required !== false,
    ...(typeof profile === "string" && { profile }),
  };
}

/** Asks the server; without it, the draft of the device tells how the section is closed. */
async function findStatus(
  opening: DatingOpening,
  draft: DatingDraftInfo | null,
  isPatient: boolean,
): Promise<DatingStatus> {
  const request = () => opening.request({ action: "status" });
  const late = () => new Error("Проверка связи не завершена");
  // a draft whose protection is being changed opens with the server only
  const canGoOn = draft?.exists && !draft.protectionPending;
  try {
    return readStatus(await (canGoOn && !isPatient ? withDeadline(patienceMs, request, late) : request()));
  } catch (error) {
    if (isRefusal(error)) throw error;
    const now = await opening.drafts.inspect(opening.owner).catch(orElse(null));
    if (!now?.exists) throw error;
    if (now.protectionPending) throw new Error("Для завершения смены защиты подключитесь к интернету");
    opening.goOffline();
    return { enabled: true, has_pin: now.protected, pin_required: now.protected };
  }
}

/** The server has let this account in: from now on the device opens it without a network, too. */
async function keepAccess({ app, owner }: DatingOpening, epoch: number): Promise<void> {
  const now = await offlineStore.activateOfflineOwner(owner, epoch, true).catch(unheard);
  // a full device keeps nobody from using the server
  if (now === undefined) return;
  if (now === null) throw new Error("Аккаунт изменился. Откройте знакомства заново");
  if (await offlineStore.hasSnapshot({ owner, epoch: now }, "/api/me")) return;
  if (!(await offlineStore.saveSnapshot(owner, "/api/me", app.state.me, now)))
    throw new Error("Данные входа для офлайн-режима не сохранены");
}

/**
 * The PIN was set or switched off elsewhere: marks the draft, so that the next entering protects it in the same way. `seen`
 * was read before the server was asked: a draft that another window has written since is right already.
 */
async function markOtherProtection(
  { owner, drafts }: DatingOpening,
  seen: DatingDraftInfo | null,
  { has_pin, pin_required }: DatingStatus,
): Promise<void> {
  if (!seen?.exists || seen.protectionPending || seen.protected === (has_pin || pin_required)) return;
  const { exists, token } = await drafts.inspect(owner);
  if (exists && token === seen.token) await drafts.commitProtectionWithoutRead(owner, async () => ({ ok: true }));
}

/** `isPatient`: waits for the server as long as it takes, because it has just answered. */
export async function findAccess(opening: DatingOpening, isPatient: boolean): Promise<DatingStatus> {
  const { owner, drafts } = opening;
  // read first, so that a sign-out in another window counts from here on
  const epoch = await offlineStore.offlineEpoch();
  const seen = await drafts.inspect(owner).catch(orElse(null));
  const status = await findStatus(opening, seen, isPatient);
  if (opening.offlineMode || !opening.isCurrent()) return status;
  await keepAccess(opening, epoch);
  await drafts.followProfile(owner, seen, status);
  await markOtherProtection(opening, seen, status);
  return status;
}

export async function isAdult({ app, owner, drafts }: DatingOpening): Promise<boolean> {
  try {
    return await isAdultAccount(app, owner);
  } catch (error) {
    const draft = isRefusal(error) ? null : await drafts.inspect(owner).catch(orElse(null));
    // a draft on the device proves that the server has let this account in
    if (draft?.exists) return true;
    throw error;
  }
}
