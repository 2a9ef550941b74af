import { isRecord } from "../kit/records";
import { sameData } from "../kit/same-data";
import { isCurrentIdentity } from "../store/device-record";
import type { OfflineIdentity, OfflineStore } from "../store/offline-store";

/**
 * What the device keeps of the phone's own book: the last complete read of it, and the members that the last lookup has
 * found. Both are sealed for one account, and used only while that account has the device.
 */

export type PhonebookStore = Pick<
  OfflineStore,
  "offlineIdentity" | "loadSnapshot" | "loadSnapshots" | "updateSnapshot"
>;

export interface PhonebookDevice {
  store: PhonebookStore;
  identity: OfflineIdentity;
  /** Nobody else has taken the device since. */
  isCurrent(): Promise<boolean>;
}

const bookPath = "phonebook/device-v1";
const membersPath = "phonebook/members-v1";

export interface PhonebookSnapshot {
  version: 1;
  /** When the read began that gave it, ms. */
  updated: number;
  /** As the phone gave them. */
  contacts: readonly unknown[];
}

export interface PhonebookMemberItem {
  /** The signature of the entry's numbers. */
  phones: string;
  member: { id: string } | null;
}

export interface PhonebookMemberCache {
  version: 1;
  /** When the lookup began that gave it, ms. */
  updated: number;
  items: readonly PhonebookMemberItem[];
}

const timeOf = (value: unknown): number => (typeof value === "number" ? value : 0);

function readBook(value: unknown): PhonebookSnapshot | null {
  if (!isRecord(value) || value.version !== 1 || !Array.isArray(value.contacts)) return null;
  return { version: 1, updated: timeOf(value.updated), contacts: value.contacts };
}

function readMemberItem(value: unknown): PhonebookMemberItem[] {
  if (!isRecord(value) || typeof value.phones !== "string" || !value.phones) return [];
  if (value.member === null) return [{ phones: value.phones, member: null }];
  const id = isRecord(value.member) ? value.member.id : undefined;
  return typeof id === "string" && id ? [{ phones: value.phones, member: { id } }] : [];
}

function readMembers(value: unknown): PhonebookMemberCache | null {
  if (!isRecord(value) || value.version !== 1 || !Array.isArray(value.items)) return null;
  return { version: 1, updated: timeOf(value.updated), items: value.items.flatMap(readMemberItem) };
}

/** Take it before the first wait. Null: nobody uses the device, or it has no store. */
export async function openPhonebookDevice(
  loadStore: () => Promise<PhonebookStore>,
  expected?: string,
): Promise<PhonebookDevice | null> {
  const store = await loadStore();
  const { owner, epoch } = await store.offlineIdentity();
  if (owner === null || (expected !== undefined && owner !== expected)) return null;
  const identity = { owner, epoch };
  return { store, identity, isCurrent: () => isCurrentIdentity(store, identity) };
}

export const loadPhonebook = async ({ store, identity }: PhonebookDevice): Promise<PhonebookSnapshot | null> =>
  readBook((await store.loadSnapshot(identity.owner, bookPath))?.value);

export const loadMembers = async ({ store, identity }: PhonebookDevice): Promise<PhonebookMemberCache | null> =>
  readMembers((await store.loadSnapshot(identity.owner, membersPath))?.value);

/** Both of one moment. */
export async function loadPhonebookWithMembers({ store, identity }: PhonebookDevice) {
  const { records } = await store.loadSnapshots(identity.owner, [bookPath, membersPath]);
  return { book: readBook(records?.[0]?.value), members: readMembers(records?.[1]?.value) };
}

/**
 * Keeps a complete read, and answers what is kept then: an older read never replaces a newer one, whoever finishes last.
 * The same book is not sealed and written again.
 */
export async function savePhonebook(
  { store, identity }: PhonebookDevice,
  updated: number,
  contacts: readonly unknown[],
): Promise<PhonebookSnapshot | null> {
  const change = (stored: unknown) => {
    const old = readBook(stored);
    const isKnown = old !== null && (old.updated >= updated || sameData(old.contacts, contacts));
    return isKnown ? undefined : ({ version: 1, updated, contacts } satisfies PhonebookSnapshot);
  };
  return readBook(await store.updateSnapshot(identity.owner, bookPath, change, identity.epoch));
}

export async function saveMembers(
  { store, identity }: PhonebookDevice,
  updated: number,
  items: readonly PhonebookMemberItem[],
): Promise<void> {
  const change = (stored: unknown) =>
    (readMembers(stored)?.updated ?? -Infinity) >= updated
      ? undefined
      : ({ version: 1, updated, items } satisfies PhonebookMemberCache);
  await store.updateSnapshot(identity.owner, membersPath, change, identity.epoch);
}
