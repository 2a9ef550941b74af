import { withDeadline } from "../kit/deadline";
import { orElse, unheard } from "../kit/faults";
import { isRecord } from "../kit/records";
import * as offlineStore from "../store/offline-store";
import { loadPhonebook, openPhonebookDevice, type PhonebookStore, savePhonebook } from "./phonebook-device";

/** The phone's own book as the screen gets it. */
export interface PhonebookReadResult {
  /** As the phone gave them. */
  contacts: readonly unknown[];
  /** False: the phone could give only a part of its book. */
  complete: boolean;
  /** "limited": the person has chosen the contacts that the app may see. */
  permission?: unknown;
  /** The device's copy of the last complete read. */
  cached?: boolean;
  /** There is no newer one: the phone has not answered. */
  readFailed?: boolean;
}

export interface PhonebookReadOptions {
  plugin: QuilbaPhoneContacts;
  /** Gets the device's copy, unless the phone is faster. */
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
 * Reads the phone's book. Meanwhile, and when that fails, the copy of the last complete read stands in: only for the
 * account that it was made for, and only while the whole book may be seen. A failure has a sentence for the screen.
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
    // both may have changed while the copy was opened
    const isAllowed = copy && (await readPermission()) === "granted" && (await device.isCurrent());
    return isAllowed ? copy.contacts : null;
  }

  async function preview(show: (result: PhonebookReadResult) => void): Promise<void> {
    const contacts = await readCopy();
    if (contacts && !isSettled) show({ contacts, complete: true, cached: true });
  }

  async function save(contacts: readonly unknown[]): Promise<void> {
    const device = await opening;
    if (device && (await device.isCurrent())) await savePhonebook(device, started, contacts);
  }

  // the book is shown without the copy, too
  if (onPreview) preview(onPreview).catch(unheard);
  try {
    const result = readAnswer(await reading);
    if (!plugin.checkPermissions) return result;
    const permission = await readPermission();
    const isPartOfIt = permission === "limited" && result.permission === "limited" && !result.complete;
    if (permission !== "granted" && !isPartOfIt)
      throw new Error("Доступ к контактам изменился. Обновите список или проверьте разрешение в настройках телефона.");
    if (result.complete && permission === "granted") save(result.contacts).catch(unheard);
    return result;
  } catch (error) {
    const contacts = await inTime(readCopy).catch(orElse(null));
    if (!contacts) throw error;
    return { contacts, complete: false, cached: true, readFailed: true };
  }
}
