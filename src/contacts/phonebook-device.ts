import { isRecord } from "../kit/records";
import { sameData } from "../kit/same-data";
import { isCurrentIdentity } from "../store/device-record";
import type { OfflineIdentity, OfflineStore } from "../store/offline-store";

/**
 * What the device stores of the phone's address book: its last complete read, and the members found in it. Both are
 * encrypted for one account and used only while that account is signed in.
 */

export type PhonebookStore = Pick<
  OfflineStore,
  "offlineIdentity" | "loadSnapshot" | "loadSnapshots" | "updateSnapshot"
>;

export interface PhonebookDevice {
  store: PhonebookStore;
  identity: OfflineIdentity;
  /** Whether the same account is still signed in. */
  isCurrent(): Promise<boolean>;
}

const bookPath = "phonebook/device-v1";
const membersPath = "phonebook/members-v1";

export interface PhonebookSnapshot {
  version: 1;
  /** When this read began, in ms. */
  updated: number;
  /** The entries as the phone gave them. */
  contacts: readonly unknown[];
}

export interface PhonebookMemberItem {
  /** The signature of the entry's numbers, see `phonebookMemberSignature`. */
  phones: string;
  member: { id: string } | null;
}

export interface PhonebookMemberCache {
  version: 1;
  /** When this search for members began, in ms. */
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

/**
 * Call this before the first wait, so that it captures the account in use. Null when nobody is signed in or the
 * device has no store.
 */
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

/** Reads both records in one transaction, so that they belong together. */
export async function loadPhonebookWithMembers({ store, identity }: PhonebookDevice) {
  const { records } = await store.loadSnapshots(identity.owner, [bookPath, membersPath]);
  return { book: readBook(records?.[0]?.value), members: readMembers(records?.[1]?.value) };
}

/**
 * Stores a complete read and returns what is stored afterwards. An older read never replaces a newer one, whichever
 * finishes last. An unchanged address book isn't encrypted and written again.
 */
export async function savePhonebook(
  { store, identity }: PhonebookDevice,
  updated: number,
  contacts: readonly unknown[],
): Promise<PhonebookSnapshot | null> {
  const replaceBook = (stored: unknown) => {
    const old = readBook(stored);
    const isKnown = old !== null && (old.updated >= updated || sameData(old.contacts, contacts));
    return isKnown ? undefined : ({ version: 1, updated, contacts } satisfies PhonebookSnapshot);
  };
  return readBook(await store.updateSnapshot(identity.owner, bookPath, replaceBook, identity.epoch));
}

export async function saveMembers(
  { store, identity }: PhonebookDevice,
  updated: number,
  items: readonly PhonebookMemberItem[],
): Promise<void> {
  const replaceMembers = (stored: unknown) =>
    (readMembers(stored)?.updated ?? -Infinity) >= updated
      ? undefined
      : ({ version: 1, updated, items } satisfies PhonebookMemberCache);
  await store.updateSnapshot(identity.owner, membersPath, replaceMembers, identity.epoch);
}
