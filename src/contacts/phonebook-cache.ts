import { withDeadline } from "../kit/deadline";
import { orElse, unheard } from "../kit/faults";
import { isRecord } from "../kit/records";
import * as offlineStore from "../store/offline-store";
import { loadPhonebook, openPhonebookDevice, type PhonebookStore, savePhonebook } from "./phonebook-device";

/** The phone's address book as the screen receives it. */
export interface PhonebookReadResult {
  /** The entries as the phone gave them. */
  contacts: readonly unknown[];
  /** False when the phone could give only a part of its address book. */
  complete: boolean;
  /** "limited" means that the user has chosen which contacts the app may see. */
  permission?: unknown;
  /** This is the device's copy of the last complete read. */
  cached?: boolean;
  /** The phone hasn't answered, so there is nothing newer than this copy. */
  readFailed?: boolean;
}

export interface PhonebookReadOptions {
  plugin: QuilbaPhoneContacts;
  /** Called with the device's copy if that is faster than the phone. */
  onPreview?: (result: PhonebookReadResult) => void;
  loadStore?: () => Promise<PhonebookStore>;
  clock?: () => number;
  readTimeoutMs?: number;
  localTimeoutMs?: number;
}

function readAnswer(value: unknown): PhonebookReadResult {
  if (Array.isArray(value)) return { contacts: value, complete: true };
  if (!isRecord(value) || !Array.isArray(value.contacts)) throw new Error("Не удалось прочитать телефонную книгу");
  return { contacts: value.contacts, complete: value.complete !== false, permission: value.permission };
}

/**
 * Reads the phone's address book. Until it answers, and when it fails, a copy of the last complete read is used. The
 * copy belongs to one account, and is used only while the app may see the whole address book. A failure has a
 * sentence for the user.
 */
export async function readPhonebookWithCache({
  plugin,
  onPreview,
  loadStore = async () => offlineStore,
  clock = Date.now,
  readTimeoutMs = 15_000,
  localTimeoutMs = 2_000,
}: PhonebookReadOptions): Promise<PhonebookReadResult> {
  const started = clock();
  const inTime = <Result>(work: () => Promise<Result>) =>
    withDeadline(
      localTimeoutMs,
      work,
      () => new Error("Локальная проверка контактов не ответила. Повторите обновление"),
    );
  const readPermission = async (): Promise<unknown> =>
    inTime(async () => (await plugin.checkPermissions?.())?.contacts);

  let isSettled = false;
  const reading = withDeadline(
    readTimeoutMs,
    async () => plugin.read?.(),
    () => new Error("Телефонная книга не ответила. Повторите обновление"),
  ).finally(() => {
    isSettled = true;
  });
  const opening = inTime(() => openPhonebookDevice(loadStore)).catch(orElse(null));

  async function readCopy(): Promise<readonly unknown[] | null> {
    if ((await readPermission()) !== "granted") return null;
    const device = await opening;
    const copy = device && (await loadPhonebook(device));
    // the permission or the account may have changed while the copy was being opened
    const isAllowed = copy && (await readPermission()) === "granted" && (await device.isCurrent());
    return isAllowed ? copy.contacts : null;
  }

  async function preview(show: (result: PhonebookReadResult) => void): Promise<void> {
    const contacts = await readCopy();
    if (contacts && !isSettled) show({ contacts, complete: true, cached: true });
  }

  async function saveCopy(contacts: readonly unknown[]): Promise<void> {
    const device = await opening;
    if (device && (await device.isCurrent())) await savePhonebook(device, started, contacts);
  }

  // a failed preview doesn't matter: the phone's answer follows
  if (onPreview) preview(onPreview).catch(unheard);
  try {
    const result = readAnswer(await reading);
    if (!plugin.checkPermissions) return result;
    const permission = await readPermission();
    const isPartOfIt = permission === "limited" && result.permission === "limited" && !result.complete;
    if (permission !== "granted" && !isPartOfIt)
      throw new Error("Доступ к контактам изменился. Обновите список или проверьте разрешение в настройках телефона.");
    if (result.complete && permission === "granted") saveCopy(result.contacts).catch(unheard);
    return result;
  } catch (error) {
    const contacts = await inTime(readCopy).catch(orElse(null));
    if (!contacts) throw error;
    return { contacts, complete: false, cached: true, readFailed: true };
  }
}
